// The flash sequence. One or two pre-flashes light the scene while exposure, white balance and perhaps focus measure
// it. After a pause the main flash is armed from exposure's result and fired by the sensor's flash output, and then the
// LEDs cool down. The status block of the frame record tells the algorithms which step each frame belongs to.

#include <algorithm>
#include <utility>

#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/POWER/CPowerSupply.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "camfirm/filters/IC/CImageCaptureTq6.h"
#include "camfirm/filters/IC/ExposureRecords.h"

namespace {

constexpr char kLogSource[] = "filters/IC/CImageCaptureTq6Flash";

constexpr std::uint16_t kUnity = 0x100;
constexpr std::uint16_t kCurrentFromExposure = 0xFFFF;
constexpr std::uint64_t kFlashSupplyDevice = 0;  // whichever camera fires
constexpr std::uint32_t kSlowestFrameRate = 15;
constexpr eFlashLEDType kPreflashTypesWithReportedCct[] = {LED_TYPE_GPIO, eFlashLEDType{9}, LED_TYPE_DISPLAY};

constexpr std::uint32_t kOisModesForFlash[] = {1, 8};
constexpr std::uint32_t kOisModeAfterFlash = 4;
constexpr std::uint32_t kOisSettlingMs = 50;

constexpr std::uint32_t kMeasurementFrames = 90;
constexpr std::uint32_t kFocusFrames = 200;   // Both cameras of a pair may search, one after the other.
constexpr std::uint16_t kTorchFramesMin = 4;  // until exposure has seen a frame without the torch
constexpr std::uint32_t kMinHighPeriodFrames = 2;
constexpr std::uint32_t kUntimedHighPeriodFrames = 4;  // The flash output is then a level, not a pulse.
constexpr float kPulseLeadUs = 1800;
constexpr std::uint32_t kPulseExtraUs = 2400;

constexpr std::uint32_t kNoDurationLimit = 0xFFFF'FFFF;
constexpr std::uint32_t kUnlimitedCoolDownMs = 200;
constexpr std::uint64_t kCoolDownScale = 1000 * 100 * 256;  // ms in a second, per cent, and the rate's 8.8

void WhitePointRecord(const CStrobeDriver& strobe, std::uint32_t codePair, sFlashMetaData& status) {
  eFlashLEDType type;
  strobe.GetWhitePointProjector(codePair, &status.intensity, &status.warmShare, &type, &status.ledCalibration);
  status.ledType = type;
}

}  // namespace

