// Exposure's metering windows and operation mode, and the IR camera's exposure with the projector.

#include <algorithm>

#include "camfirm/common/controller/target/commands/ManualExposure.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/controller/target/Tq8/CDSControllerTq8.h"
#include "camfirm/controller/target/Tq8/commands/BracketRecords.h"
#include "camfirm/filters/AlgoControl/AlgoControlProperties.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/FESTAT/CFEStat.h"
#include "camfirm/protocol/CameraChannels.h"

using namespace dsc;

namespace {

// A mapped window with a side of 4 is stored with 10, because a side of 0 would read as a window
// that is off.
constexpr std::uint16_t kMappedWindowMin = 10;  // Thousandths.
// The host counts its windows from 0, and they lie in the table from kHostExposureWindow up to its
// end. An index of kHostWindows or more would fall outside the table.
constexpr std::uint32_t kHostWindows = sDSCStatistics::kMeteringWindows - sDSCStatistics::kHostExposureWindow;

// Both the set and the get use this record. The get takes the index from it and sends it back with
// rect replaced.
struct sCIspCmdVorteChAEWindowParam {
  sCIspControllerCmdHdrCh header;
  std::uint32_t index;
  sCIspRectNormalized rect;
};

struct sCIspCmdChAEIntegrationGainProjectorSet {
  sCIspCmdChAEIntegrationGainSet manual;
  sCIspProjectorSetting projector;
};
// The command table takes the record's length from sizeof, so a change in either member that
// alters the size has to stop the build here.
static_assert(sizeof(sCIspCmdChAEIntegrationGainProjectorSet) == 100);

struct sCIspCmdChAEProjectorRepeatSequenceSet {
  sCIspControllerCmdHdrCh header;
  std::uint16_t count;
  std::uint16_t pattern[kBrackets];
};

// The flood illuminator must not fire in two frames running, also where the sequence starts again.
bool RepeatSequenceRead(const sCIspCmdChAEProjectorRepeatSequenceSet& record,
                        sAEProjectorRepeatSequenceParams& sequence) {
  // The order below matters: the count is checked before the loop, since it bounds the index into
  // both pattern arrays.
  const auto count = static_cast<std::uint8_t>(record.count);
  if (count > kBrackets) return false;
  sequence.count = count;
  for (std::uint32_t i = 0; i < count; ++i) {
    sequence.strobePattern[i] = StrobePatternOf(record.pattern[i]);
    // Patterns are compared after translation by StrobePatternOf, so the raw host value does not
    // decide what counts as flood.
    if (sequence.strobePattern[i] != STROBE_FLOOD) continue;
    ++sequence.floodCount;
    // Adding count - 1 modulo count steps back one frame and wraps at the start. With flood,
    // projector, flood, the first frame looks at (0 + 3 - 1) % 3 = 2, finds flood and the sequence
    // is refused. A single flood frame is its own predecessor and is refused too.
    if (StrobePatternOf(record.pattern[(i + count - 1) % count]) == STROBE_FLOOD) return false;
  }
  return true;
}

}  // namespace

// A handler takes the controller and the command, returns the result code and puts its reply or an
// auxiliary code into the command. As a nested type it has the access of a member, so it can use
// the controller's components directly.
struct CDSControllerTq8::ExposureHandlers {
  using Controller = CDSControllerTq8;

  static int ModeSet(Controller& controller, CmdContext& command) {
    // Any other mode writes false to the property, so leaving the locked mode lifts the
    // suppression again.
    const bool isPanorama = command.Value<std::uint16_t>() == AE_MODE_AROUND_LOCKED;
    if (controller.algoControl_)
      controller.algoControl_->PropertyWrite(command.info.channel, algoctl::kPropertyLtmStatsSuppress, isPanorama);
    // The mode itself is set by the base class from the same command, and its result is the
    // answer. This handler just adds the property write.
    return controller.CDSControllerBase::CommandRun(command);
  }

  static int BodyDetectionSet(Controller& controller, CmdContext& command) {
    // The front channel answers success and changes nothing.
    if (command.info.channel == kFrontChannel) return 0;
    return ExposureValueSet<std::uint8_t, &CAEVorte::AeBodyDetectionSet>(controller, command);
  }

