// The properties of a channel. The controller acts on a few itself, and passes the rest to their owners, whose answers
// it does not report. An owner that does not exist is skipped.

#include "camfirm/bases/CICBase.h"
#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/bases/FrameWait.h"
#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/common/controller/target/PropertyRoutes.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/TunableManager.h"
#include "camfirm/common/util/EventLogger.h"
#include "camfirm/drivers/Algorithm/3A/LTMProperties.h"
#include "camfirm/drivers/Algorithm/3A/ToneCurveProperties.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CMMU.h"
#include "camfirm/ffw64_rtxc/ffw/CMMULogger.h"
#include "camfirm/filters/AlgoControl/AlgoControlProperties.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/Algorithm/3A/CAEVorte.h"
#include "camfirm/filters/Algorithm/3A/CAFVorte.h"
#include "camfirm/filters/Algorithm/3A/CAWBVorte.h"
#include "camfirm/filters/Algorithm/3A/CLSC.h"
#include "camfirm/filters/Algorithm/3A/CLTM.h"
#include "camfirm/filters/Algorithm/3A/CToneCurve.h"
#include "camfirm/filters/Algorithm/3A/Focus/AFProperties.h"
#include "camfirm/filters/Flow/CFlowBase.h"
#include "camfirm/filters/IC/IcProperties.h"
#include "camfirm/filters/LensController/CLensController.h"
#include "camfirm/filters/MotionCapture/CMotionCaptureBase.h"
#include "camfirm/filters/PDAF/CPDAF.h"
#include "camfirm/filters/Quorlith/CQuorlith.h"
#include "camfirm/service/PowerControlService/CPowerControlService.h"

namespace {

constexpr char kLogSource[] = "common/controller/target/CDSControllerBaseChannelCmd";

enum eProperty : std::uint32_t {
  kFlowType = 0x1,
  kPerformanceBlock = 0x2,
  kTunablesCheck = 0x3,
  kStatDecimation = 0x4,
  kDrawFocusWindows = 0x8,
  kSynchronisedFocus = 0x9,
  kStrobeHighPeriod = 0xc,
  kDefaultClock = 0xd,
  kStatsMaster = 0xe,
  kIrRgbMode = 0xf,
  kFrequencyDither = 0x10,
  kLoggerList = 0x20,
  kLoggerInfo = 0x21,
  kLoggerStart = 0x22,
  kLoggerStop = 0x23,
  kLoggerResume = 0x24,
  kLoggerPause = 0x25,
  kLoggerReport = 0x26,
  kBusClock = 0x505,
  kSnapShot = 0x506,
  kBusDump = 0x598,
  kHighFrameRateFocus = 0x700,
  kDirectFocus = 0x710,
  kMonitorStart = 0xf00,
  kMonitorAbort = 0xf01,
  kMonitorDma = 0xf02,
  kDmaDump = 0xfff,
  kSideBySide = 0x1100,
  kRawCompressed = 0x1101,
  kMultiBandEnable = 0x1411,
  kMultiBandConfig = 0x1412,
  kPyramidToggle = 0x1421,
  kTileGDC = 0x1422,
  kYUVReplay = 0x1424,
  kPowerService = 0x5000,
  kMmuLog = 0x6000,
  kMmuLogAll = 0x6001,
  kWaitSensorReady = 0x6080,
  kOdometrySuspend = 0x6090,
};

constexpr std::uint32_t kMinDitherMegahertz = 301, kMaxDitherMegahertz = 532;
constexpr std::uint16_t kToneEVMinusMin = 10000, kToneEVMinusMax = 20000;
constexpr std::uint8_t kMultiBandWithBuffers = 1;

// Each of the following returns whether it knows the property.

bool BoardPropertyWrite(CSystemConfigurator& board, std::uint32_t id, std::uint32_t value) {
  switch (id) {
    case kPerformanceBlock:
      board.SysConfigGet()->useCase = PropertyField(value, 0, 4);
      board.SysConfigGet()->keepsClock = PropertyField(value, 16, 4) != 0;
      return true;
    case kTunablesCheck:
      board.StaticTunablesCheck();
      return true;
    case kStrobeHighPeriod:
      CStrobeDriver::strobe_hi_period_frames = value;
      return true;
    case kDefaultClock:
      board.DefaultISPClkControlSet(PropertyField(value, 0, 8), value >> 8);
      return true;
    case kStatsMaster:
      board.StatsMasterSet(value);
      return true;
    case kIrRgbMode:
      board.IrRgbStereoDepthSet(value);
      return true;
    case kFrequencyDither: {
      const std::uint32_t megahertz = board.DefaultISPClkInMHzGet();
      if (megahertz < kMinDitherMegahertz || megahertz > kMaxDitherMegahertz || board.FreqDitherModeGet() == value)
        return true;
      board.FreqDitherModeSet(static_cast<std::uint16_t>(value));
      board.DefaultISPClkControlSet(board.DefaultISPClkControlGet(), megahertz);
      return true;
    }
  }
  return false;
}

bool DiagnosticPropertyWrite(std::uint32_t channel, std::uint32_t id, std::uint32_t value) {
  const bool isLogger =
      EventLogger::mEventLoggerList && value < static_cast<std::uint32_t>(EventLogger::mEventLoggerCnt);
  EventLogger* logger = isLogger ? EventLogger::mEventLoggerList[value] : nullptr;
  TunableManager* tunables = TunableManager::GetInstance();
  switch (id) {
    case kLoggerList:
      EventLogger::ShowEventLoggerList();
      return true;
    case kLoggerInfo:
      EventLogger::ShowEventLoggerInfo(value);
      return true;
    case kLoggerStart:
      if (logger) logger->Start();
      return true;
    case kLoggerStop:
      if (logger) logger->Stop();
      return true;
    case kLoggerResume:
      if (logger) logger->ResumeByHost();
      return true;
    case kLoggerPause:
      if (logger) logger->PauseByHost();
      return true;
    case kPowerService:
      if (CPowerControlService::instance)
        CPowerControlService::instance->PowerServiceEnable(PropertyField(value, 0, 8));
      [[fallthrough]];
    case kLoggerReport:
      EventLogger::ReportAll();
      return true;
    case kMonitorStart:
      if (tunables) tunables->Spawn(channel | value << 16);
      return true;
    case kMonitorAbort:
      if (tunables) tunables->Abort();
      return true;
    case kMonitorDma:
      if (tunables) tunables->SelectDma(value);
      return true;
    case kDmaDump:
      if (tunables) tunables->DumpDmaInfo(value != 0);
      return true;
  }
  return false;
}

}  // namespace

