// Turns the trigger semaphores into events of the state machines.

#include <algorithm>
#include <utility>

#include "camfirm/common/framework/CRPCClient.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/TunableManager.h"
#include "camfirm/drivers/LPDP/CLPDPTq11.h"
#include "camfirm/drivers/MIPI/CMipiCsi2.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CTimeProfiler.h"
#include "camfirm/filters/IC/CImageCaptureTq6.h"
#include "camfirm/filters/IC/CModulePower.h"
#include "camfirm/filters/IC/IcTime.h"
#include "camfirm/protocol/CameraChannels.h"
#include "hardware/Hw.h"

namespace {

constexpr char kLogSource[] = "filters/IC/CImageCaptureTq6";

constexpr std::uint32_t kOisLoopRateHz = 1000;
constexpr std::uint32_t kSifErrorsPerRecovery = 128;
constexpr std::uint64_t kSensorFaultDump = 0xeaa0a;  // A special function of the sensor drivers.

void Profile(const char* label) {
  if (CTimeProfiler::instance) CTimeProfiler::instance->Profiling(label);
}

void BandwidthRenew() {
  if (CSystemConfigurator::instance) CSystemConfigurator::instance->PMPBandWidthRenew();
}

// Sends an event to the processor's trace hardware, through its cross-trigger interface.
void CrossTriggerFire() {
  constexpr std::uint64_t kCrossTrigger = 0x2'1002'0000;
  constexpr std::uint32_t kControl = 0x000;
  constexpr std::uint32_t kInputEnable = 0x020;
  constexpr std::uint32_t kLockAccess = 0xfb0;
  constexpr std::uint32_t kUnlock = 0xc5ac'ce55;
  HwWrite32(kCrossTrigger + kControl, 1);
  HwWrite32(kCrossTrigger + kInputEnable, 1);
  HwWrite32(kCrossTrigger + kLockAccess, kUnlock);
}

}  // namespace

// The position of a semaphore in triggers_ is its eIcTrigger, so the array must keep the order of
// the enumeration. For a semaphore that it does not hold, the result is the length of the array,
// which SignalProcessor meets as IC_TRIGGER_COUNT.
eIcTrigger CImageCaptureTq6::TriggerOf(SemaphoreId semaphore) const {
  return static_cast<eIcTrigger>(std::ranges::find(triggers_, semaphore) - triggers_);
}

// Leads one semaphore to one handler or one posted event. The result is 0 whatever the handler
// did, and kFailed for IC_TRIGGER_COUNT.
int CImageCaptureTq6::SignalProcessor(SemaphoreId semaphore) {
  // clang-format off
  switch (TriggerOf(semaphore)) {
    case IC_TRIGGER_RISING_VSYNC:     OnRisingVsync(); break;
    case IC_TRIGGER_FALLING_VSYNC:    OnFallingVsync(); break;
    case IC_TRIGGER_DMA_DONE:         OnDmaDone(); break;
    case IC_TRIGGER_ACK_READY:        fsm_.Post(IC_EVENT_ACK_READY); break;
    case IC_TRIGGER_NOT_ARMED:        OnNotArmed(); break;
    case IC_TRIGGER_MIPI_ERROR:       OnMipiError(); break;
    case IC_TRIGGER_SIF_ERROR:        OnSifError(); break;
    case IC_TRIGGER_AXI_ERROR:        OnAxiError(); break;
    case IC_TRIGGER_FRAME_TIMEOUT:    OnFrameTimeout(); break;
    case IC_TRIGGER_FLASH_TIMER:      OnFlashTimer(); break;
    case IC_TRIGGER_FOCUS_FSM:        focusFsm_.Post(eFocusEvent::Timer); break;
    case IC_TRIGGER_OIS_FSM:          oisFsm_.Post(eOisEvent::DeviceReady); break;
    case IC_TRIGGER_APS_FSM:          apsFsm_.Post(eApsEvent::DeviceReady); break;
    case IC_TRIGGER_OIS_SAMPLE:       OisSignalProcess(devices_.ois); break;
    case IC_TRIGGER_APS_SAMPLE:       ApsSignalProcess(devices_.focus); break;
    case IC_TRIGGER_OIS_LOOP_RATE:    OnOisLoopRate(); break;
    case IC_TRIGGER_START_DONE:       OnStartDone(); break;
    case IC_TRIGGER_SENSOR_BOOT_DONE: OnSensorBootDone(); break;
    case IC_TRIGGER_PROJECTOR_TIMER:  OnProjectorTimer(); break;
    case IC_TRIGGER_COUNT:            return kFailed;
    default:                          break;
  }
  // clang-format on
  return 0;
}