  static int WindowSet(Controller& controller, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    const auto record = command.Read<sCIspCmdVorteChAEWindowParam>();
    CFEStat* statistics = controller.Extension(info).statistics;
    if (record.index >= kHostWindows || !statistics) return kFailed;
    // A refused rectangle returns here, before the table is touched, so the earlier window stays
    // in force.
    if (const int result = MeteringWindowValidate(record.rect)) {
      command.Auxiliary(AUXILIARY_WRONG_STATE);
      return result;
    }
    const auto slot = static_cast<int>(sDSCStatistics::kHostExposureWindow + record.index);
    // A zero side is how the host switches a window off. It is taken from the record, before
    // mapping can change the size.
    const bool isOn = record.rect.width != 0 && record.rect.height != 0;
    // The next start takes the window from the table, so the table has what this camera sees of it.
    sCIspRectNormalized& stored = info.statistics.exposureWindow[slot] = record.rect;
    // For a multi-channel command the rectangle is in the reference camera's coordinates, so a
    // rear channel converts it to its own. A window that is off skips this, as the minimum size
    // below would give it a size again.
    if (isOn && command.IsMultiChannel() && IsRear(info.channel)) {
      controller.MapRefCamNormalizedRect2TargetCam(info.channel, record.rect, &stored);
      stored.width = std::max(stored.width, kMappedWindowMin);
      stored.height = std::max(stored.height, kMappedWindowMin);
    }
    // The table already holds the window at this point, so a channel without a configuration
    // answers 0 and gets the window at its next start.
    if (RefusesUnconfigured(command)) return 0;
    if (!isOn) return statistics->AEWindowEnable(slot, false, kApplyNow);

    sBTRect pixels;
    // The conversion starts from the stored rectangle, not the record, so the mapping and the
    // minimum size reach the hardware as well.
    controller.MapNormalizedRawRect2Stat(info, stored, &pixels);
    int result = statistics->AEWindowSet(slot, &pixels, kApplyNow);
    if (result == 0) {
      // The slot is enabled after its pixels are in place, so it does not measure with an old
      // rectangle.
      result = statistics->AEWindowEnable(slot, true, kApplyNow);
    } else {
      // A window that the statistics refused is marked as off in the table, or the next start
      // would try it again.
      stored.width = stored.height = 0;
    }
    return Traced(controller, command, result, "[%s] CH = 0x%x   AE Window Set [#%d: %u, %u, %u, %u] %s\n", slot,
                  pixels.x, pixels.y, pixels.width, pixels.height);
  }

  static int WindowGet(Controller& controller, CmdContext& command) {
    auto record = command.Read<sCIspCmdVorteChAEWindowParam>();
    CFEStat* statistics = controller.Extension(command.info).statistics;
    if (record.index >= kHostWindows || !statistics) return kFailed;
    if (RefusesUnconfigured(command)) return 0;
    // Zeroed because the conversion below runs even if the read fails. The record is then still
    // written back, together with the failing result.
    sBTRect pixels = {};
    const int result =
        statistics->AEWindowGet(static_cast<int>(sDSCStatistics::kHostExposureWindow + record.index), &pixels);
    controller.MeteringWindow2User(command.info, pixels, &record.rect);
    command.Write(record);
    return result;
  }

  static int ProjectorExposureApply(const Controller& controller, const CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    // Manual values are refused while the channel's own exposure runs.
    if (info.exposure.Runs()) return kFailed;
    auto [manual, setting] = command.Read<sCIspCmdChAEIntegrationGainProjectorSet>();
    // Printed before FitTo, so the log shows what the host asked for, also when the request is
    // then refused.
    controller.Print(
        "[%s] CH = 0x%x   Manual AE Projector  [EXP %d, GAIN 0x%x (AG: 0x%x, ISP: 0x%x DG: 0x%x), FRAMERATE %d, tag "
        "%u]\n",
        controller.Name(), static_cast<unsigned>(info.channel), manual.exposureUs, manual.Settings().TotalGain(),
        manual.analogGain, manual.ispGain, manual.sensorDigitalGain, manual.frameRate, manual.tag);
    if (const int result = manual.FitTo(info)) return result;
    CAEManualExposureGainSet settings = manual.Settings();
    // The flag is added to the parts that Settings() chose, so exposure, gain and projector go out
    // in one call.
    settings.parts |= kAEManualProjector;
    settings.projector = setting.Mode();
    return ManualExposureSet(info, settings);
  }