int CDSControllerBase::PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value) {
  if (id == kBusClock || id == kBusDump) return BusPropertyWrite(channel, id, value);
  sDSCChannelInfo& info = Channel(channel);
  CSystemConfigurator* board = CSystemConfigurator::instance;
  if (board && BoardPropertyWrite(*board, id, value)) return 0;
  if (DiagnosticPropertyWrite(static_cast<std::uint32_t>(channel), id, value)) return 0;
  if (PropertyGroup(id) == kPropertyGroupAlgoControl && BackEndPropertyWrite(info, id, value)) return 0;

  switch (id) {
    case kFlowType:
      info.overrides.flowType = static_cast<std::int32_t>(value);
      return 0;
    case kStatDecimation:
      info.overrides.statDecimation = static_cast<std::int32_t>(value);
      return 0;
    case kDrawFocusWindows:
      switches_.drawFocusWindows = value != 0;
      return 0;
    case kSynchronisedFocus:
      switches_.multiBit = value != 0;
      return 0;
    case kDirectFocus:
      switches_.directFocus = value != 0;
      return 0;
    case kSideBySide:
      info.overrides.sideBySide = static_cast<std::uint8_t>(value);
      return 0;
    case kRawCompressed:
      info.overrides.rawCompressed = static_cast<std::uint8_t>(value);
      return 0;
    case LTM_PROPERTY_RGB_TONE_CURVE:
      if (info.ltm && algoControl_) LTMRGBToneCurveEnable(channel, value != 0);
      info.tone.rgbCurve = value != 0;
      return 0;
    case kSnapShot: {
      const sQuorlithSnapShot one = {.numOfReqFrames = 1, .captureTag = ~0u};
      return frameHistory_ ? frameHistory_->SnapShot(channel, &one) : 0;
    }
    case kHighFrameRateFocus:
      info.focus.highFrameRateRequested = value != 0;
      return info.capture ? info.capture->HighFPSAFConfig(channel, value != 0 && info.focus.highFrameRate) : 0;
    case kWaitSensorReady:
      if (info.capture) info.capture->WaitDeviceReady(channel, CIC_DEVICE_SENSOR);
      return 0;
    case kOdometrySuspend:
      value == 0 ? flow_->BindVFlowOutputVio(channel) : flow_->UnbindVFlowOutputVio(channel);
      Print("[%s] CH = 0x%zx PropertyWrite VIO set suspend: %d\n", Name(), channel, value);
      return 0;

    // These go on to their owner.
    case AF_PROPERTY_PAIR_TRIGGER:
      switches_.masterSlaveContrastFocus = value != 0;
      break;
    case IC_PROPERTY_PROJECTOR_DEBUG:  // exposure knows it as AE_PROPERTY_PATTERN_FOUR_OFF
      if (info.capture) info.capture->PropertyWrite(channel, id, value);
      break;
    case PAIR_PROPERTY_SENSOR_INTERFACE:
      CSystemConfigurator::SifInterfaceUpdate(channel, static_cast<std::int32_t>(value));
      break;
  }
  OwnerPropertyWrite(info, id, value);
  if (id == TONE_CURVE_PROPERTY_SEARCH_MODE && info.ae)
    info.ae->EVMinusMinMaxSet(channel, kToneEVMinusMin, kToneEVMinusMax, kApplyNow);
  return 0;
}

