// Switches of the sensor's context while it streams. One machine decides which context the sensor should be in. The
// other carries a switch out between two frames, and waits until the controller has reconfigured the pipeline.

#include <algorithm>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/FE/CSensorInterface.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/MIPI/CMipiCsi2.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/IC/CImageCaptureTq6.h"
#include "camfirm/filters/IC/ExposureRecords.h"

namespace {

constexpr char kLogSource[] = "filters/IC/CImageCaptureTq6Context";

constexpr std::uint32_t kNotificationContextSwitch = 1;
constexpr std::uint8_t kNotificationLength = 0xa0;
constexpr std::uint16_t kAllSettings = kAEUpdateRegular | kAEUpdateSensorDigitalGain;

enum eHighFpsFocus : std::uint8_t { kHighFpsOff = 0, kHighFpsSwitched = 1, kHighFpsByAE = 2 };

// Returns the exposure that gives the same brightness at unity gain in another mode, in 1/256 of that mode's ticks.
std::uint64_t LightIn(const sAEMetaData& ae, const sCImageSensorConfig& from, const sCImageSensorConfig& to) {
  const std::uint64_t light =
      (std::uint64_t{ae.analogGain} * ae.exposure * ae.ispGain >> 16) * ae.sensorDigitalGain >> 8;
  const auto ticks = Saturate<std::uint64_t>(Quotient(static_cast<double>(light) * to.pixelClock, from.pixelClock));
  return ticks * Quotient<std::uint32_t>(to.unityGain * 256u, from.unityGain);
}

// A full-resolution frame may be stretched to twice its length, for an exposure of whole flicker periods.
std::uint32_t StillFrameLength(std::uint64_t light, float flicker, const sCImageSensorConfig& mode) {
  auto exposure = static_cast<float>(light >> 8);
  if (flicker > 0) exposure = std::floor((exposure + flicker / 2) / flicker) * flicker;
  const auto lines = QuotientNearest<std::uint64_t>(Saturate<std::uint64_t>(exposure), mode.lineLength);
  return static_cast<std::uint32_t>(Clamp<std::uint64_t>(lines, mode.frameLength, 2ull * mode.frameLength));
}

}  // namespace

constinit const sCFSMElem CImageCaptureTq6::contextsFSMDefinition[] = {
    sCFSMElem::Header("contextsFSMDefinition"),
    sCFSMElem::State(kCtxNormal),
    On(eCtxEvent::Stop, kCtxNormal),
    On(eCtxEvent::LowLight, kCtxLowLight, Action<&CImageCaptureTq6::FSMEventNormal2LowLight>),
    On(eCtxEvent::FullResStill, kCtxFullRes, Action<&CImageCaptureTq6::FSMEventNormal2QudraFullRes>),
    On(eCtxEvent::Back, kCtxNormal),
    On(eCtxEvent::HighFpsWhenDrained, kCtxHighFpsPending),
    On(eCtxEvent::HighFps, kCtxHighFps, Action<&CImageCaptureTq6::FSMEventNormal2HighFPS>),
    sCFSMElem::State(kCtxFullRes),
    On(eCtxEvent::Stop, kCtxNormal),
    On(eCtxEvent::NoSwitchNeeded, kCtxNormal),
    On(eCtxEvent::StillDone, kCtxNormal, Action<&CImageCaptureTq6::FSMEventQudraFullRes2Normal>),
    sCFSMElem::State(kCtxLowLight),
    On(eCtxEvent::Stop, kCtxNormal),
    On(eCtxEvent::Normal, kCtxNormal, Action<&CImageCaptureTq6::FSMEventLowLigth2Normal>),
    On(eCtxEvent::HighFps, kCtxLowLightHighFps, Action<&CImageCaptureTq6::FSMEventLowLigth2HighFPS>),
    sCFSMElem::State(kCtxLowLightHighFps),
    On(eCtxEvent::Stop, kCtxNormal),
    On(eCtxEvent::Normal, kCtxNormal, Action<&CImageCaptureTq6::FSMEventLowLigth2Normal>),
    On(eCtxEvent::NoSwitchNeeded, kCtxLowLight),
    On(eCtxEvent::Back, kCtxLowLight, Action<&CImageCaptureTq6::FSMEventLowLightHighFPS2LowLight>),
    sCFSMElem::State(kCtxHighFpsPending),
    On(eCtxEvent::NoSwitchNeeded, kCtxNormal),
    On(eCtxEvent::Stop, kCtxNormal),
    On(eCtxEvent::Back, kCtxNormal),
    On(eCtxEvent::HighFps, kCtxHighFps, Action<&CImageCaptureTq6::FSMEventNormal2HighFPS>),
    sCFSMElem::State(kCtxHighFps),
    On(eCtxEvent::NoSwitchNeeded, kCtxNormal),
    On(eCtxEvent::AEHighFps, kCtxAEHighFps),
    On(eCtxEvent::Stop, kCtxNormal),
    On(eCtxEvent::LowLight, kCtxLowLight, Action<&CImageCaptureTq6::FSMEventNormal2LowLight>),
    On(eCtxEvent::NormalWhenDrained, kCtxNormalPending),
    On(eCtxEvent::Back, kCtxNormal, Action<&CImageCaptureTq6::FSMEventHighFPS2Normal>),
    sCFSMElem::State(kCtxNormalPending),
    On(eCtxEvent::NoSwitchNeeded, kCtxNormal),
    On(eCtxEvent::Stop, kCtxNormal),
    On(eCtxEvent::Back, kCtxNormal, Action<&CImageCaptureTq6::FSMEventHighFPS2Normal>),
    sCFSMElem::State(kCtxAEHighFps),
    On(eCtxEvent::Stop, kCtxNormal),
    On(eCtxEvent::LowLight, kCtxLowLight, Action<&CImageCaptureTq6::FSMEventNormal2LowLight>),
    On(eCtxEvent::Back, kCtxNormal, Action<&CImageCaptureTq6::FSMEventAEHighFPS2Normal>),
    sCFSMElem::End()};