void CImageCaptureTq6::OnRisingVsync() {
  frame_.endSeen = false;
  frame_.number = frame_.count;
  // OnFrameTimeout sets this when frames stay out. A frame start shows that they come again, so
  // commands go back to waiting for a frame boundary.
  stream_.stalled = false;
  BandwidthRenew();
  if (!devices_.sensor) return;
  if (devices_.lpdp)
    errors_.lpdp =
        devices_.lpdp->ErrorCheck(channel_, stream_.config, devices_.sensor->GetLPDPChannelAssignment(channel_));

  // Frame starts put the time-out off, but not that of a stop: what it waits for may never come, however many frames
  // pass.
  if (fsm_.Get() != IC_STATE_IDLE && stream_.streaming && !IsStopping()) StreamPauseAdvance();

  Profile("\tRVSYNC");
  devices_.sensor->EventLog(CImageSensor::EVT_RVSYNC, times_.frameStart, frame_.count);
  flashFsm_.PostIfActive(eFlashEvent::FrameStart);
  fsm_.Post(IC_EVENT_FRAME_START);
  TestMiscUpdate(false);
  if (debug_.crossTrigger) CrossTriggerFire();
}

void CImageCaptureTq6::OnFallingVsync() {
  ReplayInputLeave();
  if (TunableManager* tunables = TunableManager::GetInstance()) tunables->InitRTDmaConfig(channel_, true);
  BandwidthRenew();
  if (devices_.sensor) devices_.sensor->EventLog(CImageSensor::EVT_FVSYNC, times_.frameEnd, frame_.count);
  if (stream_.streaming) {
    Profile("\tFVSYNC");
    if (devices_.sensor) contextSwitchFsm_.PostIfActive(eCsEvent::FrameEnd);
    // A sequence that had no cool-down is cleared up after with the next frame.
    if (flashFsm_.IsActive() || flash_.supplyOff) flashFsm_.Post(eFlashEvent::FrameEnd);
    // A stop on the infrared channel that still has frames in hand posts an event of its own, so
    // that the state machine can tell it from a usual frame end.
    const bool drains = channel_ == kInfraredChannel && fsm_.Get() == IC_STATE_STOPPING && HasFrames();
    fsm_.Post(drains ? IC_EVENT_FRAME_END_DRAIN : IC_EVENT_FRAME_END);
  }
  frame_.endSeen = true;
}

void CImageCaptureTq6::OnDmaDone() {
  TracePoint(KTRACE_EVENT_DMADONE);
  if (devices_.sensor) devices_.sensor->EventLog(CImageSensor::EVT_DMA_DONE, times_.dmaDone, frame_.count);
  fsm_.Post(IC_EVENT_DMA_DONE);
}

// A frame that began before it was armed is an error. One that nobody meant to capture is not.
void CImageCaptureTq6::OnNotArmed() {
  // CaptureDataStartExecute sets go to 0, which here means that nothing was armed. With a frame
  // start at 1000, an arming at 900 was in time and returns; one at 1400 came 400 ticks late and
  // is logged.
  if (times_.go == 0 || times_.go < times_.frameStart || !LogsErrors()) return;
  FFW_ERROR("%s: SIF not armed (fc %d, total %d,config=%d)", Name(), frame_.count, errors_.missedArm, stream_.config);
  FFW_ERROR("%s: RVsync@%lld, GO@%lld, diff(%duS) TS: %f", Name(), static_cast<long long>(times_.frameStart),
            static_cast<long long>(times_.go), static_cast<int>(IcMicroseconds(times_.go - times_.frameStart)),
            IcSeconds(IspTimeCodeGet()));
}