// What ends each state. A cancel ends any of them but the LEDs' rest: the host has stopped the camera, paused it, or
// stopped what measures the flash, or no frames come. It switches the LEDs off.
//
//   state               waits for                               and without it
//   Off                 the host's request
//   Requested           the end of the frame; the LEDs' rest    a cancel, when the frames' time-out expires
//                       after the other camera's flash; after a
//                       torch, exposure's settling or
//                       kTorchFramesMax
//   Preflash1           exposure, then white balance            a cancel after kMeasurementFrames
//   Preflash2           focus, exposure, then white balance     a cancel after kFocusFrames
//   PreflashDone        the timer
//   MainDelayDone       exposure of the main flash              a cancel after kMeasurementFrames
//   MainAE...MainSet    the sensor's settings and context       the same
//   Main1, 2            the ends of the lit frames              a cancel, when the frames' time-out expires
//   CoolDown...         the timer; a cancel only ends a request
constinit const sCFSMElem CImageCaptureTq6::flashFSMDefinition[] = {
    sCFSMElem::Header("flashFSMDefinition"),

    sCFSMElem::State(kFlashOff),
    On(eFlashEvent::FrameEnd, kFlashOff, Action<&CImageCaptureTq6::FSMFlashOffFrameDone>),
    On(eFlashEvent::Request, kFlashRequested),

    sCFSMElem::State(kFlashRequested),
    On(eFlashEvent::Cancel, kFlashOff, Action<&CImageCaptureTq6::FSMFlashCancel>),
    On(eFlashEvent::FrameEnd, kFlashRequested, Action<&CImageCaptureTq6::FSMFlashRequestedFrameDone>),
    On(eFlashEvent::SceneMeasured, kFlashPreflash1, Action<&CImageCaptureTq6::FSMFlashPreflash1Start>),

    sCFSMElem::State(kFlashPreflash1),
    On(eFlashEvent::Cancel, kFlashOff, Action<&CImageCaptureTq6::FSMFlashCancel>),
    On(eFlashEvent::Timer, kFlashOff, Action<&CImageCaptureTq6::FSMFlashCancel>),
    On(eFlashEvent::AEResult, kFlashPreflash1, Action<&CImageCaptureTq6::FSMFlashPreflash1AEUpdate>),
    On(eFlashEvent::AWBResult, kFlashPreflash1, Action<&CImageCaptureTq6::FSMFlashPreflash1AWBUpdate>),
    On(eFlashEvent::StartPreflash2, kFlashPreflash2, Action<&CImageCaptureTq6::FSMFlashPreflash2Start>),
    On(eFlashEvent::PreflashDone, kFlashPreflashDone, Action<&CImageCaptureTq6::FSMPreflashDone>),

    sCFSMElem::State(kFlashPreflash2),
    On(eFlashEvent::Cancel, kFlashOff, Action<&CImageCaptureTq6::FSMFlashCancel>),
    On(eFlashEvent::Timer, kFlashOff, Action<&CImageCaptureTq6::FSMFlashCancel>),
    On(eFlashEvent::AEResult, kFlashPreflash2, Action<&CImageCaptureTq6::FSMFlashPreflash2AEUpdate>),
    On(eFlashEvent::AFResult, kFlashPreflash2, Action<&CImageCaptureTq6::FSMFlashPreflashAFUpdate>),
    On(eFlashEvent::AWBResult, kFlashPreflash2, Action<&CImageCaptureTq6::FSMFlashPreflash2AWBUpdate>),
    On(eFlashEvent::PreflashDone, kFlashPreflashDone, Action<&CImageCaptureTq6::FSMPreflashDone>),

    sCFSMElem::State(kFlashPreflashDone),
    On(eFlashEvent::Cancel, kFlashOff, Action<&CImageCaptureTq6::FSMFlashCancel>),
    On(eFlashEvent::Timer, kFlashMainDelayDone, Action<&CImageCaptureTq6::FSMPMainflashDelayDone>),

    sCFSMElem::State(kFlashMainDelayDone),
    On(eFlashEvent::Cancel, kFlashOff, Action<&CImageCaptureTq6::FSMFlashCancel>),
    On(eFlashEvent::Timer, kFlashOff, Action<&CImageCaptureTq6::FSMFlashCancel>),
    On(eFlashEvent::AEResult, kFlashMainAE, Action<&CImageCaptureTq6::FSMPMainflashAEDone>),

    // The main flash needs both its exposure in the sensor and the sensor's context, in either order.
    sCFSMElem::State(kFlashMainAE),
    On(eFlashEvent::Cancel, kFlashOff, Action<&CImageCaptureTq6::FSMFlashCancel>),
    On(eFlashEvent::Timer, kFlashOff, Action<&CImageCaptureTq6::FSMFlashCancel>),
    On(eFlashEvent::SettingsApplied, kFlashMainAEApplied),
    On(eFlashEvent::MainAEDone, kFlashMainWaitApply),

    sCFSMElem::State(kFlashMainAEApplied),
    On(eFlashEvent::FrameEnd, kFlashMainAEApplied),
    On(eFlashEvent::Cancel, kFlashOff, Action<&CImageCaptureTq6::FSMFlashCancel>),
    On(eFlashEvent::Timer, kFlashOff, Action<&CImageCaptureTq6::FSMFlashCancel>),
    On(eFlashEvent::FrameStart, kFlashMainAEApplied),
    On(eFlashEvent::MainAEDone, kFlashMainSet, Action<&CImageCaptureTq6::FSMFlashMainFlashSettingApplied>),

    sCFSMElem::State(kFlashMainWaitApply),
    On(eFlashEvent::Cancel, kFlashOff, Action<&CImageCaptureTq6::FSMFlashCancel>),
    On(eFlashEvent::Timer, kFlashOff, Action<&CImageCaptureTq6::FSMFlashCancel>),
    On(eFlashEvent::SettingsApplied, kFlashMainSet, Action<&CImageCaptureTq6::FSMFlashMainFlashSettingApplied>),

    sCFSMElem::State(kFlashMainSet),
    On(eFlashEvent::Cancel, kFlashOff, Action<&CImageCaptureTq6::FSMFlashCancel>),
    On(eFlashEvent::Timer, kFlashOff, Action<&CImageCaptureTq6::FSMFlashCancel>),
    On(eFlashEvent::FrameStart, kFlashMain1),

    sCFSMElem::State(kFlashMain1),
    On(eFlashEvent::FrameEnd, kFlashMain1, Action<&CImageCaptureTq6::FSMFlashMainFlash1FrameDone>),
    On(eFlashEvent::Cancel, kFlashOff, Action<&CImageCaptureTq6::FSMFlashCancel>),
    On(eFlashEvent::MainFlash1Done, kFlashMain2, Action<&CImageCaptureTq6::FSMFlashMainFlash1Done>),

    sCFSMElem::State(kFlashMain2),
    On(eFlashEvent::FrameEnd, kFlashMain2, Action<&CImageCaptureTq6::FSMFlashMainFlash2FrameDone>),
    On(eFlashEvent::Cancel, kFlashOff, Action<&CImageCaptureTq6::FSMFlashCancel>),
    On(eFlashEvent::MainFramesDone, kFlashCoolDown, Action<&CImageCaptureTq6::FSMFlashMainFlash2Done>),

    sCFSMElem::State(kFlashCoolDown),
    On(eFlashEvent::FrameEnd, kFlashCoolDown, Action<&CImageCaptureTq6::FSMFlashOffFrameDone>),
    On(eFlashEvent::Timer, kFlashOff),
    On(eFlashEvent::Request, kFlashCoolDownRequested),
    On(eFlashEvent::Cancel, kFlashCoolDown, Action<&CImageCaptureTq6::FSMFlashRest>),

    sCFSMElem::State(kFlashCoolDownRequested),
    On(eFlashEvent::FrameEnd, kFlashCoolDownRequested, Action<&CImageCaptureTq6::FSMFlashOffFrameDone>),
    On(eFlashEvent::Cancel, kFlashCoolDown, Action<&CImageCaptureTq6::FSMFlashRest>),
    On(eFlashEvent::Timer, kFlashRequested),

    sCFSMElem::End(),
};