constinit const sCFSMElem CImageCaptureTq6::contextSwitchFSMDefinition[] = {
    sCFSMElem::Header("contextSwitchFSMDefinition"),
    sCFSMElem::State(kCsIdle),
    On(eCsEvent::FrameEnd, kCsIdle),
    On(eCsEvent::Request, kCsRequested),
    On(eCsEvent::Stop, kCsIdle, Action<&CImageCaptureTq6::FSMEventContextSwitchStop>),
    sCFSMElem::State(kCsRequested),
    On(eCsEvent::FrameEnd, kCsRequested),
    On(eCsEvent::Start, kCsSwitching, Action<&CImageCaptureTq6::FSMContextSwitchInit>),
    On(eCsEvent::Stop, kCsIdle, Action<&CImageCaptureTq6::FSMEventContextSwitchStop>),
    sCFSMElem::State(kCsSwitching),
    On(eCsEvent::FrameEnd, kCsSwitching, Action<&CImageCaptureTq6::FSMEventContextSwitchFsync>),
    On(eCsEvent::IspConfigured, kCsIdle, Action<&CImageCaptureTq6::FSMEventContextSwitchCompleted>),
    On(eCsEvent::CountdownExpired, kCsWaitIsp),
    On(eCsEvent::IspConfiguredWaitFrames, kCsWaitFrames),
    On(eCsEvent::Stop, kCsIdle, Action<&CImageCaptureTq6::FSMEventContextSwitchStop>),
    sCFSMElem::State(kCsWaitFrames),
    On(eCsEvent::FrameEnd, kCsWaitFrames, Action<&CImageCaptureTq6::FSMEventContextSwitchFsync>),
    On(eCsEvent::CountdownExpired, kCsIdle, Action<&CImageCaptureTq6::FSMEventContextSwitchCompleted>),
    On(eCsEvent::Stop, kCsIdle, Action<&CImageCaptureTq6::FSMEventContextSwitchStop>),
    sCFSMElem::State(kCsWaitIsp),
    On(eCsEvent::FrameEnd, kCsWaitIsp, Action<&CImageCaptureTq6::FSMEventExeCmd>),
    On(eCsEvent::IspConfiguredWaitFrames, kCsIdle, Action<&CImageCaptureTq6::FSMEventContextSwitchCompleted>),
    On(eCsEvent::IspConfigured, kCsIdle, Action<&CImageCaptureTq6::FSMEventContextSwitchCompleted>),
    On(eCsEvent::Stop, kCsIdle, Action<&CImageCaptureTq6::FSMEventContextSwitchStop>),
    sCFSMElem::End()};

// Choosing the context