// OnSifError signals this trigger as well, so an error that arrives here need not come from the
// receiver.
void CImageCaptureTq6::OnMipiError() {
  if (LogsErrors()) FFW_ERROR("Got mipiError!");
  frame_.errors |= IcFrameState::kMipiError;
  if (!devices_.mipi || !stream_.HandlesReceiverErrors()) return;
  devices_.mipi->ErrorReport();
  fsm_.Post(IC_EVENT_MIPI_ERROR);
}

void CImageCaptureTq6::OnSifError() {
  ++errors_.sif;
  if (errors_.reportSifErrors && CRPCClient::instance) {
    if (LogsErrors()) FFW_ERROR("ch %zu: Reporting Error %#x to Driver!", channel_, errors_.sifStatus);
    CRPCClient::instance->ErrorNotification(0, errors_.sifStatus, static_cast<std::uint32_t>(channel_));
  }
  if (LogsErrors())
    FFW_ERROR("ch %zu: SIF errors: Irq=%#x, fc(%d), config(%d)!", channel_, errors_.sifStatus, frame_.count,
              stream_.config);
  // The counter was raised above, so the first error leaves 1 here and the 128th leaves 0. The
  // recovery then comes through SignalProcessor and OnMipiError.
  if (errors_.sif % kSifErrorsPerRecovery == 0) KS_signal(Trigger(IC_TRIGGER_MIPI_ERROR));
}

void CImageCaptureTq6::OnAxiError() {
  // The formats belong to the words of errors_.axi by index, so both must change together.
  static constexpr const char* kFormats[IcErrorCounters::kAxiWords] = {
      "%s: AXIError: R FE (0x%x) # %d ",  "%s: AXIError: R BE (0x%x) # %d ", "%s: AXIError: W FE (0x%x) # %d ",
      "%s: AXIError: W FE2 (0x%x) # %d ", "%s: AXIError: W BE (0x%x) # %d ", "%s: axiError: (0x%x) # %d ",
      "%s: axiError2: (0x%x) # %d "};
  for (int i = 0; i < IcErrorCounters::kAxiWords; ++i) {
    // The word is cleared even if errors are not logged, so an old one cannot turn up in a later
    // report.
    const std::uint32_t word = std::exchange(errors_.axi[i], 0);
    if (word && LogsErrors()) CLogger::Error("ERR: ", kLogSource, __LINE__, kFormats[i], Name(), word, frame_.count);
  }
}

// A lone camera restarts its stream; a camera of a pair only reports. A stop always goes on, since it waits for frames
// that will not come.
void CImageCaptureTq6::OnFrameTimeout() {
  // One timer serves several purposes. This one is cleared before anything else, since the calls
  // below may start the timer again, and clearing it later would wipe the new purpose.
  const eFrameTimer purpose = std::exchange(timers_.framePurpose, eFrameTimer::None);
  if (purpose == eFrameTimer::ReplayBuffer) return ReplayFrameBegin(replay_.heldEvent);
  if (purpose == eFrameTimer::PauseEnd) return StreamPauseCommand(true);
  const bool stopping = IsStopping();
  // Before the stream runs there is no frame to miss, so nothing is dumped, and the state machine
  // hears of it only if a stop is waiting.
  if (!stream_.streaming) {
    if (LogsErrors()) FFW_ERROR("Received frameDone Timeout when streaming is not started yet!");
    if (stopping) fsm_.Post(IC_EVENT_FRAME_DONE_TIMEOUT);
    return;
  }

  if (LogsErrors())
    FFW_ERROR("%s: Frame done timeout! rvsync signaled %d, proccessed %d. mipi errcnt %d @%llu uS\n", Name(),
              frame_.count, frame_.processedCount, devices_.mipi ? devices_.mipi->ErrorCountGet() : 0, IcNowUs());
  if (devices_.mipi) devices_.mipi->ErrorReport();
  SensorFrameCountPrint();
  devices_.sensor->SpecialFn(kSensorFaultDump, 0, 0, 0);
  fsm_.Log(CLogger::Log);

  if (stopping || (stream_.flags != 0 && !devices_.sensor->IsSimulated())) fsm_.Post(IC_EVENT_FRAME_DONE_TIMEOUT);
  FlashPost(eFlashEvent::Cancel);
  // Commands wait for a frame boundary, and some senders with them. Let them through, so that the host can stop.
  stream_.stalled = stream_.streaming;
  ReplayGiveUp();
  FSMEventExeCmd();
}

