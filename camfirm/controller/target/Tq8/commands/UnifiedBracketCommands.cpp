// Bracketed stills in which each frame of each camera has its own description.

#include <algorithm>
#include <bit>

#include "camfirm/common/controller/target/commands/ExposureValues.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/controller/target/Tq8/CDSControllerTq8.h"
#include "camfirm/controller/target/Tq8/commands/BracketRecords.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/Algorithm/3A/CAFVorte.h"
#include "camfirm/protocol/CameraChannels.h"

using namespace dsc;

namespace {

struct FocusRequest {
  std::uint16_t windows;
  std::int32_t waitMs;  // Above 0, the series waits for a focus search.
  const sCIspAFBracketCaptureRect* window;
};

struct UnifiedHead {
  FocusRequest Focus() const { return {windows, focusWaitMs, window}; }

  sCIspControllerCmdHdrCh header;
  std::uint16_t count;
  std::uint16_t windows;
  std::int32_t focusWaitMs;
  sCIspAFBracketCaptureRect window[sDSCStatistics::kFocusWindows];
  sAEUnifiedBracket first[kBrackets];
};

struct sCIspCmdChUnifiedBracketingParamsSet {
  UnifiedHead head;
  sCIspCmdChQuorlithCapture capture;
};
static_assert(sizeof(sCIspCmdChUnifiedBracketingParamsSet) == 356);

struct sCIspCmdChDualUnifiedBracketingParamsSet {
  UnifiedHead head;
  sAEUnifiedBracket second[kBrackets];  // For the IR camera, `evOffset` is a pattern's number.
  sCIspCmdChQuorlithCapture capture;
};
static_assert(sizeof(sCIspCmdChDualUnifiedBracketingParamsSet) == 452);

// The three blocks and the capture request follow it. They are read one by one, for the stack's sake.
struct sCIspCmdChMultiUnifiedBracketingParamsSet {
  static constexpr std::uint32_t kBlocks = 216;
  static constexpr std::uint32_t kCapture = 1236;
  static constexpr std::uint16_t kBytes = kCapture + sizeof(sCIspCmdChQuorlithCapture);

  FocusRequest Focus() const { return {windows, focusWaitMs, window}; }

  sCIspControllerCmdHdrCh header;
  std::uint16_t cameras;
  std::uint16_t count;
  std::uint16_t windows;
  std::int32_t focusWaitMs;
  sCIspAFBracketCaptureRect window[sDSCStatistics::kFocusWindows];
};
using MultiRecord = sCIspCmdChMultiUnifiedBracketingParamsSet;
static_assert(sizeof(MultiRecord) == MultiRecord::kBlocks);

std::uint8_t BracketCount(const sDSCChannelInfo& info, std::uint16_t requested) {
  return info.channel == kInfraredChannel ? 0 : std::min<std::uint16_t>(requested, kBrackets);
}

double Seconds() { return Quotient<double>(IspTimeCodeGet(), IspTimestampFrequency()); }

}  // namespace

struct CDSControllerTq8::UnifiedBracketHandlers {
  using Controller = CDSControllerTq8;

  // The camera that leads the channel's group, and the one whose statistics drive its exposure.
  static std::uint32_t Master(const Controller& controller, const sDSCChannelInfo& info) {
    const std::uint32_t master = CSystemConfigurator::instance->MasterChannelGet(info.channel);
    return controller.switches_.masterSlaveSync && master < controller.channels_ ? master : info.channel;
  }
  static std::uint32_t StatsMaster(const Controller& controller, const sDSCChannelInfo& info) {
    const CSystemConfigurator& system = *CSystemConfigurator::instance;
    const bool isApart = controller.switches_.masterSlaveSync && system.StatsMasterModeGet() != 0;
    return isApart && system.StatsMasterGet() < controller.channels_ ? system.StatsMasterGet()
                                                                     : Master(controller, info);
  }

  // The front cameras have an exposure control each. The one that is asked makes the series, whichever camera leads.
  static bool IsStatsMasterFree(const Controller& controller, const sDSCChannelInfo& info) {
    const sDSCChannelInfo& statsMaster = controller.Channel(StatsMaster(controller, info));
    return controller.IsExposureFree(statsMaster.ae == info.ae ? statsMaster : info, AE_SEQUENCE_BRACKETS);
  }