bool CImageCaptureTq6::ContextRequest(eContextSwitchConfiguration from, eContextSwitchConfiguration to) {
  if (!devices_.sensor || !record_) return false;
  const std::uint32_t config = devices_.sensor->IsContextSwitchRequired(from, to, &to);
  if (config == CImageSensor::kNoConfig) {
    record_->ae.csTransition = to;
    return false;
  }
  context_.source = from;
  context_.target = to;
  if (from != CONTEXT_FULL_RES) ContextFrameRateTake(config);
  contextSwitchFsm_.Post(eCsEvent::Request);
  return true;
}

void CImageCaptureTq6::ContextFrameRateTake(std::uint32_t config) {
  const sCImageSensorConfig& mode = *devices_.sensor->ConfigGet(config);
  stream_.frameRate = ic::FrameRate(mode.pixelClock, mode.frameLength, mode.lineLength);
}

void CImageCaptureTq6::FSMEventNormal2LowLight() { ContextRequest(CONTEXT_NORMAL, CONTEXT_LOW_LIGHT); }
void CImageCaptureTq6::FSMEventLowLightHighFPS2LowLight() { ContextRequest(CONTEXT_HIGH_FPS, CONTEXT_LOW_LIGHT); }
void CImageCaptureTq6::FSMEventHighFPS2Normal() { ContextRequest(CONTEXT_HIGH_FPS, CONTEXT_NORMAL); }
void CImageCaptureTq6::FSMEventAEHighFPS2Normal() { FrameRecord().ae.csTransition = CONTEXT_NORMAL; }

void CImageCaptureTq6::FSMEventLowLigth2Normal() {
  if (!ContextRequest(CONTEXT_LOW_LIGHT, CONTEXT_NORMAL) && flash_.mainFlashWait)
    flashFsm_.Post(eFlashEvent::MainAEDone);
}

void CImageCaptureTq6::FSMEventNormal2QudraFullRes() {
  if (ContextRequest(CONTEXT_NORMAL, CONTEXT_FULL_RES)) {
    if (!HasStillContext() || flashFsm_.IsActive()) return;
    context_.captureRestore = false;
    SaveEitParams(exposure_.restore, record_->ae, record_->af.targetPosition, 0, 0);
    return;
  }
  if (devices_.sensor && record_) AEUpdateSplitAndEnque(&context_.saved, false, nullptr, nullptr, nullptr);
  if (flash_.mainFlashWait) flashFsm_.Post(eFlashEvent::MainAEDone);
  contextsFsm_.Post(eCtxEvent::NoSwitchNeeded);
}

void CImageCaptureTq6::FSMEventQudraFullRes2Normal() {
  if (!ContextRequest(CONTEXT_FULL_RES, CONTEXT_NORMAL)) contextsFsm_.Post(eCtxEvent::NoSwitchNeeded);
}

void CImageCaptureTq6::FSMEventLowLigth2HighFPS() {
  if (!ContextRequest(CONTEXT_LOW_LIGHT, CONTEXT_HIGH_FPS)) return;
  frame_.newFrameCount = 0;
  context_.highFpsFocus = kHighFpsByAE;
}

// If auto-exposure has stretched the frame, it is enough to shorten it again.
void CImageCaptureTq6::FSMEventNormal2HighFPS() {
  context_.highFpsFocus = kHighFpsOff;
  if (!devices_.sensor || !record_) return;
  if (record_->ae.vFrameSize == SensorMode().frameLength) {
    if (!ContextRequest(CONTEXT_NORMAL, CONTEXT_HIGH_FPS)) return;
    frame_.newFrameCount = 0;
    context_.highFpsFocus = kHighFpsSwitched;
    return;
  }

  eContextSwitchConfiguration used = CONTEXT_NONE;
  const std::uint32_t config = devices_.sensor->IsContextSwitchRequired(CONTEXT_NORMAL, CONTEXT_AE_HIGH_FPS, &used);
  if (used == CONTEXT_NONE) {
    contextsFsm_.Post(eCtxEvent::NoSwitchNeeded);
    return;
  }
  record_->ae.csTransition = CONTEXT_AE_HIGH_FPS;
  context_.highFpsFocus = kHighFpsByAE;
  ContextFrameRateTake(config == CImageSensor::kNoConfig ? stream_.config : config);
  contextsFsm_.Post(eCtxEvent::AEHighFps);
}

