// Stills: the frame history, and captures at the sensor's full resolution.

#include <algorithm>
#include <utility>

#include "camfirm/bases/CICBase.h"
#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/common/controller/target/commands/StillRecords.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/filters/Algorithm/3A/CAEVorte.h"
#include "camfirm/filters/Quorlith/CQuorlith.h"
#include "camfirm/filters/Quorlith/QuorlithProperties.h"
#include "camfirm/protocol/HostCommands.h"
#include "interproc/HostMetaData.h"

namespace {

constexpr std::uint32_t kPrepareConverged = 1;

struct Depth {
  std::uint16_t frames;
  std::uint16_t selection;
};

struct TimeRange {
  sHostU64 first;
  sHostU64 last;
};

// At full resolution a flash shines for two frames. So each may last half as long as the longest pulse, and its
// exposure 64 ms.
int QuadraFlashLimitsSet(const sDSCChannelInfo& info, const sCICHwInfo& hardware) {
  sCICConfigurationGet configuration;
  sAEMainFlashParams flash;
  int result =
      info.capture->ConfigurationGet(info.channel, info.configuration.selected, &configuration, CONTEXT_FULL_RES);
  result |= info.ae->MainFlashParamsGet(info.channel, &flash);
  const std::uint32_t longest = hardware.mainFlashPulse / 2;
  const std::uint32_t framesPerSecond = Quotient(longest + 999, longest);
  flash.flashFrameLines = Quotient(configuration.pixelClock, framesPerSecond * configuration.lineLength) + 1;
  flash.maxFlashExposure = static_cast<std::uint32_t>(std::uint64_t{configuration.pixelClock} * 8 / 125);
  return result | info.ae->MainFlashParamsSet(info.channel, &flash, kApplyNow);
}

}  // namespace

struct CDSControllerBase::StillHandlers {
  using Controller = CDSControllerBase;

  static int DepthSet(Controller& c, CmdContext& command) {
    const auto depth = command.Value<Depth>();
    // Capture needs a raw buffer for each frame that the history keeps.
    command.info.buffers.extra = std::min<std::uint64_t>(depth.frames, c.frameHistory_->DepthMax());
    const int result = c.frameHistory_->DepthSet(command.info.channel, depth.frames, depth.selection);
    c.Print("[%s] CH = 0x%x   Quorlith Depth Set [%u %u] %s\n", c.Name(), command.ChannelWord(), depth.frames,
            depth.selection, ResultText(result));
    return result;
  }

  static int AttachOldFrame(Controller& c, CmdContext& command) {
    const auto value = command.Value<std::uint16_t>();
    const int result = c.frameHistory_->PropertyWrite(command.info.channel, QUORLITH_PROPERTY_ATTACH_OLD_FRAME, value);
    c.Print("[%s] CH = 0x%x   Quorlith Attach Raw/Meta  [%u] %s\n", c.Name(), command.ChannelWord(), value,
            ResultText(result));
    return result;
  }

  static int SuspendQueue(Controller& c, CmdContext& command) {
    const auto value = command.Value<std::uint16_t>();
    const int result = c.frameHistory_->SuspendQueue(command.info.channel, value);
    c.Print("[%s] CH = 0x%x   Quorlith Suspend Queue [%u] %s\n", c.Name(), command.ChannelWord(), value,
            ResultText(result));
    return result;
  }

  static int TimeRangeGet(Controller& c, CmdContext& command) {
    std::uint64_t first = 0, last = 0;
    const int result = c.frameHistory_->PTSRangeGet(command.info.channel, &first, &last);
    TimeRange range;
    range.first = first;
    range.last = last;
    command.SetValue<TimeRange>(range);
    return result;
  }

  // A bracketing mode holds for one capture. Without an output, the host's buffer would come back unwritten.
  static int CaptureFromHistory(Controller& c, CmdContext& command) {
    const std::int32_t mode = std::exchange(command.info.exposure.bracketingMode, sDSCExposure::kNoBracketing);
    if (!command.info.output[OUTPUT_CAPTURE].configured && !command.info.ycc.configured) return kFailed;
    const auto record = command.Read<sCIspCmdChQuorlithCapture>();
    if (record.frames > sQuorlithSnapShot::kFramesMax) return kFailed;
    const sQuorlithSnapShot request =
        SnapShotOf(record, mode, mode == sDSCExposure::kNoBracketing ? 0 : sQuorlithSnapShot::kReplaceLtm);
    const int result = c.frameHistory_->SnapShot(command.info.channel, &request);
    c.Print("[%s] CH = 0x%x QL retain %u Frames %u mode %u type %u %s\n", c.Name(), command.ChannelWord(),
            record.retain, record.frames, record.selection, record.form, ResultText(result));
    return result;
  }