sFlashMetaData& CImageCaptureTq6::FlashStatus() {
  return Mode() == STREAMING_SIF_DMA ? flash_.status : FrameRecord().flash;
}

void CImageCaptureTq6::MainFlashFrameSet(bool lit) {
  (Mode() == STREAMING_SIF_DMA ? flash_.mainFlashFrame : FrameRecord().flashActive) = lit;
}

// Returns whether the frame that is prepared next is the still that the main flash lights. The start of the present
// frame may not have been served yet.
bool CImageCaptureTq6::IsMainFlashNext(bool startIsServed) const {
  const eFlashState state = flashFsm_.Get();
  if (CStrobeDriver::strobe_hi_period_frames > kMinHighPeriodFrames)
    return state == kFlashMain2 && flash_.countdown == 2;
  return state == kFlashMain1 || (!startIsServed && state == kFlashMainSet);
}

void CImageCaptureTq6::MainFlashFrameRequest() {
  MainFlashFrameSet(true);
  if (HasStillContext()) exposure_.captureRequest = IcExposureState::kCaptureWanted;
}

bool CImageCaptureTq6::FlashSwitchesOis() const {
  return devices_.ois && std::ranges::count(kOisModesForFlash, flash_.request.oisMode);
}

void CImageCaptureTq6::FlashTimerStart(std::uint32_t milliseconds) {
  const Ticks ticks = Saturate<Ticks>(rtxc_timer_convert_ms_to_ticks(milliseconds));
  FlashTimerStop();
  KS_start_timer(timers_.flash, ticks, 0, Trigger(IC_TRIGGER_FLASH_TIMER));
}

