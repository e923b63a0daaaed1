// Bracketed stills from a list of steps, or of times and gains, for one camera or a pair.

#include <algorithm>

#include "camfirm/common/controller/target/commands/ExposureValues.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/controller/target/Tq8/CDSControllerTq8.h"
#include "camfirm/controller/target/Tq8/commands/BracketRecords.h"
#include "camfirm/filters/Algorithm/3A/CAFVorte.h"
#include "camfirm/protocol/CameraChannels.h"

using namespace dsc;

namespace {

// Turns the host's bracketing commands into a sAEBracketingParams and passes it to
// BracketingStart. The command table instantiates Of with a family, a mode, a number of cameras
// and whether focus moves, so List and Manual each serve several commands. Both check the request
// with Refusal, fill in their exposures and then share Start, which handles focus windows,
// sequence and focus positions. The projector command builds its set alone and skips Start. Focus
// deltas stay in the channel from one command to the next, so the host must send them before the
// bracket that uses them.
constexpr std::uint32_t kChannelsMode = ~0u;  // The mode that the host has set for the channel.

// What tells the commands of one family apart.
struct Variant {
  // Either a fixed mode or kChannelsMode, which ModeOf replaces by the channel's own. With
  // kChannelsMode, Start also demands that the channel takes bracket lists.
  std::uint32_t mode;
  int cameras;
  // Makes Start copy the focus deltas stored in the channel into the set, one list for each
  // camera.
  bool movesFocus;
};

using ListRecord = sCIspCmdChAEBracketingDualParamsSet;

// The order of the fields is that of the host's message and can't be changed freely. Manual reads
// the second lists only for a pair.
struct sCIspCmdChAEBracketingDualManualSet {
  sCIspControllerCmdHdrCh header;
  std::uint16_t count;
  std::uint32_t time[kBrackets];  // Microseconds.
  std::uint16_t gain[kBrackets];
  std::uint16_t windows;
  sCIspAFBracketCaptureRect window[sDSCStatistics::kFocusWindows];
  std::uint8_t fromHistory;
  sCIspCmdChQuorlithCapture capture;
  std::uint32_t secondTime[kBrackets];  // The record for one camera ends before these.
  std::uint16_t secondGain[kBrackets];
};
using ManualRecord = sCIspCmdChAEBracketingDualManualSet;
// Stops the build if a field moves. Of the 408 bytes, 72 are the second lists: twelve times of
// four bytes and twelve gains of two.
static_assert(offsetof(ManualRecord, capture) == 288 && sizeof(ManualRecord) == 408);

// Declares only the front of the message. Projector fetches the settings one by one, from
// kSettings on.
struct sCIspCmdChAEBracketingProjectorManualSet {
  static constexpr std::uint32_t kSettings = 336;  // The offset of the twelve sCIspProjectorSetting.
  // With twelve settings of 68 bytes this is 336 + 816 = 1152, the payload size in the command
  // table.
  static constexpr std::uint16_t kBytes = kSettings + kBrackets * sizeof(sCIspProjectorSetting);

  sCIspControllerCmdHdrCh header;
  std::uint16_t count;
  std::uint32_t time[kBrackets];
  std::uint16_t gain[kBrackets];
};
using ProjectorRecord = sCIspCmdChAEBracketingProjectorManualSet;

struct sCIspCmdChAEBracketingWaitForFocusParamsSet {
  sCIspControllerCmdHdrCh header;
  // Not read here, but it keeps waitUs at its place in the message.
  std::uint32_t reserved;
  std::uint32_t waitUs;
};

std::uint32_t ModeOf(const Variant& variant, const sDSCExposure& exposure) {
  return variant.mode == kChannelsMode ? exposure.BracketingMode() : variant.mode;
}

}  // namespace

struct CDSControllerTq8::BracketHandlers {
  using Controller = CDSControllerTq8;

