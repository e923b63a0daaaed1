// The capture filter's properties and its debug entry. A write returns 0, and so does an access that has no effect.

#include <algorithm>
#include <cstring>
#include <utility>

#include "camfirm/bases/COisDevice.h"
#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/bases/CTOFSensor.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/LPDP/CLPDPTq11.h"
#include "camfirm/drivers/MIPI/CMipiCsi2.h"
#include "camfirm/drivers/NVMParser/CalRecords.h"
#include "camfirm/drivers/POWER/CPowerSupply.h"
#include "camfirm/drivers/TIMER/CISPTimer.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "camfirm/filters/IC/CImageCaptureTq6.h"
#include "camfirm/filters/IC/CModulePower.h"
#include "camfirm/filters/IC/IcProperties.h"
#include "camfirm/filters/IC/IcTime.h"
#include "camfirm/filters/IC/Tof/sTofChannel.h"
#include "camfirm/filters/LensController/CLensController.h"
#include "camfirm/filters/MotionCapture/CMotionCaptureXWQ.h"

// One access to a property.
struct CImageCaptureTq6::Property {
  // Serves a property that only holds a value.
  template <class T>
  std::uint32_t Keep(T& field) const {
    if (!write) return static_cast<std::uint32_t>(field);
    field = static_cast<T>(value);
    return 0;
  }
  float SignedFixed() const { return FixedToFloat<8>(static_cast<std::int32_t>(value)); }

  std::uint32_t id;
  std::uint32_t value;
  bool write;
};

namespace {

constexpr char kLogSource[] = "filters/IC/CImageCaptureTq6Cmd";

constexpr std::uint32_t kUnsupported[] = {0x533, 0x534, 0x535, 0x536, 0x538, 0x544, 0x545};
constexpr std::uint32_t kDummyBus = 0xffff;
constexpr std::uint32_t kResetPowerSupply = 10;
constexpr std::uint64_t kStoredReplayFrames = 10;

// An injected receiver error comes after 200 to 380 ms.
constexpr std::uint32_t kErrorDelayNs = 200'000'000, kErrorDelayStepNs = 20'000'000, kErrorDelaySteps = 10;

constexpr std::uint32_t kProjectorDetach = 1u << 2;  // Of the control bits.
constexpr std::uint32_t kTarvekChecksOff =
    IcProjectorState::kDepthSupervisionOff | IcProjectorState::kRadarSupervisionOff;
constexpr std::uint32_t kTorchHoldOn = 4, kTorchHoldOff = 5;

enum eDebugFunction : std::uint64_t {
  kFnStream = 0,
  kFnProjector = 1,
  kFnSplitPd = 2,
  kFnAgileFrequency = 5,
  kFnFsmLevel = 3513
};

const struct {
  const char* format;
  void (*apply)(CStrobeDriver& strobe, std::uint32_t value);
} kStrobeOverrides[] = {
    {"ISP_PROPERTY_IC_STROBE_NTC_ENABLE: value: 0x%x\n", [](CStrobeDriver& s, std::uint32_t v) { s.NtcEnableSet(v); }},
    {"ISP_PROPERTY_IC_STROBE_NTC_OVERRIDE: value: 0x%x\n",
     [](CStrobeDriver& s, std::uint32_t v) { s.NtcOverrideSet(v); }},
    {"ISP_PROPERTY_IC_STROBE_IVFM_OVERRIDE: value: 0x%x\n",
     [](CStrobeDriver& s, std::uint32_t v) { s.IvfmOverrideSet(v); }},
    {"ISP_PROPERTY_IC_STROBE_STROBE_CURRENT_OVERRIDE: value: 0x%x\n",
     [](CStrobeDriver& s, std::uint32_t v) { s.LEDMainFlashCurrentLimitSet(0, v); }},
    {"ISP_PROPERTY_IC_STROBE_PREFLASH_CURRENT_OVERRIDE: value: 0x%x\n",
     [](CStrobeDriver& s, std::uint32_t v) { s.LEDPreFlashCurrentLimitSet(0, v); }},
    {"ISP_PROPERTY_IC_STROBE_MOVIETORCH_CURRENT_OVERRIDE: value: 0x%x\n",
     [](CStrobeDriver& s, std::uint32_t v) { s.LEDTorchCurrentLimitSet(0, v); }},
    {"ISP_PROPERTY_IC_STROBE_FLASHLIGHT_CURRENT_OVERRIDE: value: 0x%x\n",
     [](CStrobeDriver& s, std::uint32_t v) { s.LEDFlashlightCurrentLimitSet(0, v); }},
    {"ISP_PROPERTY_IC_STROBE_TX_PIN_FORCE_DISABLE: value: 0x%x\n",
     [](CStrobeDriver& s, std::uint32_t v) { s.TxPinForceDisableSet(v); }},
};

// Split phase detection is switched at the end of a frame.
void SplitPdRequest(IcSideDataState::eSplitPd& state, bool on) {
  if (on && state != IcSideDataState::kSplitPdOn) state = IcSideDataState::kSplitPdTurnOn;
  if (!on && state != IcSideDataState::kSplitPdOff) state = IcSideDataState::kSplitPdTurnOff;
}

}  // namespace