// An expiry that the task has not served yet goes with the timer.
void CImageCaptureTq6::FlashTimerStop() {
  KS_stop_timer(timers_.flash);
  KS_pend(Trigger(IC_TRIGGER_FLASH_TIMER));
}

// Limits the wait for a step that other filters decide on.
void CImageCaptureTq6::FlashMeasurementAwait(std::uint32_t frames) { FlashTimerStart(FrameTimeoutMs(frames)); }

void CImageCaptureTq6::FSMFlashOffFrameDone() {
  sFlashMetaData& status = FlashStatus();
  status.frameCount = 0;
  status.option = 0;
  MainFlashFrameSet(false);
  if (std::exchange(flash_.oisSwitched, false) && FlashSwitchesOis()) {
    TriggerOisModeSwitchExit();
    flash_.request.oisMode = kOisModeAfterFlash;
  }
  if (CPowerSupply::instance) CPowerSupply::instance->TurnOnPower(kFlashSupplyDevice, RAIL_SHARED);
  flash_.supplyOff = false;
}

void CImageCaptureTq6::FSMFlashRequestedFrameDone() {
  const bool mayBeSettled = flash_.torchFrames <= IcFlashState::kTorchFramesMax - kTorchFramesMin;
  if (flash_.torchFrames != 0 && !(mayBeSettled && FrameRecord().ae.isStable)) {
    --flash_.torchFrames;
  } else if (!Lamps() || !lamps_->AreCooling()) {
    flashFsm_.Post(eFlashEvent::SceneMeasured);
  }
}

void CImageCaptureTq6::FSMFlashPreflash1Start() {
  TracePoint(KTRACE_EVENT_PREFLASH1_START);
  if (CPowerSupply::instance) CPowerSupply::instance->TurnOffPower(kFlashSupplyDevice, RAIL_SHARED);
  flash_.supplyOff = true;
  if (HasStillContext() && record_) SaveEitParams(exposure_.restore, record_->ae, record_->af.targetPosition, 0, 0);
  FSMFlashPreflashCommon();
  FlashMeasurementAwait(kMeasurementFrames);
  if (flash_.request.focusAssist && devices_.focus) flash_.afDone = 0;

  sFlashMetaData& status = FlashStatus();
  status.frameCount = 0;
  status.strobePhase = status.aePhase = PHASE_PREFLASH1;
  status.preflashActive = 1;
  status.option = flash_.request.multiChannel;
}