int CDSControllerBase::BusPropertyWrite(std::uint64_t bus, std::uint32_t id, std::uint32_t value) {
  if (bus >= CSystemConfigurator::kSMBuses) {
    if (LogsErrors()) FFW_ERROR("invalid I2C: [0, %d]", CSystemConfigurator::kSMBuses - 1);
    return kFailed;
  }
  CSMBusController* controller = CSystemConfigurator::instance->SMBInstanceGet(bus);
  if (controller && id == kBusClock) controller->SetOutputClockFrequency(value);
  if (controller && id == kBusDump) controller->SpecialFn(0, value, 0, CSMBusController::kVerboseKey);
  return 0;
}

bool CDSControllerBase::BackEndPropertyWrite(sDSCChannelInfo& info, std::uint32_t id, std::uint32_t value) {
  if (!algoControl_) return true;
  const std::uint64_t channel = info.channel;
  const auto field = [=](std::uint32_t first, std::uint32_t count) { return PropertyField(value, first, count); };
  sDSCPyramid& pyramid = info.pyramid;
  switch (id) {
    case algoctl::kPropertyDepth:
      if (value != 0) flow_->AllocatePDEBuffers();
      return false;
    case kMultiBandEnable:
      if (field(0, 4) == kMultiBandWithBuffers &&
          flow_->RequestMBNRBuffers(channel, info.fes.width, info.fes.height) != 0)
        return true;
      algoControl_->MBNREnable(channel, static_cast<eCIspMBNRMode>(field(0, 4)), field(4, 1),
                               static_cast<eCIspNoiseReductionUseCase>(field(8, 4)));
      return true;
    case kMultiBandConfig:
      algoControl_->MBNRConfig(channel, field(0, 8), field(8, 8), field(16, 4),
                               static_cast<eCIspNoiseReductionUseCase>(field(20, 4)));
      return true;
    case kPropertyPyramid:
    case kPyramidToggle:
      if (value == 0 || (id == kPyramidToggle && pyramid.enable)) {
        pyramid.enable = pyramid.option = pyramid.level = 0;
      } else {
        pyramid.enable = true;
        // Switching the pyramid off cleared its levels, and one without levels delivers nothing.
        if (id == kPropertyPyramid || pyramid.level == 0) {
          pyramid.option = sDSCPyramid{}.option;
          pyramid.level = sDSCPyramid{}.level;
        }
      }
      algoControl_->AuxSclPyrConfig(channel, pyramid.enable, pyramid.option, pyramid.level);
      return true;
    case kTileGDC:
      DistortionEnable(info, field(0, 4) != 0, field(0, 1), field(1, 1), value > 0xF, value > 0xFF);
      return true;
    case kYUVReplay:
      algoControl_->YUVReplayEnable(channel, value != 0);
      return true;
  }
  return false;
}