  static int ProjectorExposureSet(Controller& controller, CmdContext& command) {
    const int result = ProjectorExposureApply(controller, command);
    // The values are already in the log from ProjectorExposureApply, so just a failure adds
    // another line.
    return result == 0 ? 0 : Traced(controller, command, result, "[%s] CH = 0x%x   Manual AE-Projector set %s\n");
  }

  static int RepeatSequenceSet(Controller& controller, CmdContext& command) {
    const auto record = command.Read<sCIspCmdChAEProjectorRepeatSequenceSet>();
    sAEProjectorRepeatSequenceParams sequence = {.multiChannel = command.IsMultiChannel()};
    // The channel is tested first. On any channel but the infrared one the record is not read into
    // the sequence, and the trace then shows no flood frames.
    const bool isValid = command.info.channel == kInfraredChannel && RepeatSequenceRead(record, sequence);
    if (!isValid) command.Auxiliary(AUXILIARY_NOT_STREAMING);
    // A count of 0 passes the checks and hands over an empty sequence, which the trace reports as
    // "clear".
    const int result =
        isValid ? command.info.ae->ProjectorRepeatParamsSet(kInfraredChannel, &sequence, kApplyNow) : kFailed;
    Traced(controller, command, result, "[%s] CH = 0x%x  Projector repeat sequence %s, [#%d] with %u flood, %s\n",
           record.count != 0 ? "set" : "clear", record.count, sequence.floodCount);
    // The result is part of the loop condition, so the patterns are listed just for a sequence
    // that was accepted.
    for (int i = 0; result == 0 && i < sequence.count; ++i)
      controller.Print("\t\t [#%d, strobePattern %u]\n", i, sequence.strobePattern[i]);
    return result;
  }

  // Cancelling is the same call as setting, with an empty sequence, on the channel the command
  // names.
  static int RepeatSequenceCancel(Controller& controller, CmdContext& command) {
    const sAEProjectorRepeatSequenceParams none = {.multiChannel = command.IsMultiChannel()};
    return Traced(controller, command,
                  command.info.ae->ProjectorRepeatParamsSet(command.info.channel, &none, kApplyNow),
                  "[%s] CH = 0x%x  Projector repeat sequence canceled. Projector is off. %s\n");
  }
};

CmdResult CDSControllerTq8::ExposureCommands(CmdContext& command) {
  using H = ExposureHandlers;
  // A row is the command, its record length and its handler. Records that include the header give
  // sizeof, and bare payloads give kPayloadOf, which counts the header in.
  static constexpr CmdRow<CDSControllerTq8> kCommands[] = {
      {CISP_CMD_CH_AE_MODE_SET, kPayloadOf<std::uint16_t>, H::ModeSet},
      {CISP_CMD_CH_AE_CONTROL_BODY_DETECTION, kPayloadOf<std::uint8_t>, H::BodyDetectionSet},
      {CISP_CMD_VORTE_CH_AE_WINDOW_PARAM_SET, sizeof(sCIspCmdVorteChAEWindowParam), H::WindowSet},
      {CISP_CMD_VORTE_CH_AE_WINDOW_PARAM_GET, sizeof(sCIspCmdVorteChAEWindowParam), H::WindowGet},
      {CISP_CMD_CH_AE_INTEGRATION_GAIN_PROJECTOR_SET, sizeof(sCIspCmdChAEIntegrationGainProjectorSet),
       H::ProjectorExposureSet},
      {CISP_CMD_CH_AE_PROJECTOR_REPEAT_SEQUENCE_SET, kPayloadOf<std::uint16_t>, H::RepeatSequenceSet},
      {CISP_CMD_CH_AE_PROJECTOR_REPEAT_SEQUENCE_CANCEL, kNoPayload, H::RepeatSequenceCancel},
  };
  return RunCommand(kCommands, *this, command);
}