void CImageCaptureTq6::FSMFlashPreflashCommon() {
  sFlashMetaData& status = FlashStatus();
  status.preflashStrength = status.flashGain = kUnity;
  CStrobeDriver* strobe = devices_.strobe;
  if (!strobe) return;

  const sMetaData& frame = FrameRecord();
  const bool reported = std::ranges::count(kPreflashTypesWithReportedCct, strobe->GetLEDType()) != 0;
  strobe->SetCCT(static_cast<std::uint16_t>(reported ? frame.awb.reportedCct : frame.awb.cct), frame.ae.luxMean);
  if (devices_.focus && devices_.sensor) {
    const std::uint32_t pixelClock = devices_.sensor->MainClockGet();
    strobe->Fp2Cpre(frame.af.targetPosition, flash_.aeParams.preflashFactor[0] / 4, frame.ae.exposure,
                    pixelClock / kSlowestFrameRate, kUnity, flash_.aeParams.preflashFactor[1] / 4, pixelClock);
  }

  const std::uint32_t mainPair = strobe->GetCStrMax();
  WhitePointRecord(*strobe, mainPair, status);
  if (!flash_.request.preFlashCurrent[0] || !flash_.request.preFlashCurrent[1]) {
    TracePoint(KTRACE_EVENT_PREFLASH_ON);
    flash_.preflashStartTime = IspTimeCodeGet();
    strobe->SetPreFlash(strobe->GetCPreMax());
  }
  status.preflashStrength = strobe->gStrLookup(strobe->GetCPreMax(), mainPair);
}

void CImageCaptureTq6::FSMFlashPreflash1AEUpdate() {
  TracePoint(KTRACE_EVENT_PREFLASH1_AE_DONE);
  FlashStatus().aePhase = PHASE_PREFLASH1_MEASURED;
  FlashStatus().awbPhase = PHASE_PREFLASH1;
}

// White balance answers some frames later, so it may still mean a flash that was cancelled.
void CImageCaptureTq6::FSMFlashPreflash1AWBUpdate() {
  if (FlashStatus().awbPhase != PHASE_PREFLASH1) return;
  TracePoint(KTRACE_EVENT_PREFLASH1_AWB_DONE);
  FrameRecord().awb.flashSequenceDone = 0;
  FlashStatus().awbPhase = PHASE_PREFLASH1_MEASURED;
  const bool focuses = flash_.request.focusAssist && devices_.focus;
  flashFsm_.Post(focuses ? eFlashEvent::StartPreflash2 : eFlashEvent::PreflashDone);
}

void CImageCaptureTq6::FSMFlashPreflash2Start() {
  TracePoint(KTRACE_EVENT_PREFLASH2_START);
  FrameRecord().af.flashScanRequest = 1;
  FrameRecord().af.flashFocusRequest = 0;
  flash_.afDone = 0;
  FlashMeasurementAwait(kFocusFrames);
}

void CImageCaptureTq6::FSMFlashPreflashAFUpdate() {
  if (!flash_.afDone) return;
  TracePoint(KTRACE_EVENT_PREFLASH_AF_DONE);
  FSMFlashPreflashCommon();
  flash_.afDone = 0;
  FlashStatus().aePhase = FlashStatus().strobePhase = PHASE_PREFLASH2;
}

void CImageCaptureTq6::FSMFlashPreflash2AEUpdate() {
  TracePoint(KTRACE_EVENT_PREFLASH2_AE_DONE);
  FlashStatus().aePhase = PHASE_PREFLASH2_MEASURED;
  FlashStatus().awbPhase = PHASE_PREFLASH2;
}

void CImageCaptureTq6::FSMFlashPreflash2AWBUpdate() {
  TracePoint(KTRACE_EVENT_PREFLASH2_AWB_DONE);
  FrameRecord().awb.flashSequenceDone = 0;
  FlashStatus().awbPhase = PHASE_PREFLASH2_MEASURED;
  flashFsm_.Post(eFlashEvent::PreflashDone);
}

void CImageCaptureTq6::FSMPreflashDone() {
  TracePoint(KTRACE_EVENT_PREFLASH_DONE);
  if (devices_.strobe) {
    TracePoint(KTRACE_EVENT_PREFLASH_TORCH_OFF);
    devices_.strobe->Standby(true);
    flash_.preflashEndTime = IspTimeCodeGet();
  }
  FlashStatus().strobePhase = PHASE_PREFLASH_DONE;

  std::uint32_t delayMs = flash_.request.mainFlashDelay;
  if (FlashSwitchesOis()) {
    TriggerOisModeSwitchEnter(flash_.request.oisMode);
    delayMs = std::max(delayMs, kOisSettlingMs);
  }
  FlashTimerStart(delayMs);
}