// Each topic returns 0 for the properties of the others.
std::uint32_t CImageCaptureTq6::PropertyAccess(std::uint32_t id, std::uint32_t value, bool write) {
  if (std::ranges::count(kUnsupported, id) != 0 && LogsErrors()) FFW_ERROR("Property not supported: 0x%x\n", id);
  const Property property = {id, value, write};
  return StreamProperty(property) | ReplayProperty(property) | SensorProperty(property) | LensProperty(property) |
         EmitterProperty(property) | TofProperty(property);
}

std::uint32_t CImageCaptureTq6::StreamProperty(const Property& p) {
  switch (p.id) {
    case IC_PROPERTY_STREAM_FLAGS:
      return p.Keep(stream_.flags);
    case IC_PROPERTY_STATISTICS_BYPASS:
      return p.Keep(stream_.statisticsBypass);
    case IC_PROPERTY_GAIN_CAP:
      return p.Keep(pair_.gainCap);
    case IC_PROPERTY_MAX_EXPOSURE:
      return p.Keep(pair_.maxExposureUs);
    case IC_PROPERTY_SIFR_RAW_OUTPUT:
      return p.Keep(sifr_.rawOutput);
    case IC_PROPERTY_SIFR_ACTIVE:
      return p.Keep(sifr_.active);
    case IC_PROPERTY_SIFR_POOL:
      return p.Keep(sifr_.poolSelector);
    case IC_PROPERTY_REPORT_SIF_ERRORS:
      return p.Keep(errors_.reportSifErrors);
    case IC_PROPERTY_VISION_RAW_RESIZE:
      return p.Keep(stream_.visionRawResize);
    case IC_PROPERTY_FIXED_BLANKING:
      return p.Keep(exposure_.fixedBlanking);
    case IC_PROPERTY_STATISTICS_INTERVAL:
      return Property{p.id, std::max(p.value, 1u), p.write}.Keep(stream_.statisticsInterval);
    case IC_PROPERTY_SAVED_STREAM:
      if (p.write && p.value == 0) handOver_.saved.valid = false;
      return p.Keep(handOver_.saved.enabled);
    case IC_PROPERTY_METADATA_SECTION:
      if (!p.write) return hostMeta_.IsEnabled(p.value);
      hostMeta_.Toggle(p.value);
      break;
    case IC_PROPERTY_METADATA_SECTIONS_RESET:
      HostMetadataSectionInit();
      break;
    case IC_PROPERTY_SPLIT_PD:
      if (!p.write) return sideData_.splitPd;
      SplitPdRequest(sideData_.splitPd, p.value != 0);
      break;
    case IC_PROPERTY_FULL_RES_STILL:
      if (p.write) contextsFsm_.Post(p.value ? eCtxEvent::FullResStill : eCtxEvent::StillDone);
      break;
    case IC_PROPERTY_CROSS_TRIGGER:
      debug_.crossTrigger = p.value != 0;
      break;
    case IC_PROPERTY_INJECT_RECEIVER_ERROR:
      ReceiverErrorInject(p.value);
      break;
    case IC_PROPERTY_LPDP_EXTERNAL_FILTER:
      if (p.write && devices_.lpdp) devices_.lpdp->PHYExternalFilterEnable(p.value != 0);
      break;
    case IC_PROPERTY_LPDP_COEFFICIENTS:
      if (p.write && devices_.lpdp) devices_.lpdp->CoefficientReadingEnable(p.value != 0);
      break;
    case IC_PROPERTY_DEVICE_RESET:
      if (p.write) DeviceResetByKind(p.value);
      break;
    case IC_PROPERTY_FAKE_SENSOR:
      if (p.write) InstallFakeSensor(p.value);
      break;
  }
  return 0;
}