// Carrying a switch out

void CImageCaptureTq6::ContextSwitchInit() {
  SensorInterfaceUnArm();
  devices_.sensorInterface->Enable(false, CSensorInterface::kSingleBank);
  context_.countdown = 1;
  SensorConfigurationSwitch();
  CapturePrepareAcknowledge();  // The controller can't configure the ISP while it waits for this flash.
  // The controller reads the new configuration back, so it is told when that is in place.
  const std::uint32_t words[] = {kNotificationContextSwitch, context_.source, context_.target};
  DataPost(CIC_OUTPUT_NOTIFICATION, words, sizeof words, kNotificationLength);
}

void CImageCaptureTq6::SensorConfigurationSwitch() {
  CImageSensor& sensor = *devices_.sensor;
  const std::uint32_t oldConfig = stream_.config;
  const std::uint32_t newConfig = sensor.ContextSwitchConfigGet(oldConfig);
  if (newConfig != CImageSensor::kNoConfig) stream_.config = newConfig;
  const sCImageSensorConfig& mode = SensorMode();

  sensor.ContextSwitchStreamingSuspend();
  if (UsesMipi()) {
    devices_.mipi->InterruptDisable(CSI2_INT_ALL);
    devices_.mipi->OnOff(false);
  }
  stream_.sensorSize = {mode.outputWidth, mode.outputHeight};
  SetOutputSize(&mode, mode.outputWidth, mode.outputHeight);
  CaptureDataConfig();
  if (UsesMipi()) ReceiverPrepare(mode);
  sensor.ContextSwitch(oldConfig);
  sensor.OutputSizeSet(mode.outputWidth, mode.outputHeight);

  // The sensor is suspended, so its registers may be written at any time.
  if (devices_.bus) devices_.bus->RegisterVBlankMargin(nullptr, nullptr);
  ContextSwitchAEUpdate(sensor.ConfigGet(oldConfig), &mode);
  record_->slinEnable = sensor.IsHDRConfiguration(stream_.config);
  VBlankMarginRegister();

  if (UsesMipi()) MipiLinkStart(mode, stream_.startLinkOffset);
  sensor.ContextSwitchStreamingResume();
}

// Spends `light` on as long an exposure as the frame allows, in whole flicker periods, and the rest on gain.
void CImageCaptureTq6::ContextExposureFit(sAEMetaData& ae, std::uint64_t light, const sCImageSensorConfig& mode) {
  constexpr float kPeriodTolerance = 0.01f;
  const float flicker = ic::FlickerPeriod(mode.pixelClock, ae.flickerFreq);
  std::uint64_t exposure = std::min(std::uint64_t{mode.lineLength} * ae.vFrameSize, light >> 8);
  if (const auto ticks = static_cast<float>(exposure); flicker > 0 && ticks >= flicker)
    exposure = Saturate<std::uint64_t>(flicker * std::floor(ticks / flicker + kPeriodTolerance));
  const std::uint64_t gain = Quotient(light & ~std::uint64_t{0xff}, exposure);

  ae.exposure = ExposureRealise(Saturate<std::uint32_t>(exposure));
  ae.exposureTime = Saturate<std::uint32_t>(Quotient<std::uint64_t>(exposure * 1'000'000, mode.pixelClock));
  ae.analogGain = Saturate<std::uint16_t>(Quotient<std::uint64_t>(exposure * gain, ae.exposure));
  ae.ispGain = ae.sensorDigitalGain = kUnityGain;
  AdjustAEGains(&ae);
}