void CImageCaptureTq6::FSMPMainflashDelayDone() {
  TracePoint(KTRACE_EVENT_MAINFLASH_DELAY_DONE);
  flash_.oisSwitched = true;
  FlashStatus().aePhase = PHASE_MAIN_FLASH;
  FlashMeasurementAwait(kMeasurementFrames);
  TracePoint(KTRACE_EVENT_MAIN_FLASH_AE);
}

void CImageCaptureTq6::FSMPMainflashAEDone() {
  TracePoint(KTRACE_EVENT_MAIN_FLASH_AE_DONE);
  if (!flash_.mainFlashWait) flashFsm_.Post(eFlashEvent::MainAEDone);
}

void CImageCaptureTq6::FSMFlashMainFlashSettingApplied() {
  TracePoint(KTRACE_EVENT_MAIN_FLASH_AE_APPLIED);
  FlashStatus().strobePhase = PHASE_MAIN_FLASH;
  if (devices_.strobe) MainFlashArm(*devices_.strobe);
  if (devices_.sensor) FlashOutputProgram(*devices_.sensor);
}

void CImageCaptureTq6::MainFlashArm(CStrobeDriver& strobe) {
  TracePoint(KTRACE_EVENT_MAIN_FLASH_ON);
  std::uint32_t pair = flash_.request.mainFlashCurrent;
  if (pair == kCurrentFromExposure) {
    const std::uint32_t factor = flash_.aeParams.mainFlashValue;
    pair = strobe.GetCStrMax();
    if (factor) pair = strobe.AdjustMainFlash(static_cast<std::uint16_t>(factor), pair);
  }
  strobe.SetStrobe(pair);

  const std::uint32_t reportedPair = strobe.GetCStrMax();
  std::uint32_t total = 0, cool = 0;
  strobe.LEDConvertStrobeRegisterToCurrents(reportedPair, &total, &cool);
  strobe.StrobeCurrentSet(static_cast<std::uint16_t>(total), static_cast<std::uint16_t>(cool));
  WhitePointRecord(strobe, reportedPair, FlashStatus());
}

// An untimed pulse covers the exposure of every row. A timed one ends a margin before the first row is read out.
void CImageCaptureTq6::FlashOutputProgram(CImageSensor& sensor) {
  if (CStrobeDriver::strobe_hi_period_frames == kUntimedHighPeriodFrames) {
    sensor.FlashOutRequest(true);
    return;
  }
  const sAEFlashParams& ae = flash_.aeParams;
  const std::uint32_t readout = FrameRecord().readoutTime;
  if (!ae.timedPulse) {
    sensor.FlashOutPulseConfig(-kPulseLeadUs, static_cast<float>(ae.exposure + readout + kPulseExtraUs));
  } else {
    if (ae.flashOnTime + readout + ae.margin > ae.exposure && LogsErrors())
      FFW_ERROR("%s: FlashOn(%d) too long,  exposure(%d), readout %u margin %d", Name(), ae.flashOnTime, ae.exposure,
                readout, ae.margin);
    sensor.FlashOutPulseConfig(static_cast<float>(std::int64_t{ae.exposure} - ae.margin - ae.flashOnTime),
                               static_cast<float>(ae.flashOnTime));
  }
  sensor.FlashOutTrigger();
}

void CImageCaptureTq6::FSMFlashMainFlash1FrameDone() {
  TracePoint(KTRACE_EVENT_MAIN_FLASH_AWB);
  flashFsm_.Post(eFlashEvent::MainFlash1Done);
}