void CDSControllerBase::OwnerPropertyWrite(const sDSCChannelInfo& info, std::uint32_t id, std::uint32_t value) {
  const auto to = [&](auto* owner) {
    if (owner) owner->PropertyWrite(info.channel, id, value);
  };
  const auto toLoop = [&](auto* owner) {
    if (owner) owner->PropertyWrite(info.channel, id, value, kForEver);
  };
  const auto toFilter = [&](CAFilterBase* owner) {
    if (!owner) return;
    if (id == LTM_PROPERTY_SETTLE && info.flow.inStandby)  // It is answered with a frame, and none comes in a pause.
      CFilterCmd::Send(*owner, AlgorithmCmd::PropertyWrite{id, value}, kApplyAtTrigger);
    else
      owner->PropertyWrite(id, value, kFrameWaitTicks);
  };
  const auto toShared = [&](auto* owner) {
    if (owner) owner->PropertyWrite(id, value);
  };
  switch (PropertyWriteOwner(id)) {
    using enum ePropertyOwner;
    case Unknown:
      return PropertyUnsupported(info.channel, id);
    case Nobody:
      return;
    case Exposure:
      return toLoop(info.ae);
    case Focus:
      return toLoop(info.af);
    case WhiteBalance:
      return toLoop(info.awb);
    case PhaseDetection:
      return toLoop(pdaf_);
    case ToneMapping:
      return toFilter(info.ltm);
    case LensShading:
      return toFilter(info.lsc);
    case ToneCurve:
      return toFilter(info.toneCurve);
    case Capture:
      return to(info.capture);
    case CaptureAndLens:
      to(info.capture);
      [[fallthrough]];
    case Lens:
      return to(lensController_);
    case LensDriver:
      if (lensController_) lensController_->DriverPropertyAccess(info.channel, id, value, true);
      return;
    case Motion:
      return toShared(motionCapture_);
    case SensorTuning:
      return toShared(&Tuning(info));
    case FrameHistory:
      return to(frameHistory_);
    case AlgoControl:
      return to(algoControl_);
    case VideoFlow:
      return to(static_cast<CFlowBase*>(flows_[0]));
    case StillFlow:
      return to(static_cast<CFlowBase*>(flows_[1]));
  }
}

int CDSControllerBase::PropertyRead(std::uint64_t channel, std::uint32_t id, std::uint32_t* value) {
  const sDSCChannelInfo& info = Channel(channel);
  switch (id) {
    case kFlowType:
      *value = info.flow.type;
      break;
    case kStatDecimation:
      *value = (info.statistics.decimation[0] != 0) | (info.statistics.decimation[1] != 0) << 1;
      break;
    case AF_PROPERTY_PAIR_TRIGGER:
      *value = switches_.masterSlaveContrastFocus;
      break;
    case kDrawFocusWindows:
      *value = switches_.drawFocusWindows;
      break;
    case kSynchronisedFocus:
      *value = switches_.multiBit;
      break;
    case kStrobeHighPeriod:
      *value = CStrobeDriver::strobe_hi_period_frames;
      break;
    case kHighFrameRateFocus:
      *value = info.focus.highFrameRateRequested;
      break;
    case kDirectFocus:
      *value = switches_.directFocus;
      break;
    case kMmuLog:
    case kMmuLogAll:
      if (const CMMULogger* logger = CMMU::instance ? CMMU::instance->GetLoggerInstance() : nullptr)
        logger->MmuLog(id == kMmuLogAll, CLogger::Print);
      break;
    default:
      OwnerPropertyRead(info, id, value);
  }
  return 0;
}

void CDSControllerBase::OwnerPropertyRead(const sDSCChannelInfo& info, std::uint32_t id, std::uint32_t* value) {
  const auto from = [&](auto* owner) {
    if (owner) owner->PropertyRead(info.channel, id, value);
  };
  const auto fromFilter = [&](auto* owner) {
    if (owner) owner->PropertyRead(id, value);
  };
  switch (PropertyReadOwner(id)) {
    using enum ePropertyOwner;
    case Nobody:
      return;
    case Exposure:
      return from(info.ae);
    case Focus:
      return from(info.af);
    case WhiteBalance:
      return from(info.awb);
    case PhaseDetection:
      return from(pdaf_);
    case ToneMapping:
      return fromFilter(info.ltm);
    case LensShading:
      return fromFilter(info.lsc);
    case ToneCurve:
      return fromFilter(info.toneCurve);
    case Capture:
      return from(info.capture);
    case CaptureAndLens:
      from(info.capture);
      [[fallthrough]];
    case Lens:
      return from(lensController_);
    case LensDriver:
      if (lensController_) *value = lensController_->DriverPropertyAccess(info.channel, id, 0, false);
      return;
    case Motion:
      return fromFilter(motionCapture_);
    case SensorTuning:
      return fromFilter(&Tuning(info));
    case FrameHistory:
      return from(frameHistory_);
    default:
      return PropertyUnsupported(info.channel, id);
  }
}

void CDSControllerBase::PropertyUnsupported(std::uint64_t channel, std::uint32_t id) const {
  Print("[%s] CH = 0x%x Unsupported property [0x%x]\n", Name(), static_cast<unsigned>(channel), id);
}