  // Also refuses, with kFailed, more brackets or windows than there is room for.
  static CmdResult Refusal(const Controller& controller, CmdContext& command, std::uint32_t count,
                           std::uint32_t windows = 0) {
    // An empty list is answered with 0 and a reason in the auxiliary value, and nothing starts. As
    // this test comes first, the answer is the same even where RefusalOf would object.
    if (count == 0) {
      command.Auxiliary(AUXILIARY_NOT_STREAMING);
      return 0;
    }
    // The condition asks whether there is a refusal, not whether it is nonzero: one that holds 0
    // also ends the command. The callers test in the same way.
    if (const CmdResult refusal = controller.RefusalOf(command)) return refusal;
    // Both numbers come from the host and later bound loops and copies over arrays of these sizes,
    // so this check must stay ahead of any copying.
    if (count > kBrackets || windows > sDSCStatistics::kFocusWindows) return kFailed;
    return std::nullopt;
  }

  // Completes `params` and sends it. Returns the result without that of the focus windows, which goes to `focusResult`.
  static int Start(Controller& controller, CmdContext& command, const Variant& variant, const auto& record,
                   sAEBracketingParams& params, int& focusResult) {
    sDSCChannelInfo& info = command.info;
    // Set before the first return, because the callers pass an uninitialised variable and may read
    // it even if the start is refused.
    focusResult = 0;
    if (variant.mode == kChannelsMode && !info.exposure.TakesBracketLists()) return kFailed;
    // A failure of the focus windows doesn't hold back the capture.
    focusResult =
        controller.BracketingCaptureFocusHelper(info, {record.window, record.windows}, command.IsMultiChannel());
    // Reached only after the refusals, so a refused command doesn't advance the sequence.
    info.exposure.BracketSequenceAdvance(true, record.fromHistory);
    params.settings.mode = ModeOf(variant, info.exposure);
    params.settings.multiChannel = command.IsMultiChannel();
    // The cast loses nothing, since Refusal has limited the count to kBrackets.
    params.settings.count = static_cast<std::uint8_t>(record.count);
    const sDSCFocusDeltas& deltas = info.exposure.focusDeltas;
    // Without movesFocus the loop body never runs. The shorter list decides: with three stored
    // deltas and five brackets, three positions are copied and the other two keep their initial
    // value.
    for (int camera = 0; variant.movesFocus && camera < variant.cameras; ++camera)
      std::copy_n(deltas.delta[camera], std::min(deltas.count, record.count), params.focus.position[camera]);
    const int result = controller.BracketingStart(command, params);
    // The results are combined bit by bit, so 0 means that both calls succeeded. The capture from
    // history is requested even if the start returned an error.
    return record.fromHistory ? result | controller.QuorlithCapture(command, record.capture) : result;
  }

  // Runs after the start so that it can print the result, also that of a refused command. For
  // kBracketPairByKind no branch applies, because ListStart prints that case itself.
  static void ListTrace(const Controller& controller, const CmdContext& command, const Variant& variant,
                        const ListRecord& record, int result) {
    const sDSCExposure& exposure = command.info.exposure;
    const auto channel = static_cast<unsigned>(command.info.channel);
    const std::uint32_t mode = ModeOf(variant, exposure);
    const sCIspCmdChQuorlithCapture& capture = record.capture;
    // Has to be tested before the number of cameras: these commands have one camera too and would
    // otherwise take the second branch.
    if (variant.mode == kBracketByKind) {
      controller.Print(
          "[%s] CH = 0x%x   OIS AE Bracketing Set [count #%d, mode %d, MaxInt %d, maxGain 0x%x], afWin #%d %s QL "
          "brackets "
          "[en %d retain %d numFrames %d] AE %u, QL %u\n",
          controller.Name(), channel, record.count, mode, record.maxIntegrationTime, record.maxGain, record.windows,
          ResultText(result), record.fromHistory, capture.retain, capture.frames, exposure.IsBracketArmed(),
          exposure.IsBracketFromHistory());
    } else if (variant.cameras == 1) {
      controller.Print("[%s] CH = 0x%x AE Bracketing Set [count #%d, mode %d, GB 0x%x, MaxInt %d, maxGain 0x%x]\n",
                       controller.Name(), channel, record.count, mode, record.gainBias, record.maxIntegrationTime,
                       record.maxGain);
      controller.Print("\t\t afWin #%d\n", record.windows);
      controller.Print("\t\t QL brackets [en %d retain %d numFrames %d] AE %u, QL %u, %s\n", record.fromHistory,
                       capture.retain, capture.frames, exposure.IsBracketArmed(), exposure.IsBracketFromHistory(),
                       ResultText(result));
    } else if (variant.mode == kChannelsMode) {
      controller.BracketingDualTrace(command, record, mode, false, result);
    }
  }