void CImageCaptureTq6::SensorFrameCountPrint() {
  if (CModulePower::IsOff(channel_, RAIL_SENSOR)) return;  // a suspension has ended the frame
  CLogger::Print("Sensor frm cnt: %d\n", devices_.sensor->GetFrameCount());
}

void CImageCaptureTq6::OnFlashTimer() {
  FlashPost(eFlashEvent::Timer);
  CapturePrepareAcknowledge();
}

void CImageCaptureTq6::OnOisLoopRate() {
  if (ois_.loopRateAdjustEnabled && devices_.ois && ois_.loopState != IcOisState::kLoopStopped)
    OisLoopRateAdjust(kOisLoopRateHz);
}

// The task that prepares the sensor has ended, or the one that stops it.
void CImageCaptureTq6::OnStartDone() {
  if (stream_.stopTask.IsDone()) {
    stream_.stopTask.state = eIcTaskState::Idle;
    ReplyRelease(eIcReply::Stop);
  }
  // The stop task may have signalled while a start is still in progress. That start signals again
  // when it ends.
  if (stream_.startTask.IsRunning()) return;
  // What was asked for during the preparation is made up for now: a start of the stream, or else a
  // stop that waited in IC_STATE_STOP_PENDING_PREP.
  if (stream_.streamingStartRequested)
    StartStreaming();
  else if (fsm_.Get() == IC_STATE_STOP_PENDING_PREP)
    fsm_.Post(IC_EVENT_STOP);
  ReplyRelease(eIcReply::StreamingStart);
  // The device is ready when both the boot and the preparation are over. OnSensorBootDone makes
  // the opposite check, so whichever ends last releases the reply.
  if (!module_.boot.IsRunning()) ReplyRelease(eIcReply::DeviceReady);
}

void CImageCaptureTq6::OnSensorBootDone() {
  module_.boot.state = eIcTaskState::Done;
  CLogger::Print("%s SensorBootDone. ictask %d @ %llu\n", Name(), static_cast<int>(stream_.startTask.state), IcNowUs());
  ReplyRelease(eIcReply::SensorBoot);
  if (!stream_.startTask.IsRunning()) ReplyRelease(eIcReply::DeviceReady);
}

// Frame rates are in 1/256 frames a second, so 256'000 / rate is the period in milliseconds. At 25
// frames a second the rate is 6400, one period is 40 ms, and three frames give 120 ms.
std::uint32_t CImageCaptureTq6::FrameTimeoutMs(std::uint32_t frames) const {
  return frames * Quotient(256'000u, stream_.frameRate);
}

// A replay sets no frame time-out. The same timer also serves eFrameTimer::ReplayBuffer, and a new
// start would replace that purpose.
void CImageCaptureTq6::FrameAwait() {
  if (!IsReplaying()) FrameTimerStart(eFrameTimer::Frame, FrameTimeoutMs(stream_.timeoutFrames));
}

void CImageCaptureTq6::FrameTimerStart(eFrameTimer purpose, std::uint32_t milliseconds) {
  // The stop must come first, because it resets the purpose and removes an expiry of the previous
  // use. The purpose is then set before the timer runs, so that even a very short time finds it.
  FrameTimerStop();
  timers_.framePurpose = purpose;
  KS_start_timer(timers_.frameTimeout, static_cast<Ticks>(rtxc_timer_convert_ms_to_ticks(milliseconds)), 0,
                 Trigger(IC_TRIGGER_FRAME_TIMEOUT));
}

// An expiry that the task has not served yet goes with the timer.
void CImageCaptureTq6::FrameTimerStop() {
  KS_stop_timer(timers_.frameTimeout);
  timers_.framePurpose = eFrameTimer::None;
  // Left in place, the signal would make OnFrameTimeout run with the purpose None, which it treats
  // like a missing frame.
  KS_pend(Trigger(IC_TRIGGER_FRAME_TIMEOUT));
}