void CImageCaptureTq6::FSMFlashMainFlash1Done2AWB() {
  sFlashMetaData& status = FlashStatus();
  std::ranges::copy(flash_.aeParams.result, status.aeResult);
  status.awbPhase = PHASE_MAIN_FLASH;
  status.commandValue = flash_.request.commandValue;
  ++status.frameCount;
  flash_.countdown =
      Saturate<std::uint16_t>(std::max(CStrobeDriver::strobe_hi_period_frames, kMinHighPeriodFrames) - 1);
  if (flash_.countdown != 1) return;
  TracePoint(KTRACE_EVENT_MAIN_FLASH_TAKE_FINAL);
  MainFlashFrameRequest();
}

void CImageCaptureTq6::FSMFlashMainFlash2FrameDone() {
  sFlashMetaData& status = FlashStatus();
  if (--flash_.countdown == 0) {
    TracePoint(KTRACE_EVENT_MAIN_FLASH_STOP);
    flashFsm_.Post(eFlashEvent::MainFramesDone);
    return;
  }
  if (flash_.countdown == 1) {
    TracePoint(KTRACE_EVENT_MAIN_FLASH_TAKE_FINAL);
    const bool balanced = std::exchange(FrameRecord().awb.flashSequenceDone, 0);
    if (!balanced && !HasStillContext() && LogsErrors()) FFW_ERROR("%s Missing AWB for the flash image. ", Name());
    status.aePhase = PHASE_FINISHED;
    status.commandValue = flash_.request.commandValue;
    MainFlashFrameRequest();
  }
  ++status.frameCount;
}

void CImageCaptureTq6::FSMFlashMainFlash2Done() {
  sFlashMetaData& status = FlashStatus();
  if (CStrobeDriver* strobe = devices_.strobe) {
    TracePoint(KTRACE_EVENT_MAIN_FLASH_OFF);
    strobe->Standby(true);
    std::uint32_t onTime = 0, dutyPercent = 0;
    strobe->DurationGet(&onTime, &dutyPercent);
    const std::uint64_t coolDownMs =
        Quotient(status.frameCount * kCoolDownScale, std::uint64_t{dutyPercent} * FrameRecord().frameRate);
    FlashTimerStart(onTime == kNoDurationLimit ? kUnlimitedCoolDownMs : Saturate<std::uint32_t>(coolDownMs));
  } else {
    OnFlashTimer();
  }
  if (HasStillContext()) exposure_.captureRequest = IcExposureState::kCaptureOver;
  FlashFinish();
  TracePoint(KTRACE_EVENT_FLASH_CAPTURE_DONE);
}

void CImageCaptureTq6::FSMFlashCancel() {
  FlashTimerStop();
  if (devices_.strobe) devices_.strobe->Standby(true);
  // The sensor may have changed over for a still that now doesn't come.
  const bool isCapturing = exposure_.captureRequest != IcExposureState::kNoCapture || contextsFsm_.Get() == kCtxFullRes;
  if (isCapturing && HasStillContext()) exposure_.captureRequest = IcExposureState::kCaptureOver;
  FlashFinish();
  ++FlashStatus().cancelled;
  FSMFlashOffFrameDone();
  CapturePrepareAcknowledge();
}

// The camera may stop in the meantime, but the LEDs rest as long as ever.
void CImageCaptureTq6::FSMFlashRest() {
  FSMFlashOffFrameDone();
  CapturePrepareAcknowledge();
}

void CImageCaptureTq6::FlashPost(eFlashEvent event) {
  flashFsm_.Post(event);
  lamps_->Update();
}

// Tells the algorithms, with the next frame, that the sequence is over.
void CImageCaptureTq6::FlashFinish() {
  if (devices_.sensor) devices_.sensor->FlashOutRequest(false);
  sFlashMetaData& status = FlashStatus();
  MainFlashFrameSet(false);
  status.frameCount = 0;
  status.aePhase = status.awbPhase = status.strobePhase = PHASE_FINISHED;
  status.preflashActive = status.option = 0;
  status.commandValue = 0;
}