  // Prints one line for each bracket with the entries of both lists. ListStart calls it only after
  // Refusal, which keeps the index inside the lists. The result shown is that of the focus
  // windows, not that of the start.
  static void PairByKindTrace(const Controller& controller, const CmdContext& command, const ListRecord& record,
                              int focusResult) {
    for (int i = 0; i < record.count; ++i)
      controller.Print(
          "[%s] CH = %x %x Dual OIS AE Bracketing Set [count #%d, mode %d, type [%u, %u], MaxInt %d, maxGain 0x%x], "
          "afWin #%dQL %d [%d %d] %s\n",
          controller.Name(), command.ChannelWord(),
          CSystemConfigurator::instance->MasterChannelGet(command.info.channel), record.count, kBracketPairByKind,
          record.first[i], record.second[i], record.maxIntegrationTime, record.maxGain, record.windows,
          record.fromHistory, record.capture.retain, record.capture.frames, ResultText(focusResult));
  }

  static int ListStart(Controller& controller, CmdContext& command, const Variant& variant, const ListRecord& record) {
    if (const auto refusal = Refusal(controller, command, record.count, record.windows)) return *refusal;
    sAEBracketingParams params;
    params.settings.maxIntegrationTime = record.maxIntegrationTime;
    params.settings.maxGain = record.maxGain;
    // The other modes send no bias from the host; the set keeps its initial one.
    if (variant.mode == kChannelsMode) params.settings.gainBias = record.gainBias;
    std::copy_n(record.first, record.count, params.exposures.value[0]);
    // The message for one camera ends before `second`, so the list may be read only for a pair.
    if (variant.cameras == 2) std::copy_n(record.second, record.count, params.exposures.value[1]);
    int focusResult;
    const int result = Start(controller, command, variant, record, params, focusResult);
    if (variant.mode == kBracketPairByKind) PairByKindTrace(controller, command, record, focusResult);
    // Start keeps the focus result apart so that the trace above can print it alone; the host gets
    // both in one value.
    return result | focusResult;
  }

  // ListStart is a separate function so that the trace follows each of its outcomes, early returns
  // included.
  static int List(Controller& controller, CmdContext& command, const Variant& variant) {
    const auto record = command.Read<ListRecord>();
    const int result = ListStart(controller, command, variant, record);
    ListTrace(controller, command, variant, record, result);
    return result;
  }

  static int Manual(Controller& controller, CmdContext& command, const Variant& variant) {
    const auto record = command.Read<ManualRecord>();
    const sDSCExposure& exposure = command.info.exposure;
    const auto channel = static_cast<unsigned>(command.info.channel);
    const bool isPair = variant.cameras == 2;
    // Printed before the checks, so a refused command leaves a trace as well. The count may still
    // be out of range here and must not be used as an index yet.
    if (isPair) {
      controller.Print("[%s] CH = 0x%x   AE Dual Manual Bracketing Set [#%d, mode %d], %s\n", controller.Name(),
                       channel, record.count, exposure.bracketingMode, "");
    } else {
      controller.Print("[%s] CH = 0x%x AE Bracketing Set [#%d, mode %d],%s QL [%d retain %d num %d] AE %u, QL %u\n",
                       controller.Name(), channel, record.count, exposure.bracketingMode, "", record.fromHistory,
                       record.capture.retain, record.capture.frames, exposure.IsBracketArmed(),
                       exposure.IsBracketFromHistory());
    }
    if (const auto refusal = Refusal(controller, command, record.count, record.windows)) return *refusal;

    sAEBracketingParams params;
    // Only the commands for one camera set this flag, as they run in the mode of the channel.
    // Those for a pair bring kBracketPairManual with them.
    params.settings.manual = !isPair;
    sAEBracketingExposures& lists = params.exposures;
    for (int i = 0; i < record.count; ++i) {
      lists.time[i] = record.time[i];
      lists.gain[i] = record.gain[i];
      if (isPair) {
        lists.secondTime[i] = record.secondTime[i];
        lists.secondGain[i] = record.secondGain[i];
        controller.Print(" Dual Manual Bracketing [#%d, M Exp %d, M Gain 0x%x, S Exp %d, S Gain 0x%x]\n", i,
                         lists.time[i], lists.gain[i], lists.secondTime[i], lists.secondGain[i]);
      } else {
        controller.Print(" Bracketing [#%d, Exposure %d, Gain 0x%x]\n", i, lists.time[i], lists.gain[i]);
      }
    }
    int focusResult;
    return Start(controller, command, variant, record, params, focusResult);
  }