void CImageCaptureTq6::ReceiverErrorInject(std::uint32_t count) {
  if (!devices_.focus) return KS_signal(Trigger(IC_TRIGGER_MIPI_ERROR));
  if (!timers_.auxiliary) timers_.auxiliary = CSystemConfigurator::instance->ISPTimerGet();
  if (!timers_.auxiliary) return;
  const std::uint32_t step = IcNowUs() % kErrorDelaySteps;  // The time of the request is random enough.
  timers_.auxiliary->Start(kErrorDelayNs + step * kErrorDelayStepNs, count, FakeMipiErrCallBack, this,
                           CISPTimer::TRIGGER_SOFTWARE, CISPTimer::SOURCE_SENSOR3);
}

void CImageCaptureTq6::DeviceResetByKind(std::uint32_t kind) {
  if (kind == DEVICE_BUS && devices_.bus) devices_.bus->Reset();
  if (kind == DEVICE_MIPI && devices_.mipi) devices_.mipi->Reset();
  if (kind == DEVICE_STROBE && HasProjector()) devices_.strobe->Resume();
  if (kind == DEVICE_STROBE && Lamps() && lamps_->IsTorchLit()) {  // The suspension has put it out.
    const CModulePower power(channel_, {RAIL_STROBE});
    lamps_->CameraStopped(*this);
  }
  if (kind == DEVICE_LPDP && devices_.lpdp) devices_.lpdp->Reset();
  if (kind == kResetPowerSupply && CPowerSupply::instance) CPowerSupply::instance->Reset();
  if (kind == DEVICE_SENSOR) {  // It has lost its registers.
    stream_.previousConfig = -1;
    stream_.stalled = stream_.streaming;
  }
  if (kind != DEVICE_SENSOR || !devices_.sensor || module_.boot.IsRunning()) return;

  devices_.sensor->InfoGet(&module_.sensorInfo);
  if (module_.sensorInfo.sensorType != SENSOR_TYPE_IR || !devices_.sensor->IsBootRequired()) return;
  devices_.sensor->Reset();
  SensorBootStart();
  CLogger::Print("%s sensor task scheduled @%llu\n", Name(), IcNowUs());
}

std::uint32_t CImageCaptureTq6::ReplayProperty(const Property& p) {
  sReplayControl& replay = replay_.control;
  switch (p.id) {
    case IC_PROPERTY_REPLAY_STATUS:
      return p.Keep(replay.status);
    case IC_PROPERTY_REPLAY_FRAME_RATE:
      return p.Keep(replay.frameRate);
    case IC_PROPERTY_REPLAY_SINGLE_RAW_FILE:
      return p.Keep(replay.singleRawFile);
    case IC_PROPERTY_REPLAY_OPTIONS:
      return p.Keep(replay.options);
    case IC_PROPERTY_REPLAY_ARM:
      std::strcpy(replay.baseName, "/BioCap");
      replay.loop = false;
      replay.frameIndex = 0;
      replay.frameCount = kStoredReplayFrames;
      if (fsm_.Get() != IC_STATE_FRAME_DONE) break;
      ReplayReplyDefer(replay, &replay.failed);
      ReplayFrameBegin(IC_EVENT_NEXT_FRAME);
      break;
  }
  return 0;
}

std::uint32_t CImageCaptureTq6::SensorProperty(const Property& p) {
  CImageSensor* sensor = devices_.sensor;
  if (!sensor) return 0;
  switch (p.id) {
    case IC_PROPERTY_HDR_RATIO:
      if (!p.write) return sensor->HdrRatioGet();
      CmdHdrRatioSet(p.value);
      break;
    case IC_PROPERTY_SIFR_SKIP_RATIO:
      if (!p.write) return sensor->SifrSkipRatioGet();
      sensor->SifrSkipRatioSet(p.value);
      break;
    case IC_PROPERTY_SENSOR_SYNC_PARAMETER:
      sensor->SyncParameterSet(p.value);
      break;
    case IC_PROPERTY_SENSOR_SYNC_FLAG:
      sensor->SyncFlagSet(p.value != 0);
      break;
    case IC_PROPERTY_SENSOR_SYNC_MODE:
      if (p.write) sensor->SetSyncMode(eImageSensorMultiSync{p.value});
      break;
    case IC_PROPERTY_SIDEBAND_DISABLE:
      sensor->SidebandDisable(p.value != 0);
      break;
    case IC_PROPERTY_SENSOR_BUS:
      if (p.write) SensorBusSelect(p.value);
      return p.Keep(module_.busSelection);
    case IC_PROPERTY_OIS_FUDGE_FACTOR:
      if (p.write && sensor->OisCalFudgeFactorSet(FixedToFloat<8>(p.value)) == 0) OisCalibrationRenew();
      break;
  }
  return 0;
}

