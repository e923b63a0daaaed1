// Data files, processing modes, manual control of the back end's blocks, and the validation of a camera.

#include "camfirm/common/controller/target/commands/ExposureValues.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/controller/target/Tq8/CDSControllerTq8.h"
#include "camfirm/drivers/Algorithm/3A/LTMProperties.h"
#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/ffw/CWired.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/Algorithm/3A/CLTM.h"
#include "camfirm/filters/Algorithm/3A/CToneCurve.h"
#include "camfirm/filters/IC/IcProperties.h"
#include "camfirm/filters/Quorlith/CQuorlith.h"
#include "camfirm/protocol/DataFile.h"

namespace {

enum eManualControl : std::uint32_t {
  kWhiteBalance = 0,
  kColorMatrix = 1,
  kToneCurve = 2,
  kLocalTone = 3,
  kLocalToneCurve = 4,
  kLocalToneFirstValue = 5,
  kLocalToneSecondValue = 6,
  kFlashWhiteBalance = 7,
  kReplaySecondExposure = 8,
};

constexpr eControlType kAlgoFlashWhiteBalance{5};

// Bits of IC_PROPERTY_REPLAY_OPTIONS.
constexpr std::uint32_t kReplayValue = 1u << 0;
constexpr std::uint32_t kReplayModeBits = 3u << 30;
constexpr std::uint32_t kReplayManual = 1u << 31;

constexpr std::uint32_t kProjectorValidates = 1u << 19;  // A bit of IC_PROPERTY_PROJECTOR_DEBUG_FLAGS.
constexpr std::uint32_t kFourFramesTicks = 1'024'000;    // Over an 8.8 frame rate.

constexpr std::uint32_t kManualData = 16;  // The offset of a manual control's values in its record.
constexpr std::uint32_t kCurvePoints = 257;
constexpr std::uint32_t kLtmGridRows = 9;

struct sDataFile {
  std::uint32_t type;
  std::uint32_t address;
  std::uint32_t size;
};
struct sCaptureConfig {
  std::uint32_t mode;
  std::uint8_t phasePixels;
  std::uint8_t fixedPatternData;
};
struct sManualEnable {
  eManualControl type;
  std::uint32_t mode;
};
struct sManualGrid {
  std::uint8_t withMatrix;
  std::uint16_t pitch;
};
struct sValidation {
  std::uint32_t valid;
  std::uint32_t errors;
};

// The modes that these commands know are 1 and 2. Any other counts as 0.
template <typename Mode>
Mode ModeOf(std::uint32_t value) {
  return static_cast<Mode>(value <= 2 ? value : 0);
}

// Calls `action` with the array at an offset, if the record holds it.
template <typename T, typename Action>
int WithArray(const CHostCommand& command, std::uint32_t offset, std::uint32_t count, Action action) {
  const void* values = command.At(offset, count * sizeof(T));
  return values ? action(static_cast<const T*>(values)) : kFailed;
}

int ReplayOptionsChange(const sDSCChannelInfo& info, std::uint32_t mask, std::uint32_t bits) {
  std::uint32_t options = 0;
  const int result = info.capture->PropertyRead(info.channel, IC_PROPERTY_REPLAY_OPTIONS, &options);
  return result |
         info.capture->PropertyWrite(info.channel, IC_PROPERTY_REPLAY_OPTIONS, (options & ~mask) | (bits & mask));
}

int LtmPropertyWrite(const sDSCChannelInfo& info, std::uint32_t id, std::uint32_t value) {
  return info.ltm ? info.ltm->PropertyWrite(id, value, kWaitForever) : kFailed;
}

int LocalToneFollow(const sDSCChannelInfo& info) {
  if (!info.ltm) return kFailed;
  return info.tone.GridAdapts() ? info.ltm->UpdateResume(kApplyNow) : info.ltm->UpdateSuspend(kApplyNow);
}

}  // namespace

struct CDSControllerTq8::ModeHandlers {
  using Controller = CDSControllerTq8;

  static int FileProcess(Controller& c, CmdContext& command, const sDataFile& file) {
    if (!InSharedWindow(file.address, file.size)) return kFailed;
    auto load = command.Read<sCIspCmdChDataFileLoad>();
    load.type = file.type;
    load.address = file.address;
    load.size = file.size;
    // The file stays mapped, since its consumer may read it later.
    if (CMMU::instance->IsWiringEnabled()) CMMU::instance->WireShared(file.address, file.size, 0);
    return c.ProcessDataFile(command.info, load);
  }

  static int DataFileLoad(Controller& c, CmdContext& command) {
    return FileProcess(c, command, command.Value<sDataFile>());
  }

  static int DataFilesLoad(Controller& c, CmdContext& command) {
    constexpr std::uint32_t kFirst = kPayloadOf<std::uint32_t>;
    const auto count = command.Value<std::uint32_t>();
    if (count > (command.Length() - kFirst) / sizeof(sDataFile)) return kFailed;
    int result = 0;
    for (std::uint32_t i = 0; i < count; ++i)
      result |= FileProcess(c, command, command.Get<sDataFile>(kFirst + i * sizeof(sDataFile)));
    return result;
  }