  static int QuadraEnable(Controller&, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    const auto mode = static_cast<eCICQudraFullCaptureMode>(command.Value<std::uint16_t>());
    if (mode <= QUADRA_FULL_CAPTURE) info.reprocess.quadraMode = mode;
    int result = info.capture->QudraFullResCaptureEnable(info.channel, mode);
    if (info.reprocess.quadraMode != QUADRA_ON_DEMAND || !info.ae) return result;

    info.ae->ContextSwitchConfig(info.channel, CONTEXT_SWITCH_OFF, kApplyNow);
    sCICHwInfo hardware;
    result |= info.capture->HwInfoGet(info.channel, &hardware, false);
    return hardware.hasStrobe ? result | QuadraFlashLimitsSet(info, hardware) : result;
  }

  static int QuadraConfig(Controller&, CmdContext& command) {
    return command.info.capture->QuadraFullResCaptureConfig(command.info.channel, command.Value<std::uint8_t>() != 0);
  }

  static int CaptureNow(Controller&, CmdContext& command) {
    const sCICCaptureNowOptions options = {command.Value<std::uint32_t>() == 1};
    return command.info.capture->CaptureNow(command.info.channel, &options);
  }

  // A flash meters the scene for itself. Any other still is exposed like the preview, with the host's lock and bias.
  static int CapturePrepare(Controller& c, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    const auto mode = command.Value<std::uint32_t>();
    const bool prepares = info.multiCam.member && mode == kPrepareConverged && info.ae;
    int result = 0;
    if (prepares) {
      result = info.capture->CapturePrepare(info.channel, STILL_PREPARE_QUADRA);
    } else {
      command.Auxiliary(AUXILIARY_NOT_STREAMING);
    }
    c.Print("[%s] CH = 0x%x   Command Prepare [%u] %d\n", c.Name(), command.ChannelWord(), mode, !prepares);
    return result;
  }

  template <int (*handler)(Controller&, CmdContext&)>
  static int ToHistory(Controller& c, CmdContext& command) {
    return c.frameHistory_ ? handler(c, command) : kFailed;
  }
};

CmdResult CDSControllerBase::StillCommands(CmdContext& command) {
  using H = StillHandlers;
  static constexpr CmdRow<CDSControllerBase> kCommands[] = {
      {CISP_CMD_CH_QUORLITH_DEPTH_SET, kPayloadOf<Depth>, H::ToHistory<H::DepthSet>},
      {CISP_CMD_CH_QUORLITH_CAPTURE_NOW, offsetof(sCIspCmdChQuorlithCapture, frame),
       H::ToHistory<H::CaptureFromHistory>},
      {CISP_CMD_CH_QUORLITH_ATTACH_OLD_FRAME, kPayloadOf<std::uint16_t>, H::ToHistory<H::AttachOldFrame>},
      {CISP_CMD_CH_QUORLITH_SUSPEND_QUEUE, kPayloadOf<std::uint16_t>, H::ToHistory<H::SuspendQueue>},
      {CISP_CMD_CH_QUORLITH_PTS_RANGE_GET, kPayloadOf<TimeRange>, H::ToHistory<H::TimeRangeGet>},
      {CISP_CMD_CH_QUDRA_FULL_RES_CAPTURE_ENABLE, kPayloadOf<std::uint16_t>, H::QuadraEnable},
      {CISP_CMD_CH_CAPTURE_NOW, kPayloadOf<std::uint32_t>, H::CaptureNow},
      {CISP_CMD_CH_COMMAND_CAPTURE_PREPARE, kPayloadOf<std::uint32_t>, H::CapturePrepare},
      {CISP_CMD_CH_QUADRA_FULL_RES_CAPTURE_CONFIG, kPayloadOf<std::uint8_t>, H::QuadraConfig},
  };
  return RunCommand(kCommands, *this, command);
}
