// Paces the position sampling of the optical stabiliser. Its control loop runs in the lens controller.

#include <algorithm>
#include <utility>

#include "camfirm/bases/COisDevice.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/LensCtrlDrv/COisModelDrv.h"
#include "camfirm/drivers/TIMER/CISPTimer.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "camfirm/filters/IC/CImageCaptureTq6.h"
#include "camfirm/filters/LensController/CLensController.h"

namespace {

constexpr char kLogSource[] = "filters/IC/CImageCaptureTq6OIS";

// Decodes a big-endian angle in sign and magnitude, with eleven fraction bits.
float AlignmentAngle(const std::uint8_t (&bytes)[2]) {
  const int magnitude = (bytes[0] & 0x7f) << 8 | bytes[1];
  return static_cast<float>(bytes[0] & 0x80 ? -magnitude : magnitude) / 2048;
}

}  // namespace

constinit const sCFSMElem CImageCaptureTq6::oisFSMDefinition[] = {
    sCFSMElem::Header(),
    sCFSMElem::State(kOisIdle),
    On(eOisEvent::Start, kOisReady),
    On(eOisEvent::DeviceReady, kOisIdle),
    sCFSMElem::State(kOisReady),
    On(eOisEvent::Stop, kOisIdle),
    On(eOisEvent::SampleTick, kOisBusy, Action<&CImageCaptureTq6::FSMSOisEventProcessNext>),
    sCFSMElem::State(kOisBusy),
    On(eOisEvent::Stop, kOisIdle),
    On(eOisEvent::SampleTick, kOisBusy, Action<&CImageCaptureTq6::FSMSOisEventNextDropped>),
    On(eOisEvent::DeviceReady, kOisReady, Action<&CImageCaptureTq6::FSMSOisEventHallReady>),
    sCFSMElem::End(),
};

constinit const sCFSMElem CImageCaptureTq6::apsFSMDefinition[] = {
    sCFSMElem::Header(),
    sCFSMElem::State(kApsIdle),
    On(eApsEvent::Start, kApsReady),
    On(eApsEvent::DeviceReady, kApsIdle),
    sCFSMElem::State(kApsReady),
    On(eApsEvent::Stop, kApsIdle),
    On(eApsEvent::SampleTick, kApsBusy, Action<&CImageCaptureTq6::FSMSApsEventProcessNext>),
    sCFSMElem::State(kApsBusy),
    On(eApsEvent::Stop, kApsIdle),
    On(eApsEvent::SampleTick, kApsBusy, Action<&CImageCaptureTq6::FSMSApsEventNextDropped>),
    On(eApsEvent::DeviceReady, kApsReady, Action<&CImageCaptureTq6::FSMSApsEventSensorReady>),
    sCFSMElem::End(),
};

void CImageCaptureTq6::FSMSOisEventProcessNext() {
  if (devices_.ois) devices_.ois->OisTriggerPositionRead();
}

void CImageCaptureTq6::FSMSApsEventProcessNext() {
  if (devices_.focus) devices_.focus->APSTriggerPositionRead();
}

int CImageCaptureTq6::OisSignalProcess(COisDevice*) { return oisFsm_.Post(eOisEvent::SampleTick); }

int CImageCaptureTq6::ApsSignalProcess(CAutoFocusDevice*) { return apsFsm_.Post(eApsEvent::SampleTick); }

void CImageCaptureTq6::OisTimerISRCallBack(std::uint64_t, void* filter) {
  KS_ISRsignal(static_cast<CImageCaptureTq6*>(filter)->Trigger(IC_TRIGGER_OIS_SAMPLE));
}

std::uint32_t CImageCaptureTq6::OisLoopRateAdjust(std::uint32_t rate) {
  if (!timers_.ois) return kFailed;
  timers_.ois->Stop();
  return timers_.ois->Start(Quotient(1'000'000'000u, rate), CISPTimer::kIndefinitely, OisTimerISRCallBack, this);
}

void CImageCaptureTq6::CmdOisActuatorSet(std::int16_t x, std::int16_t y) {
  if (ois_.loopState == IcOisState::kLoopStopped && timers_.ois && devices_.ois) {
    oisFsm_.Post(eOisEvent::Start);
    OisLoopRateAdjust(ois_.loopRate);
  }
  ois_.loopState = IcOisState::kLoopRunning;
  if (devices_.ois) devices_.ois->OisSetRawActuatorValue(x, y);
  if (record_) record_->eventFlags |= sMetaData::kEventOisCommand;
}

void CImageCaptureTq6::OisStop() {
  if (!devices_.oisModel || !timers_.ois) return;
  timers_.ois->Stop();
  ois_.loopState = IcOisState::kLoopStopped;
  if (devices_.ois) devices_.ois->OisStandby();
  oisFsm_.Post(eOisEvent::Stop);
}

void CImageCaptureTq6::OisModeSwitchPost(const sOisModeSwitch& request) {
  if (!stream_.streaming || !Output(CIC_OUTPUT_LC)) return;
  if (DataPost(CIC_OUTPUT_LC, &request, sizeof request, sizeof request) != 0 && LogsWarnings())
    FFW_WARNING("%s: Not able to send message to LensController!\n", Name());
}

void CImageCaptureTq6::CameraAlignmentCalibrationDataSet(const sCameraAlignmentCalInfo& info) {
  std::uint8_t moduleId[sizeof info.moduleId] = {};
  if (devices_.sensor) devices_.sensor->NVMDataGet(0, moduleId, sizeof moduleId, false);
  const bool matches = std::ranges::equal(moduleId, info.moduleId);
  for (std::size_t i = 0; i < std::size(info.angles); ++i)
    ois_.mounting.alignment[i] = matches ? AlignmentAngle(info.angles[i]) : 0;
  OisMountingSend();
}

void CImageCaptureTq6::CameraOisExtendedStrokeSet(bool on) {
  ois_.mounting.hardStopSelect = on;
  OisMountingSend();
}

void CImageCaptureTq6::OisMountingSend() {
  if (devices_.ois && devices_.lensController) devices_.lensController->OisMountingSet(channel_, ois_.mounting);
}

void CImageCaptureTq6::WexolBoostModeProcess() {
  if (!devices_.ois) return;
  const bool wasOn = std::exchange(ois_.boostMode, ois_.requestedBoostMode) != 0;
  const bool isOn = ois_.boostMode != 0;
  if (isOn != wasOn) devices_.ois->WexolBoostEnable(isOn);
}

void CImageCaptureTq6::NoGelDetection() {
  IcOisState::NoGel& check = ois_.noGel;
  if (!devices_.ois || !devices_.oisModel || check.done || check.frames <= check.frameLimit) return;
  if (!ic::IsOisRinging(check.x, check.y)) return;
  devices_.oisModel->SelectController(OIS_CONTROLLER_DEFAULT);
  devices_.oisModel->ResetController();
  check.frames = 0;
  check.done = true;
}