  // Binds the variant at compile time, which gives the table a function of two arguments although
  // a family takes three. Of<H::List, kBracketPairByKind, 2, kSdof>, for instance, calls List with
  // {kBracketPairByKind, 2, true}.
  template <auto family, std::uint32_t mode, int cameras, bool movesFocus>
  static int Of(Controller& controller, CmdContext& command) {
    return family(controller, command, {mode, cameras, movesFocus});
  }

  // One command serves two kinds of pair. The master of the addressed channel decides: if it is
  // the front camera, the controller's RGB-IR method takes the message, otherwise the RGB one.
  static int Dual(Controller& controller, CmdContext& command) {
    const bool isFront = CSystemConfigurator::instance->MasterChannelGet(command.info.channel) == kFrontChannel;
    return isFront ? controller.BracketingDualRGBIRParamSet(command) : controller.BracketingDualRGBParamSet(command);
  }

  static int Projector(Controller& controller, CmdContext& command) {
    const auto record = command.Read<ProjectorRecord>();
    Traced(controller, command, 0, "[%s] CH = 0x%x  AE-Projector Manual Bracketing Set [#%d], %s\n", record.count);
    if (const auto refusal = Refusal(controller, command, record.count)) return *refusal;
    sAEBracketingParams params;
    // Assigns the settings as a whole, so those not named here take their defaults.
    params.settings = {.mode = kBracketProjectorManual,
                       .multiChannel = command.IsMultiChannel(),
                       .count = static_cast<std::uint8_t>(record.count)};
    for (int i = 0; i < record.count; ++i) {
      params.exposures.time[i] = record.time[i];
      params.exposures.gain[i] = record.gain[i];
      // Setting i lies at 336 + 68 * i, beyond the end of ProjectorRecord: the third one, for
      // example, at 472. Refusal has already limited i, so the last possible setting ends at 1152.
      const ProjectorMode mode =
          command.Get<sCIspProjectorSetting>(ProjectorRecord::kSettings + i * sizeof(sCIspProjectorSetting)).Mode();
      params.projector.modes[i] = mode;
      controller.Print(" Bracketing [#%d, ExpTime %d, Gain 0x%x, Proj (%u, %u, %u)]\n", i, record.time[i],
                       record.gain[i], mode.groups[0].current, mode.groups[1].current, mode.groups[2].current);
    }
    return controller.BracketingStart(command, params);
  }

  static int FocusWaitSet(Controller&, CmdContext& command) {
    const auto record = command.Read<sCIspCmdChAEBracketingWaitForFocusParamsSet>();
    // A channel without a focus algorithm accepts the command, and nothing is set.
    if (command.info.af) command.info.af->FocusAndSuspendForBracketParams(command.info.channel, record.waitUs);
    return 0;
  }