// The channel keeps its controller if the board has none of that number.
void CImageCaptureTq6::SensorBusSelect(std::uint32_t bus) {
  CSystemConfigurator& system = *CSystemConfigurator::instance;
  if (bus == kDummyBus) return devices_.sensor->BusControllerSet(system.DummyInstanceGet());
  devices_.sensor->BusControllerRestore();
  if (CSMBusController* controller = system.SMBInstanceGet(bus)) devices_.bus = controller;
}

void CImageCaptureTq6::OisCalibrationRenew() {
  if (devices_.ois && devices_.lensController) devices_.lensController->OisCalibrationRenew(channel_);
}

std::uint32_t CImageCaptureTq6::LensProperty(const Property& p) {
  switch (p.id) {
    case IC_PROPERTY_OIS_WORD:
      return p.Keep(ois_.hostWord);
    case IC_PROPERTY_OIS_LOOP_RATE:
      return p.Keep(ois_.loopRate);
    case IC_PROPERTY_FOCUS_MULTI_STEP:
      return p.Keep(focus_.multiStepAllowed);
    case IC_PROPERTY_OIS_LOOP_RATE_ADJUST:
      if (p.write) ois_.loopRateAdjustEnabled = p.value != 0;
      break;
    case IC_PROPERTY_NO_GEL_THRESHOLD:
      if (p.write) ois_.noGel.threshold = p.value;
      CLogger::Print("No Gel Detection threshold changed to %d um", ois_.noGel.threshold);
      break;
    case IC_PROPERTY_NO_GEL_FRAMES:
      if (p.write) ois_.noGel.frameLimit = static_cast<std::int32_t>(p.value);
      CLogger::Print("No gel Detection #frame changed to %d ", ois_.noGel.frameLimit);
      break;
    default:
      if (devices_.focus) ActuatorProperty(p, *devices_.focus);
  }
  return 0;
}

void CImageCaptureTq6::ActuatorProperty(const Property& p, CAutoFocusDevice& focus) {
  if (p.id == IC_PROPERTY_FOCUS_ARC) focus.FocusARCControlSet(p.value);
  if (p.id == IC_PROPERTY_FOCUS_DAC_LIMITING) focus.FocusDACLimitingEnable(p.value != 0);
  if (p.id == IC_PROPERTY_FOCUS_ISRC) focus.FocusISRCEnableSet(p.value != 0);
  if (p.id == IC_PROPERTY_FOCUS_ENABLE) focus.FocusEnable((p.value & 0xffff) != 0, p.value >> 16);
  if (p.id == IC_PROPERTY_FOCUS_MACRO_LIMITING) focus.FocusMacroLimitingMode(p.value);
  if (!p.write) return;
  if (p.id == IC_PROPERTY_FOCUS_GAIN_FACTOR) focus.GainFactorSet(p.SignedFixed());
  if (p.id == IC_PROPERTY_FOCUS_VELOCITY_WEIGHT) focus.VelocityWeightSet(p.SignedFixed());
  if (p.id == IC_PROPERTY_FOCUS_Z_OFFSET) focus.ZOffsetCorrectionSet(p.SignedFixed());
  if (p.id == IC_PROPERTY_FOCUS_DAC_CLAMP) focus.DacClampEnableSet(p.value != 0);
}