  static int FocusPrepare(Controller& controller, const CmdContext& command, const FocusRequest& focus,
                          bool forOneCamera = false) {
    const sDSCChannelInfo& info = command.info;
    if (focus.waitMs <= 0) {
      const bool rearPair = command.IsMultiChannel() && (forOneCamera || IsInRearPair(info.channel));
      controller.StabiliserBracketingModeSend(info, Master(controller, info), rearPair);
      return 0;
    }
    if (info.af)
      info.af->FocusAndSuspendForBracketParams(info.channel,
                                               Saturate<std::uint32_t>(focus.waitMs * std::int64_t{1000}));
    return controller.BracketingCaptureFocusHelper(info, {focus.window, focus.windows}, command.IsMultiChannel());
  }

  // Fails for a channel that is not set up.
  static int FrameTypesSend(const Controller& controller, std::uint32_t channel, const std::uint8_t* types,
                            const sAWBReflowParam* reflow, std::uint8_t count) {
    CICBase* capture = controller.IsSetUp(channel) ? controller.Channel(channel).capture : nullptr;
    return capture ? capture->UBCaptureFramePropertySet(channel, types, reflow, count) : kFailed;
  }
  static int FrameTypesSend(const Controller& controller, std::uint32_t channel, const sAEUnifiedBracket* brackets,
                            std::uint8_t count) {
    std::uint8_t types[kBrackets];
    std::ranges::transform(brackets, brackets + count, types, &sAEUnifiedBracket::tag);
    return FrameTypesSend(controller, channel, types, nullptr, count);
  }

  static int Arm(Controller& controller, CmdContext& command, eAEBracketingMode mode, bool hasBrackets,
                 const sCIspCmdChQuorlithCapture& capture) {
    sDSCExposure& exposure = command.info.exposure;
    exposure.bracketingMode = mode;
    exposure.BracketSequenceAdvance(hasBrackets, capture.frames != 0);
    CaptureChannelsAnnounce(command);
    return capture.frames != 0 || command.IsMultiChannel() ? controller.QuorlithCapture(command, capture) : 0;
  }

  static void Trace(const Controller& controller, const CmdContext& command, const sAEUnifiedBracketingParams& params,
                    const sCIspCmdChQuorlithCapture& capture, std::int32_t focusWaitMs, int result) {
    controller.Print("[%s] CH = 0x%x UB Set [count #%d, mode %d] %sQL brackets [retain %d numFrames %d] af %d\n",
                     controller.Name(), static_cast<unsigned>(command.info.channel), params.count, params.mode,
                     ResultText(result), capture.retain, capture.frames, focusWaitMs);
  }

  static int Single(Controller& controller, CmdContext& command) {
    const sDSCChannelInfo& info = command.info;
    const auto [head, capture] = command.Read<sCIspCmdChUnifiedBracketingParamsSet>();
    if (head.windows > sDSCStatistics::kFocusWindows) return kFailed;
    sAEUnifiedBracketingParams params;
    int result = 0;
    if (!controller.RefusalOf(command)) {
      if ((params.count = BracketCount(info, head.count)) != 0) {
        if (!controller.IsExposureFree(info, AE_SEQUENCE_BRACKETS)) return kFailed;
        params.mode = kBracketUnified;
        params.captureFlag = command.IsMultiChannel();
        std::copy_n(head.first, params.count, params.primary);
        result = FocusPrepare(controller, command, head.Focus(), /*forOneCamera=*/true);
        result |= info.ae->UnifiedBracketingParamsSet(info.channel, &params, kApplyNow);
        result |= FrameTypesSend(controller, info.channel, params.primary, params.count);
      }
      result |= Arm(controller, command, kBracketUnified, params.count != 0, capture);
    }
    Trace(controller, command, params, capture, head.focusWaitMs, result);
    for (int i = 0; i < params.count; ++i) {
      const sAEUnifiedBracket& each = params.primary[i];
      controller.Print("  -- UB AeParam[%d] = eR 0x%x, sfR 0x%x, eTp %d, cTp %d, sfRM %d\n", i, each.evOffset & 0xffff,
                       each.sifrRatioEV & 0xffff, each.kind, each.tag, each.sifrRatioValid);
    }
    return result;
  }