void CImageCaptureTq6::ContextSwitchAEUpdate(const sCImageSensorConfig* oldConfig,
                                             const sCImageSensorConfig* newConfig) {
  sAEMetaData& next = context_.saved;
  sAEMetaData& frame = record_->ae;
  sAEMetaDataExt& capture = context_.capture;
  const bool toStill = context_.target == CONTEXT_FULL_RES;
  AEUpdatesFlush(false);

  if (std::exchange(context_.captureRestore, false)) {
    next = exposure_.restore;
    if (capture.bktCount) next.sequenceNumber += std::exchange(capture.bktCount, 0) + 1;
  } else {
    if (next.preflashDone != kAEMainFlashFollows) next = frame;
    const std::uint64_t light = LightIn(next, *oldConfig, *newConfig);
    next.vFrameSize = newConfig->frameLength;
    if (context_.source == CONTEXT_FULL_RES && context_.target == CONTEXT_NORMAL) {
      next.vFrameSize = context_.previewFrameLength;
    } else if (toStill) {
      next.vFrameSize = StillFrameLength(light, ic::FlickerPeriod(newConfig->pixelClock, next.flickerFreq), *newConfig);
      context_.previewFrameLength = frame.vFrameSize;
    }
    ContextExposureFit(next, light, *newConfig);
  }
  frame.updateFlags = next.updateFlags = kAllSettings | kAEUpdateForceGains;

  if (context_.highFpsRestoresAE && context_.target == CONTEXT_NORMAL) {
    if (context_.source == CONTEXT_HIGH_FPS && context_.beforeHighFps.exposure) context_.beforeHighFps.CopyTo(next);
    context_.highFpsRestoresAE = false;
  } else if (context_.highFpsRestoresAE && context_.target == CONTEXT_HIGH_FPS) {
    context_.beforeHighFps = IcContextState::Exposure::Of(frame);
  }

  // The trigger writes only what differs from the frame's record.
  next.hdrExposureRatio = devices_.sensor->HdrRatioGet();
  frame.vFrameSize = next.vFrameSize - 1;
  frame.sensorDigitalGain = next.sensorDigitalGain - 1;
  if (!toStill || capture.bktCount == 0 || context_.fullResCapture) {
    AEUpdateSplitAndEnque(&next, true, nullptr, nullptr, nullptr);
    AEUpdatesDrain();
  }
  if (toStill) context_.captureRestore = capture.bktCount != 0 || HasStillContext();
  ContextCaptureEnque(*oldConfig, *newConfig);
}

// An entry can stay in the queue, after a failed write for one, so the rounds are counted.
void CImageCaptureTq6::AEUpdatesDrain() {
  for (std::uint32_t rounds = AEUpdatesPending(false); rounds > 0 && AEUpdatesPending(false); --rounds) {
    const std::uint32_t before = AEUpdatesPending(false);
    AEUpdateTrigger(false);
    if (AEUpdatesPending(false) == before) AEUpdateTrigger(true);
  }
  if (const std::uint32_t left = AEUpdatesPending(false); left && LogsErrors())
    FFW_ERROR("%s: %u exposure updates lost in the context switch\n", Name(), left);
  AEUpdatesFlush(false);
}

// Queues the bracket sequence that has waited for the new mode.
void CImageCaptureTq6::ContextCaptureEnque(const sCImageSensorConfig& from, const sCImageSensorConfig& to) {
  sAEMetaDataExt& capture = context_.capture;
  const std::uint16_t firstNumber = capture.sequenceNumber;
  const EITUpdateParams* brackets = ic::BracketsOf(capture, channel_);
  for (std::uint32_t k = 0; brackets && k < std::min<std::uint32_t>(capture.bktCount, kAEBracketsMax); ++k) {
    GetEitParams(brackets[k], capture, record_->af.targetPosition, nullptr, nullptr);
    capture.vFrameSize = to.frameLength;
    ContextExposureFit(capture, LightIn(capture, from, to), to);
    capture.updateFlags = kAllSettings;
    capture.sequenceNumber = firstNumber + k;
    AEUpdateSplitAndEnque(&capture, true, nullptr, nullptr, nullptr);
  }
}

void CImageCaptureTq6::FSMEventContextSwitchFsync() {
  if (context_.countdown > 0) --context_.countdown;
  UpdateAFDelayedList();
  if (context_.countdown == 0) contextSwitchFsm_.Post(eCsEvent::CountdownExpired);
}

void CImageCaptureTq6::FSMEventContextSwitchCompleted() {
  sAEMetaData& frame = FrameRecord().ae;
  frame.updateFlags = exposure_.lastUpdateMask;
  frame.sequenceNumber = exposure_.lastUpdateCounter;
  frame.status &= ~exposure_.lastUpdateMask;
  if (!devices_.thumbnailDma) devices_.thumbnailDma = devices_.sensorInterface->ThumbOutputDMAGet();
  devices_.sensorInterface->Enable(true, CSensorInterface::kSingleBank);
  frame.csTransition = context_.target;
  flashFsm_.Post(eFlashEvent::MainAEDone);
  fsm_.Post(IC_EVENT_CONTEXT_SWITCH_DONE);
}