std::uint32_t CImageCaptureTq6::EmitterProperty(const Property& p) {
  CStrobeDriver* strobe = devices_.strobe;
  if (const std::uint32_t index = p.id - IC_PROPERTY_STROBE_OVERRIDES;
      index < std::size(kStrobeOverrides) && p.write && strobe) {
    kStrobeOverrides[index].apply(*strobe, p.value);
    CLogger::Print(kStrobeOverrides[index].format, p.value);
  }
  switch (p.id) {
    case IC_PROPERTY_FLOOD_LEVEL:
      return p.Keep(projector_.floodLevel);
    case IC_PROPERTY_PROJECTOR_INTERLEAVE:
      return p.Keep(projector_.interleave);
    case IC_PROPERTY_TARVEK_WINDOW:
      if (!p.write) return projector_.tarvekWindow - IcProjectorState::kWindowBiasUs;
      projector_.tarvekWindow = p.value + IcProjectorState::kWindowBiasUs;
      break;
    case IC_PROPERTY_PROJECTOR_PATTERN:
      if (!p.write) return pair_.skipInterval;
      ProjectorPatternSelect(p.value);
      break;
    case IC_PROPERTY_PROJECTOR_CONTROL:
      if (p.write && (p.value & kProjectorDetach) && HasProjector()) {
        strobe->PowerOff();
        if (CPowerSupply::instance) CPowerSupply::instance->RegisterDevice(nullptr, channel_, RAIL_STROBE);
        delete std::exchange(devices_.strobe, nullptr);
      }
      return p.Keep(projector_.controlBits);
    case IC_PROPERTY_PROJECTOR_DEBUG_FLAGS:
      if (!p.write) return projector_.supervision.DebugFlags();
      if (HasProjector() && ((p.value ^ projector_.supervision.DebugFlags()) & IcProjectorState::kHeldOn))
        strobe->LEDTorchControl(p.value & IcProjectorState::kHeldOn ? kTorchHoldOn : kTorchHoldOff);
      projector_.supervision.DebugFlagsSet(HasProjector() ? p.value : p.value & ~IcProjectorState::kHeldOn);
      break;
    case IC_PROPERTY_PROJECTOR_DEBUG:
      if (p.write && HasProjector()) strobe->SpecialFn(1, CStrobeDriver::kDebugGuard, 0, 1000);
      break;
    case IC_PROPERTY_PROJECTOR_SCRIPT_ENABLE:
      if (p.value != 0) ProjectorScriptEnable();
      break;
    case IC_PROPERTY_STROBE_DEBUG_ENTRY:
      if (strobe && !p.write) return strobe->DebugEntryGet();
      if (strobe) strobe->SetDebugEntry(p.value);
      break;
  }
  return 0;
}

// For a projector, the value is the period in frames of its sequence's entries.
void CImageCaptureTq6::ProjectorPatternSelect(std::uint32_t value) {
  if (!HasProjector()) {
    pair_.skipInterval = pair_.configuredSkipInterval = Saturate<std::uint16_t>(value);
    pair_.skipPhase = 0;
  } else if (const std::uint8_t interleave = value - 1;
             value != 0 && std::exchange(projector_.interleave, interleave) != interleave) {
    ProjectorCtrlTblRebuild();
  }
}

std::uint32_t CImageCaptureTq6::TofProperty(const Property& p) {
  CTOFSensor* tof = devices_.tof;
  if (!tof) return 0;
  switch (p.id) {
    case IC_PROPERTY_TOF_CONTROL:
      return p.Keep(tof_.control);
    case IC_PROPERTY_TOF_VBD_SET_POINT:
      if (sTofCalData calibration; p.write) {
        if (p.value == 0) tof->TofCalDataGet(&calibration);
        tof_.channel->loop.SetVSet(p.value ? p.value : calibration.vbdSet);
      }
      break;
    case IC_PROPERTY_TOF_SPAD_VOLTAGE:
      if (!p.write) return Saturate<std::uint32_t>(tof_.channel->loop.VSPAD() * -1e6);
      tof_.channel->loop.SetVSPAD(static_cast<float>(p.value / -1e6));
      tof_.control |= CTofVbdCtrlLoop::kManual;
      break;
    case IC_PROPERTY_TOF_INTERNAL_FSYNC:
      if (!p.write) return tof->SyncModeGet() == SENSOR_SYNC_SOFTWARE;
      TofEnableInternalFSync(p.value != 0);
      break;
    case IC_PROPERTY_TOF_FSYNC_RATE:
      if (!p.write) return TofGetInternalFSyncFPS();
      TofSetInternalFSyncFPS(p.value);
      break;
    case IC_PROPERTY_TOF_LASER_SCALE:
      if (p.write && devices_.strobe) devices_.strobe->TofSetLaserIntensityScale(p.value / 1000.0f);
      break;
    case IC_PROPERTY_TOF_PLL_MULTIPLIER:
      if (p.write && (p.value & 0xffff) != 0) tof->TofPllVtMpySet(p.value, true);
      break;
    case IC_PROPERTY_TOF_SENSOR_DEBUG:
      if (p.write) tof->SpecialFn(4, p.value, 0, 0);
      break;
    case IC_PROPERTY_TOF_FRAME_LASER_INTENSITY:
      if (p.write) TofUseFrameConfigLaserIntensity(p.value != 0);
      break;
  }
  return 0;
}