  static int FocusDeltaSet(Controller& controller, CmdContext& command) {
    // The reference is to the copy in the channel, so the limit below changes what Start will
    // later read. The deltas stay until the next such command replaces them.
    sDSCFocusDeltas& deltas = command.info.exposure.focusDeltas = command.Value<sDSCFocusDeltas>();
    // A longer list is cut and not refused. The limit is needed because the count serves as a loop
    // bound here and as a copy length in Start.
    deltas.count = std::min<std::uint16_t>(deltas.count, kBrackets);
    for (unsigned i = 0; i < deltas.count; ++i)
      controller.Print("[%s] CH = 0x%x AE Bracketing focus delta Set #%u [%d, %d]\n", controller.Name(),
                       static_cast<unsigned>(command.info.channel), i, deltas.delta[0][i], deltas.delta[1][i]);
    return 0;
  }
};

CmdResult CDSControllerTq8::BracketCommands(CmdContext& command) {
  using H = BracketHandlers;
  // The message for one camera is the front part of that for a pair, so its size is the offset at
  // which the second list begins. The manual sizes below follow the same rule.
  constexpr std::uint16_t kList = offsetof(ListRecord, second), kDualList = sizeof(ListRecord);
  constexpr std::uint16_t kManual = offsetof(ManualRecord, secondTime), kDualManual = sizeof(ManualRecord);
  // Only gives a name to the last argument of Of, which becomes Variant::movesFocus.
  constexpr bool kSdof = true;
  static constexpr CmdRow<CDSControllerTq8> kCommands[] = {
      {CISP_CMD_CH_AE_BRACKETING_PARAMS_SET, kList, H::Of<H::List, kChannelsMode, 1, !kSdof>},
      {CISP_CMD_CH_AE_BRACKETING_SDOF_PARAMS_SET, kList, H::Of<H::List, kChannelsMode, 1, kSdof>},
      {CISP_CMD_CH_AE_BRACKETING_OISPARAMS_SET, kList, H::Of<H::List, kBracketByKind, 1, !kSdof>},
      {CISP_CMD_CH_AE_BRACKETING_SDOF_OISPARAMS_SET, kList, H::Of<H::List, kBracketByKind, 1, kSdof>},
      {CISP_CMD_CH_AE_BRACKETING_DUAL_PARAMS_SET, kDualList, H::Dual},
      {CISP_CMD_CH_AE_BRACKETING_SDOF_DUAL_PARAMS_SET, kDualList, H::Of<H::List, kChannelsMode, 2, kSdof>},
      {CISP_CMD_CH_AE_BRACKETING_DUAL_OISPARAMS_SET, kDualList, H::Of<H::List, kBracketPairByKind, 2, !kSdof>},
      {CISP_CMD_CH_AE_BRACKETING_SDOF_DUAL_OISPARAMS_SET, kDualList, H::Of<H::List, kBracketPairByKind, 2, kSdof>},
      {CISP_CMD_CH_AE_BRACKETING_MANUAL_SET, kManual, H::Of<H::Manual, kChannelsMode, 1, !kSdof>},
      {CISP_CMD_CH_AE_BRACKETING_SDOF_MANUAL_SET, kManual, H::Of<H::Manual, kChannelsMode, 1, kSdof>},
      {CISP_CMD_CH_AE_BRACKETING_DUAL_MANUAL_SET, kDualManual, H::Of<H::Manual, kBracketPairManual, 2, !kSdof>},
      {CISP_CMD_CH_AE_BRACKETING_SDOF_DUAL_MANUAL_SET, kDualManual, H::Of<H::Manual, kBracketPairManual, 2, kSdof>},
      {CISP_CMD_CH_AE_BRACKETING_PROJECTOR_MANUAL_SET, ProjectorRecord::kBytes, H::Projector},
      {CISP_CMD_CH_AE_BRACKETING_WAIT_FOR_FOCUS_PARAMS_SET, sizeof(sCIspCmdChAEBracketingWaitForFocusParamsSet),
       H::FocusWaitSet},
      {CISP_CMD_CH_AE_BRACKETING_FOCUS_DELTA_SET, kPayloadOf<sDSCFocusDeltas>, H::FocusDeltaSet},
  };
  // There is no readiness test for the whole table: List, Manual and Projector call Refusal
  // themselves, while the focus wait and focus delta commands are taken without it.
  return RunCommand(kCommands, *this, command);
}