  // The filter's primary list is that of the camera whose statistics it uses.
  static int PairStart(Controller& controller, CmdContext& command,
                       const sCIspCmdChDualUnifiedBracketingParamsSet& record, sAEUnifiedBracketingParams& params) {
    const sDSCChannelInfo& info = command.info;
    const std::uint32_t master = Master(controller, info), statsMaster = StatsMaster(controller, info);
    params.mode = kBracketUnifiedPair;
    params.captureFlag = command.IsMultiChannel();
    params.irFixed = master == kFrontChannel;
    const bool swaps = statsMaster != master && !params.irFixed;
    std::copy_n(swaps ? record.second : record.head.first, params.count, params.primary);

    int result = 0;
    if (params.irFixed) {
      for (int i = 0; i < params.count; ++i) {
        params.secondary[i].tag = params.primary[i].tag;
        params.irWord[i] = StrobePatternOf(record.second[i].evOffset);
      }
      result = FrameTypesSend(controller, kInfraredChannel, params.secondary, params.count);
    } else {
      std::copy_n(swaps ? record.head.first : record.second, params.count, params.secondary);
      const std::uint32_t others = controller.GroupOrDefaultMask(master) & ~(1u << master);
      for (std::uint32_t channel = 0; channel < controller.channels_; ++channel)
        if ((others >> channel & 1) && controller.IsSetUp(channel))
          result |= FrameTypesSend(controller, channel, params.secondary, params.count);
    }
    result |= FocusPrepare(controller, command, record.head.Focus());
    result |= info.ae->UnifiedBracketingParamsSet(statsMaster, &params, kApplyNow);
    return result | FrameTypesSend(controller, master, params.primary, params.count);
  }

  static int Pair(Controller& controller, CmdContext& command) {
    const auto record = command.Read<sCIspCmdChDualUnifiedBracketingParamsSet>();
    if (record.head.windows > sDSCStatistics::kFocusWindows) return kFailed;
    sAEUnifiedBracketingParams params;
    int result = 0;
    if (!controller.RefusalOf(command)) {
      params.count = BracketCount(command.info, record.head.count);
      if (params.count != 0 && !IsStatsMasterFree(controller, command.info)) return kFailed;
      if (params.count != 0) result = PairStart(controller, command, record, params);
      result |= Arm(controller, command, kBracketUnifiedPair, params.count != 0, record.capture);
    }
    Trace(controller, command, params, record.capture, record.head.focusWaitMs, result);
    for (int i = 0; i < params.count; ++i) {
      const sAEUnifiedBracket &first = params.primary[i], &second = params.secondary[i];
      controller.Print("  -- DUAL UB AeMaster[%d] = eR %d, sfeR %d, eTyp %d, cTyp %d, sfevMd %d\n", i, first.evOffset,
                       first.sifrRatioEV, first.kind, first.tag, first.sifrRatioValid);
      controller.Print("  -- DUAL UB Ae Slave[%d] = eR %d, sfeR %d, eTyp %d, cTyp %d, sferMd %d, p %d\n", i,
                       second.evOffset, second.sifrRatioEV, second.kind, second.tag, second.sifrRatioValid,
                       params.irWord[i]);
    }
    return result;
  }