// The debug entry

// This runs in the debug agent's task.
std::uint64_t CImageCaptureTq6::SpecialFn(std::uint64_t function, std::uint64_t a, std::uint64_t b, std::uint64_t c) {
  switch (function) {
    case kFnStream:
      return StreamDebug(a, b, c);
    case kFnProjector:
      ProjectorDebug(a, b);
      break;
    case kFnSplitPd:
      SplitPdRequest(sideData_.splitPd, a != 0 && sideData_.splitPd != IcSideDataState::kSplitPdOn);
      break;
    case kFnAgileFrequency:
      AgileFrequencyDebug(a, b, c);
      break;
    case kFnFsmLevel:
      CFSM::instance->DebugLevelSet(fsm_.Handle(), static_cast<int>(a));
      break;
  }
  return 0;
}

std::uint64_t CImageCaptureTq6::StreamDebug(std::uint64_t selector, std::uint64_t guard, std::uint64_t microseconds) {
  if (selector == IC_DEBUG_PAUSE_HISTOGRAM)
    return std::uint64_t{pause_.histogram[0]} << 32 | std::uint64_t{pause_.histogram[1]} << 16 | pause_.histogram[2];
  if (selector == IC_DEBUG_RECEIVER_ERROR) {
    frame_.errors |= IcFrameState::kProjectorThrottle;
    KS_signal(Trigger(IC_TRIGGER_MIPI_ERROR));
  }
  if (selector != IC_DEBUG_TARVEK_FIXED_WINDOW && selector != IC_DEBUG_TARVEK_SIGNAL) return 0;

  ProjectorSupervision& supervision = projector_.supervision;
  if (guard != IC_DEBUG_GUARD) {
    supervision.DebugFlagsSet(supervision.DebugFlags() & ~kTarvekChecksOff);
    projector_.tarvekWindow &= ~IcProjectorState::kWindowOff;
    CLogger::Print("%s: enable tarvek window %x %x\n", Name(), supervision.DebugFlags(), projector_.tarvekWindow);
    return 0;
  }
  if (selector == IC_DEBUG_TARVEK_FIXED_WINDOW) {
    supervision.DebugFlagsSet(supervision.DebugFlags() | IcProjectorState::kTimerWindow);
    projector_.computedTarvekWindow = microseconds;
  } else if (microseconds != 0 && CMotionCaptureXWQ::instance) {
    CMotionCaptureXWQ::instance->SendTolvinSignalToTarvek(1, 1, microseconds);
  }
  supervision.DebugFlagsSet(supervision.DebugFlags() | kTarvekChecksOff);
  projector_.tarvekWindow |= IcProjectorState::kWindowOff;
  CLogger::Print("%s: disable tarvek window %x %x\n", Name(), supervision.DebugFlags(), projector_.tarvekWindow);
  return 0;
}

void CImageCaptureTq6::ProjectorDebug(std::uint64_t action, std::uint64_t resume) {
  constexpr std::uint32_t kStreamPause = 0x30000000;
  if (action == 0 && resume <= 1) {
    std::uint32_t words[4] = {kStreamPause | static_cast<std::uint32_t>(resume)};
    DataProcessor(CIC_INPUT_AE, sizeof words, words);
  } else if (action == 1) {
    const IcProjectorPulses& pulses = projector_.pulses;
    const ProjectorSupervision& supervision = projector_.supervision;
    outputter_("pulse index: %d, ls %llu es %llu pw %d rv %llu\n", supervision.NextPulseIndex(), pulses.latchTime,
               supervision.LastPulse().strobeTime, supervision.LastPulse().widthUs, pulses.frameStart);
    ProjectorConfigCheck(eProjectorCheck::Dump);
  } else if (action == 2) {
    ProjectorTarvekDump();
  }
}

// Asks for a list of its own: one value, followed by the same pair four times.
void CImageCaptureTq6::AgileFrequencyDebug(std::uint16_t value, std::uint32_t first, std::uint32_t second) {
  struct {
    sCIspCmdChCameraAgileFreqArraySet request;
    std::uint32_t values[9];
  } record = {{.index = 0xffffffff, .count = 9}, {value, first, second, first, second, first, second, first, second}};
  SensorCurrentAgileFreqArraySet(channel_, &record.request);
}