  static int MultiBitEnable(Controller& c, CmdContext& command) {
    c.switches_.multiBit = command.Flag();
    return 0;
  }

  static int SideBySideEnable(Controller&, CmdContext& command) {
    command.info.overrides.sideBySide = command.Value<std::uint8_t>();
    return 0;
  }

  static int SlaveProcessingConfig(Controller& c, CmdContext& command) {
    const std::uint64_t channel = command.info.channel;
    const auto mode = command.Value<std::uint32_t>();
    c.algoControl_->SlaveCameraProcessingConfig(channel, ModeOf<eAlgoControlSlaveCamProcMode>(mode));
    const int result = c.frameHistory_->SlaveCameraProcessingConfig(channel, ModeOf<eQuorlithSlaveCamProcMode>(mode));
    c.Print("[%s] CH = 0x%x Slave Processing Config [%d]\n", c.Name(), command.Channel(), mode);
    return result;
  }

  static int ProcessingConfig(Controller& c, CmdContext& command) {
    const auto mode = command.Value<eCIspCamProcMode>();
    const int result = c.algoControl_->CameraProcessingConfig(command.info.channel, mode);
    c.Print("[%s] CH = 0x%x Cam Processing Config [%d]\n", c.Name(), command.Channel(), mode);
    return result;
  }

  static int CaptureConfig(Controller& c, CmdContext& command) {
    struct Record {
      sCIspControllerCmdHdrCh header;
      sCaptureConfig config;
    };
    const std::uint64_t channel = command.info.channel;
    const sCaptureConfig config = command.Read<Record>().config;
    int result = c.frameHistory_->CaptureConfig(channel, ModeOf<eQuorlithCaptureMode>(config.mode));
    result |= c.algoControl_->PDCRawEnable(channel, false, config.phasePixels != 0);
    return result | c.algoControl_->FPCDataEnable(channel, false, config.fixedPatternData != 0);
  }

  // The projector counts its pulses during a few frames.
  static int ValidateConfig(Controller& c, CmdContext& command) {
    const std::uint64_t channel = command.info.channel;
    CICBase& capture = *command.info.capture;
    sCICInfo state;
    capture.InfoGet(channel, &state);

    std::uint32_t flags = 0;
    capture.PropertyRead(channel, IC_PROPERTY_PROJECTOR_DEBUG_FLAGS, &flags);
    capture.PropertyWrite(channel, IC_PROPERTY_PROJECTOR_DEBUG_FLAGS, flags | kProjectorValidates);
    capture.PropertyRead(channel, IC_PROPERTY_PROJECTOR_DEBUG_FLAGS, &flags);
    if (flags & kProjectorValidates) {
      sCICConfigurationGet mode;
      dsc::SelectedConfigurationGet(command.info, &mode);
      if (const auto ticks = Quotient<std::uint32_t>(kFourFramesTicks, mode.maxFrameRate)) KS_delay(0, ticks);
    }

    std::uint32_t projector = 0, sensor = 0, supply = 0;
    capture.ProjectorValidateConfig(channel, state.frameCount, &projector);
    capture.PropertyWrite(channel, IC_PROPERTY_PROJECTOR_DEBUG_FLAGS, flags & ~kProjectorValidates);
    capture.SensorValidateConfig(channel, &sensor);
    capture.PowerSupplyValidateConfig(channel, &supply);
    const std::uint32_t errors = projector | sensor | supply;
    command.SetValue<sValidation>({errors == 0, errors});
    c.Print("[%s] CH = 0x%x Validate:%d (Projector=%d Sensor=%d PowerSupply=%d)\n", c.Name(), command.Channel(),
            errors == 0, projector, sensor, supply);
    return 0;
  }

  static int ManualModeSet(Controller& c, sDSCChannelInfo& info, eManualControl type, eControlMode mode) {
    const bool locked = mode == CONTROL_LOCKED;
    switch (type) {
      case kWhiteBalance:
      case kColorMatrix:
        return c.algoControl_->ManualControlEnable(info.channel, eControlType{type}, mode);
      case kToneCurve:
        info.tone.curveLocked = locked;
        return c.algoControl_->ManualControlEnable(info.channel, eControlType{type}, mode) |
               (info.toneCurve ? ToneCurveFollow(info) : kFailed);
      case kLocalTone:
      case kLocalToneCurve:
        (type == kLocalTone ? info.tone.gridLocked : info.tone.gridCurveLocked) = locked;
        return c.algoControl_->ManualControlEnable(info.channel, eControlType{type}, mode) | LocalToneFollow(info);
      case kLocalToneFirstValue:
        return LtmPropertyWrite(info, LTM_PROPERTY_STRENGTH_MODE, mode);
      case kFlashWhiteBalance:
        return c.algoControl_->ManualControlEnable(info.channel, kAlgoFlashWhiteBalance, mode);
      case kReplaySecondExposure:
        return ReplayOptionsChange(info, kReplayModeBits, mode == CONTROL_MANUAL ? kReplayManual : 0);
      default:
        return 0;
    }
  }