  // Fails, before anything is sent, if a block names a channel that is not set up.
  static int MultiStart(Controller& controller, CmdContext& command, const MultiRecord& record,
                        sAEMultiChUnifiedBracketingParams& params) {
    const std::uint8_t count = BracketCount(command.info, record.count);
    const auto cameras = std::min<std::uint16_t>(record.cameras, sAEMultiChUnifiedBracketingParams::kChannelsMax);
    if (count == 0 || cameras == 0) return 0;
    if (!IsStatsMasterFree(controller, command.info)) return kFailed;
    for (std::uint32_t i = 0; i < cameras; ++i) {
      auto& block = params.channel[i];
      block = command.Get<sCIspCmdChChannelBracketingParams>(MultiRecord::kBlocks + i * sizeof block);
      if (!controller.IsSetUp(block.channelId)) return kFailed;
      for (std::uint32_t k = 0; block.channelId == kInfraredChannel && k < count; ++k)
        block.entries[k].bracket.evOffset =
            static_cast<std::int16_t>(StrobePatternOf(block.entries[k].bracket.evOffset));
    }
    params.mode = kBracketUnifiedMultiChannel;
    params.numChannels = cameras;
    params.numBrackets = count;
    params.captureFlag = command.IsMultiChannel();

    CLogger::Log("[%s: %.6f] Set AF and LensControler for bracketing. afTimeOutInMillisec %u\n", controller.Name(),
                 Seconds(), record.focusWaitMs);
    const int result = FocusPrepare(controller, command, record.Focus());
    CLogger::Log("[%s: %.6f] Set AF and LensControler Done\n", controller.Name(), Seconds());
    return result | command.info.ae->MultiChUnifiedBracketingParamsSet(StatsMaster(controller, command.info), &params,
                                                                       kApplyNow);
  }

  static int BlockAnnounce(const Controller& controller, const sCIspCmdChChannelBracketingParams& block,
                           std::uint8_t count) {
    std::uint8_t types[kBrackets];
    sAWBReflowParam reflow[kBrackets];
    controller.Print("- ch %d:\n", block.channelId);
    for (int i = 0; i < count; ++i) {
      const auto& entry = block.entries[i];
      const sAEUnifiedBracket& each = entry.bracket;
      types[i] = each.tag;
      reflow[i] = {static_cast<std::uint8_t>(entry.userWord1), static_cast<std::uint8_t>(entry.userWord1 >> 8)};
      controller.Print("-- ev/pat 0x%x, 0x%x, tp %d,%d,ctp %d,SR %d,g %f,eT %d,f %d,gL %f, rf %u, sawb %u\n",
                       each.evOffset, each.sifrRatioEV, each.kind, each.sifrRatioValid, each.tag, each.extendFrame,
                       static_cast<double>(entry.manualTotalGain), entry.manualTimeUs, entry.flickerRound,
                       static_cast<double>(std::bit_cast<float>(entry.userWord0)), reflow[i].reflow,
                       reflow[i].stillAWB);
    }
    return FrameTypesSend(controller, block.channelId, types, reflow, count);
  }

  static int Multi(Controller& controller, CmdContext& command) {
    const auto record = command.Read<MultiRecord>();
    if (record.windows > sDSCStatistics::kFocusWindows) return kFailed;
    sAEMultiChUnifiedBracketingParams params;
    int result = 0;
    if (!controller.RefusalOf(command)) {
      result = MultiStart(controller, command, record, params);
      if (result == 0 || params.numBrackets != 0)
        result |= Arm(controller, command, kBracketUnifiedMultiChannel, params.numBrackets != 0,
                      command.Get<sCIspCmdChQuorlithCapture>(MultiRecord::kCapture));
    }
    controller.Print("[%s] CH = 0x%x MUB AEParams Set [ch# %d, count #%d, mode %d] %s af %d\n", controller.Name(),
                     static_cast<unsigned>(command.info.channel), params.numChannels, params.numBrackets, params.mode,
                     ResultText(result), record.focusWaitMs);
    for (std::uint32_t i = 0; i < params.numChannels; ++i)
      result |= BlockAnnounce(controller, params.channel[i], static_cast<std::uint8_t>(params.numBrackets));
    return result;
  }
};

CmdResult CDSControllerTq8::UnifiedBracketCommands(CmdContext& command) {
  using H = UnifiedBracketHandlers;
  static constexpr CmdRow<CDSControllerTq8> kCommands[] = {
      {CISP_CMD_CH_UNIFIED_BRACKETING_PARAMS_SET, sizeof(sCIspCmdChUnifiedBracketingParamsSet), H::Single},
      {CISP_CMD_CH_DUAL_UNIFIED_BRACKETING_PARAMS_SET, sizeof(sCIspCmdChDualUnifiedBracketingParamsSet), H::Pair},
      {CISP_CMD_CH_MULTI_UNIFIED_BRACKETING_PARAMS_SET, MultiRecord::kBytes, H::Multi},
  };
  return RunCommand(kCommands, *this, command);
}