  static int ManualControlEnable(Controller& c, CmdContext& command) {
    const auto [type, mode] = command.Value<sManualEnable>();
    return dsc::Traced(c, command, ManualModeSet(c, command.info, type, ModeOf<eControlMode>(mode)),
                       "[%s] CH = 0x%x Set mode %u, type %u. %s\n", mode, type);
  }

  static int ManualControlConfig(Controller& c, CmdContext& command) {
    using Word = std::uint16_t;
    const sDSCChannelInfo& info = command.info;
    const std::uint64_t channel = info.channel;
    CAlgoControl& algo = *c.algoControl_;
    switch (const auto type = command.Value<eManualControl>()) {
      case kWhiteBalance:
      case kFlashWhiteBalance:
        return WithArray<Word>(command, kManualData, 3, [&](auto* gains) {
          return algo.ManualControlConfigWB(channel, gains, type == kFlashWhiteBalance);
        });
      case kColorMatrix:
        return WithArray<std::int16_t>(command, kManualData, 9,
                                       [&](auto* matrix) { return algo.ManualControlConfigCCM(channel, matrix); });
      case kToneCurve:
        return WithArray<Word>(command, kManualData, kCurvePoints,
                               [&](auto* curve) { return algo.ManualControlConfigGTC(channel, curve); });
      case kLocalTone: {
        const auto head = command.Get<sManualGrid>(kManualData);
        return WithArray<Word>(
            command, kManualData + sizeof head, (head.pitch * kLtmGridRows + 1) / 2,
            [&](auto* grid) { return algo.ManualControlConfigLTM(channel, head.withMatrix != 0, head.pitch, grid); });
      }
      case kLocalToneCurve:
        return WithArray<Word>(command, kManualData, kCurvePoints,
                               [&](auto* curve) { return algo.ManualControlConfigLTMGTC(channel, curve); });
      case kLocalToneFirstValue:
        return WithArray<Word>(command, kManualData, 1, [&](auto* value) {
          return LtmPropertyWrite(info, LTM_PROPERTY_MANUAL_STRENGTH, *value);
        });
      case kLocalToneSecondValue:
        return WithArray<std::uint32_t>(command, kManualData, 1, [&](auto* value) {
          return LtmPropertyWrite(info, LTM_PROPERTY_HOST_WORD, *value);
        });
      case kReplaySecondExposure:
        return WithArray<std::uint8_t>(command, kManualData, 1,
                                       [&](auto* value) { return ReplayOptionsChange(info, kReplayValue, *value); });
    }
    return 0;
  }
};

CmdResult CDSControllerTq8::ModeCommands(CmdContext& command) {
  using H = ModeHandlers;
  static constexpr CmdRow<CDSControllerTq8> kAlways[] = {
      {CISP_CMD_CH_CAMERA_CONFIG_FLUSH, kNoPayload, kAccept},
      {CISP_CMD_CH_MULTI_BIT_ENABLE_SET, kFlagPayload, H::MultiBitEnable},
      {CISP_CMD_CH_SBS_ENABLE, kFlagPayload, H::SideBySideEnable},
  };
  static constexpr CmdRow<CDSControllerTq8> kWithCapture[] = {
      {CISP_CMD_CH_DATA_FILE_LOAD, kPayloadOf<sDataFile>, H::DataFileLoad},
      {CISP_CMD_CH_DATA_FILE_MULTIPLE_LOAD, kPayloadOf<std::uint32_t>, H::DataFilesLoad},
      {CISP_CMD_CH_VALIDATE_CONFIG, kPayloadOf<sValidation>, H::ValidateConfig},
  };
  static constexpr CmdRow<CDSControllerTq8> kWithBackEnd[] = {
      {CISP_CMD_CH_SLAVE_CAMERA_PROCESSING_CONFIG, kPayloadOf<std::uint32_t>, H::SlaveProcessingConfig},
      {CISP_CMD_CH_CAMERA_PROCESSING_CONFIG, kPayloadOf<std::uint32_t>, H::ProcessingConfig},
      {CISP_CMD_CH_CAPTURE_CONFIG, kPayloadOf<std::uint32_t> + 2, H::CaptureConfig},
      {CISP_CMD_CH_ISP_MANUAL_CONTROL_ENABLE, kPayloadOf<sManualEnable>, H::ManualControlEnable},
      {CISP_CMD_CH_ISP_MANUAL_CONTROL_CONFIG, kPayloadOf<std::uint32_t>, H::ManualControlConfig},
  };
  if (const CmdResult result = RunCommand(kAlways, *this, command)) return result;
  if (const CmdResult result = RunCommandIf(command.info.capture, kWithCapture, *this, command)) return result;
  return RunCommandIf(IsReady(command.info), kWithBackEnd, *this, command);
}
