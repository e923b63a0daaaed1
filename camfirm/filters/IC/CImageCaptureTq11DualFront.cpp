#include "camfirm/filters/IC/CImageCaptureTq11DualFront.h"

#include <algorithm>
#include <utility>

#include "camfirm/bases/ExposureModes.h"
#include "camfirm/bases/FloodPulses.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CTimerPool.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "camfirm/filters/IC/ExposureRecords.h"
#include "camfirm/filters/IC/IcProperties.h"
#include "camfirm/protocol/CameraChannels.h"

namespace {

constexpr char kLogSource[] = "filters/IC/CImageCaptureTq11DualFront";

constexpr std::uint32_t kWatchdogFrames = 3;

using Front = CImageCaptureTq11DualFront;

// In these modes auto-exposure has planned the infrared camera's brackets as well.
bool HasIrBrackets(std::uint8_t mode) {
  return (mode >= 5 && mode <= 7) || mode == 16 || mode == kAEBracketModeMultiChannel;
}

}  // namespace

// What ends each state. A stop of either camera ends any of them, as the host does by separating the two. The other
// camera then goes on alone; the infrared sensor, which took its frames from the colour one's, starts again for that. A
// camera that pauses keeps the step, but no set of frames waits for its part.
//
//   state                goes on until                       and if that doesn't come
//   AwaitSlaveStart      the infrared camera's first frame   after that one's time-out the colour camera goes on alone
//   Syncing              the next frame ends                 as below
//   AwaitSlaveFrameEnd   the infrared frame ends             the next colour frame ends the wait
//   SlaveFrameEnded      the colour frame is done            the watchdog
//   Recovering           the watchdog has restarted the infrared sensor
//
// The watchdog expires when no infrared frame has ended for `kWatchdogFrames` of the colour camera.
constinit const sCFSMElem Front::MasterFSMDefinition[] = {
    sCFSMElem::Header("MasterFSMDefinition"),
    sCFSMElem::State(kMasterIdle),
    On(kSyncHardwareStart, kMasterAwaitSlaveStart, MasterAction<Front, &Front::FSMMasterHWSyncTrigger>),
    On(kSyncMasterFrameDone, kMasterIdle),
    On(kSyncRestart, kMasterIdle),
    sCFSMElem::State(kMasterAwaitSlaveStart),
    On(kSyncMasterFrameDone, kMasterAwaitSlaveStart, MasterAction<Front, &Front::FSMMasterSyncProcessFrame>),
    On(kSyncMasterFrameStart, kMasterAwaitSlaveStart, MasterAction<Front, &Front::FSMMasterSyncingRising>),
    On(kSyncMasterExit, kMasterIdle, MasterAction<Front, &Front::FSMMasterSyncExit>),
    On(kSyncSlaveFirstFrameStart, kMasterSyncing),
    On(kSyncMasterFrameEndUnsynced, kMasterSyncing, MasterAction<Front, &Front::FSMMasterSyncProcessFrame>),
    sCFSMElem::State(kMasterSyncing),
    On(kSyncCaptureRequest, kMasterSyncing, MasterAction<Front, &Front::FSMMasterCaptureFrame>),
    On(kSyncMasterFrameDone, kMasterAwaitSlaveFrameEnd, MasterAction<Front, &Front::FSMMasterSyncProcessFrame>),
    On(kSyncMasterFrameStart, kMasterSyncing, MasterAction<Front, &Front::FSMMasterSyncingRising>),
    On(kSyncMasterExit, kMasterIdle, MasterAction<Front, &Front::FSMMasterSyncExit>),
    On(kSyncSlaveEndedFirst, kMasterSlaveFrameEnded),
    On(kSyncMasterFrameEndUnsynced, kMasterSyncing, MasterAction<Front, &Front::FSMMasterSyncProcessFrame>),
    On(kSyncWatchdog, kMasterRecovering),
    sCFSMElem::State(kMasterAwaitSlaveFrameEnd),
    On(kSyncSlaveEndedInOrder, kMasterSyncing),
    On(kSyncMasterFrameDone, kMasterSyncing, MasterAction<Front, &Front::FSMMasterOvertakesSlave>),
    On(kSyncMasterFrameStart, kMasterAwaitSlaveFrameEnd, MasterAction<Front, &Front::FSMMasterSyncingRising>),
    On(kSyncSlaveFirstFrameStart, kMasterSyncing),
    On(kSyncMasterExit, kMasterIdle, MasterAction<Front, &Front::FSMMasterSyncExit>),
    On(kSyncWatchdog, kMasterRecovering),
    sCFSMElem::State(kMasterRecovering),
    On(kSyncSlaveFirstFrameStart, kMasterSyncing),
    On(kSyncMasterFrameDone, kMasterIdle),
    On(kSyncMasterFrameStart, kMasterRecovering),
    On(kSyncRestart, kMasterIdle, MasterAction<Front, &Front::FSMMasterErrHandleRestart>),
    On(kSyncMasterExit, kMasterIdle, MasterAction<Front, &Front::FSMMasterSyncExit>),
    sCFSMElem::State(kMasterSlaveFrameEnded),
    On(kSyncMasterFrameDone, kMasterSyncing, MasterAction<Front, &Front::FSMMasterSyncProcessFrame>),
    On(kSyncMasterFrameStart, kMasterSlaveFrameEnded, MasterAction<Front, &Front::FSMMasterSyncingRising>),
    On(kSyncMasterExit, kMasterIdle, MasterAction<Front, &Front::FSMMasterSyncExit>),
    On(kSyncWatchdog, kMasterRecovering),
    sCFSMElem::End()};

//   state                goes on until                       and if that doesn't come
//   AwaitFirstSync       the camera's first frame starts     the watchdog starts the infrared sensor again
//   Syncing              a frame of either camera ends       the watchdog
//   MasterDone           the camera's own frame ends         the watchdog, or the first frame after a pause
//   FrameEndEarly        the colour frame is done            the camera's next frame makes it OutOfStep
//   OutOfStep            the colour frame is done            the stop of a camera
constinit const sCFSMElem Front::SlaveFSMDefinition[] = {
    sCFSMElem::Header("SlaveFSMDefinition"),
    sCFSMElem::State(kSlaveIdle),
    On(kSyncHardwareStart, kSlaveAwaitFirstSync, SlaveAction<Front, &Front::FSMSlaveHWSyncTrigger>),
    On(kSyncSlaveFrameEnd, kSlaveIdle),
    On(kSyncSlaveFrameStart, kSlaveIdle),
    sCFSMElem::State(kSlaveSyncing),
    On(kSyncSlaveFrameEnd, kSlaveFrameEndEarly),
    On(kSyncSlaveFrameStart, kSlaveSyncing, SlaveAction<Front, &Front::FSMSlaveSyncingRising>),
    On(kSyncSlaveExit, kSlaveIdle, SlaveAction<Front, &Front::FSMSlaveSyncExit>),
    On(kSyncMasterDone, kSlaveMasterDone),
    On(kSyncSlaveFrameEndUnsynced, kSlaveSyncing, SlaveAction<Front, &Front::FSMSlaveSyncProcessFrame>),
    sCFSMElem::State(kSlaveMasterDone),
    On(kSyncSlaveFrameEnd, kSlaveSyncing, SlaveAction<Front, &Front::FSMSlaveSyncProcessFrame>),
    On(kSyncSlaveFrameStart, kSlaveMasterDone, SlaveAction<Front, &Front::FSMSlaveSyncingRising>),
    On(kSyncSlaveRestarted, kSlaveSyncing),
    On(kSyncSlaveExit, kSlaveIdle, SlaveAction<Front, &Front::FSMSlaveSyncExit>),
    sCFSMElem::State(kSlaveFrameEndEarly),
    On(kSyncSlaveFrameEnd, kSlaveOutOfStep, SlaveAction<Front, &Front::FSMSlaveErrorHandling>),
    On(kSyncSlaveFrameStart, kSlaveOutOfStep, SlaveAction<Front, &Front::FSMSlaveErrorHandling>),
    On(kSyncSlaveExit, kSlaveIdle, SlaveAction<Front, &Front::FSMSlaveSyncExit>),
    On(kSyncMasterDoneLate, kSlaveSyncing, SlaveAction<Front, &Front::FSMSlaveSyncProcessFrame>),
    sCFSMElem::State(kSlaveOutOfStep),
    On(kSyncSlaveFrameEnd, kSlaveOutOfStep),
    On(kSyncSlaveFrameStart, kSlaveOutOfStep),
    On(kSyncSlaveExit, kSlaveIdle, SlaveAction<Front, &Front::FSMSlaveSyncExit>),
    On(kSyncMasterDoneLate, kSlaveSyncing, SlaveAction<Front, &Front::FSMSlaveSyncProcessFrame>),
    sCFSMElem::State(kSlaveAwaitFirstSync),
    On(kSyncSlaveExit, kSlaveIdle, SlaveAction<Front, &Front::FSMSlaveSyncExit>),
    On(kSyncMasterDone, kSlaveAwaitFirstSync),
    On(kSyncSlaveFrameStart, kSlaveSyncing, SlaveAction<Front, &Front::FSMSlaveFirstSyncingRising>),
    sCFSMElem::End()};

CImageCaptureTq11DualFront::CImageCaptureTq11DualFront(const char* name, CObject* parent, int priority,
                                                       std::uint64_t baseChannel, std::uint64_t cameras)
    : CImageCapturePair(name, parent, priority, baseChannel, cameras, MasterFSMDefinition, SlaveFSMDefinition),
      watchdog_(CTimerPool::instance->Acquire()) {}

CImageCaptureTq11DualFront::~CImageCaptureTq11DualFront() {
  KS_stop_timer(watchdog_);
  CTimerPool::instance->Return(watchdog_);
}

// Commands

int CImageCaptureTq11DualFront::CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity,
                                             void* data) {
  // A camera that runs alone stays so when it wakes from a pause.
  const bool staysAlone = slavePart_ == eSlavePart::Alone && CChannelCmd(data).Channel() == kSlave;
  if (code == ICCmd::CaptureStart::kCode && !staysAlone) TriggerSyncStart();
  return CImageCapturePair::CmdProcessor(code, length, replyCapacity, data);
}

bool CImageCaptureTq11DualFront::PropertyWrite(std::uint32_t index, std::uint32_t id, std::uint32_t& value) {
  switch (id) {
    case PAIR_PROPERTY_SKIP_INTERVAL:
      if (value == 0 && IsSynchronised()) value = 1;
      return false;
    case PAIR_PROPERTY_CLOCK_MASTER:
      if (value != kFrontChannel && LogsErrors()) FFW_ERROR("Unsupported clock master %d", value);
      return true;
    case PAIR_PROPERTY_REFERENCE:
      reference_ = value == kInfraredChannel ? kSlave : kMaster;
      return true;
  }
  return CImageCapturePair::PropertyWrite(index, id, value);
}

void CImageCaptureTq11DualFront::SyncControl(std::uint32_t control) {
  if (control != kControlStart && control != kControlOwnRate) return CImageCapturePair::SyncControl(control);
  syncMode_ = control == kControlStart ? kSyncMatched : kSyncOwnRate;
  TriggerSyncStart();
}

void CImageCaptureTq11DualFront::TriggerSyncStart() {
  if (IsSynchronised()) SyncStart(1);
}

void CImageCaptureTq11DualFront::SyncStop() {
  WatchdogStop();
  CImageCapturePair::SyncStop();
}

void CImageCaptureTq11DualFront::StepEnd() {
  if (IsSynchronised()) SyncStop();
}

void CImageCaptureTq11DualFront::BufferProcessor(std::uint64_t input, std::uint64_t count, CBuffer** buffers,
                                                 std::uint64_t contextLength, void* context) {
  if (input % kCICInputs == CIC_INPUT_AE && count &&
      (SlaveSeriesTake(PinChannelGet(input), buffers[0]) || AeResultIntercept(PinChannelGet(input), buffers[0])))
    return BuffersRelease({buffers, count});
  // A repeating pattern brings frames of its own length, which may be longer than the colour camera's.
  const auto* ae = input % kCICInputs == CIC_INPUT_AE && count ? BufferRecord<sAEMetaDataExt>(buffers[0]) : nullptr;
  if (ae && ae->updateFlags && PinChannelGet(input) == kSlave) sync_[kSlave].aeUpdateRequested = true;
  CImageCapturePair::BufferProcessor(input, count, buffers, contextLength, context);
}

// A series that the infrared camera's exposure control has made is that camera's alone. In step it only takes the frame
// length from the colour camera. Returns false for other results.
bool CImageCaptureTq11DualFront::SlaveSeriesTake(std::uint32_t index, CBuffer* result) {
  auto* series = BufferRecord<sAEMetaDataExt>(result);
  if (index != kSlave || !series || !series->bktValid || !QueuesExposures()) return false;
  CImageCaptureTq11Stub& slave = CameraAt(kSlave);
  const std::uint32_t masterLines = CameraAt(kMaster).FrameLengthDue();
  for (EITUpdateParams& entry : series->bktPrimary) entry.vFrameSize = SlaveFrameLength(masterLines);
  const float periodUs = SensorOf(kMaster)->LineTimeGet() * static_cast<float>(masterLines);
  const bool letsRest = periodUs >= static_cast<float>(kFloodRunLeadUs);
  if (series->bktStrobe[0].type == STROBE_FLOOD && !letsRest && slave.IsFloodDue()) SlaveLightRest();
  slave.SeriesEnque(*series);
  return true;
}

// Leaves a frame dark. The illuminator's next pulse would otherwise be one too many in a row, since the frames of a
// sensor that follows can't be longer.
void CImageCaptureTq11DualFront::SlaveLightRest() {
  CImageCaptureTq11Stub& slave = CameraAt(kSlave);
  sAEMetaData& dark = slaveWork_;
  dark = slave.FrameRecord().ae;
  dark.updateFlags = kAEUpdateStrobe;
  dark.aeSequenceMode = kAESequenceReadoutSync;
  dark.sequenceNumber = slave.UpdateNumberDue();
  dark.strobe.type = dark.strobe.type2 = dark.strobe.value = 0;
  dark.bktValid = dark.bktFirst = dark.bktIndex = dark.bktLast = 0;
  ExposureEnque(kSlave, dark);
}

// Signals

int CImageCaptureTq11DualFront::SignalProcessor(SemaphoreId semaphore) {
  const int result = SignalRoute(semaphore);
  LeadRenew();
  SlavePartRenew();
  return result;
}

int CImageCaptureTq11DualFront::SignalRoute(SemaphoreId semaphore) {
  const std::uint32_t index = CameraAt(kMaster).TriggerOf(semaphore) != IC_TRIGGER_COUNT ? kMaster : kSlave;
  const eIcTrigger trigger = CameraAt(index).TriggerOf(semaphore);
  if (trigger == IC_TRIGGER_FRAME_TIMEOUT && !CameraAt(index).IsFrameOverdue())
    return CameraAt(index).SignalProcessor(semaphore);
  if (trigger == IC_TRIGGER_RISING_VSYNC && index == kMaster) master_.PostIfActive(kSyncMasterFrameStart);
  if (trigger == IC_TRIGGER_RISING_VSYNC && index == kSlave) {
    const bool pauseEnds = CameraAt(kSlave).AwaitsFrame();
    if (pauseEnds) sync_[kSlave].fsm.Post(kSyncSlaveRestarted);
    if (pauseEnds || sync_[kSlave].fsm.Get() == kSlaveAwaitFirstSync) master_.Post(kSyncSlaveFirstFrameStart);
    sync_[kSlave].fsm.PostIfActive(kSyncSlaveFrameStart);
  }
  if (!IsSynchronised()) return UnsyncedSignal(index, semaphore);

  switch (trigger) {
    case IC_TRIGGER_RISING_VSYNC:
      if (index == lead_) ApplySynchronizedZoom();
      break;
    case IC_TRIGGER_FALLING_VSYNC:
      return index == kMaster ? OnMasterFrameEnd() : OnSlaveFrameEnd();
    case IC_TRIGGER_DMA_DONE: {
      if (index == kMaster) return OnMasterFrameDone();
      const int result = CameraSignal(kSlave, trigger);
      FrameStamp(kSlave);
      return result;
    }
    case IC_TRIGGER_FRAME_TIMEOUT:
      if (SlaveWaitsForMaster(index)) return 0;
      FrameTimeoutReport(index);
      break;
    case IC_TRIGGER_PAIR_WATCHDOG:
      if (!IsInSession(kMaster) || !IsInSession(kSlave) || CameraAt(kSlave).IsPausing()) break;
      // The colour camera's next frame can be much longer than the one whose length the timer knew.
      if (CameraAt(kMaster).Frame().count < masterFrameAtWatchdog_ + static_cast<int>(kWatchdogFrames)) {
        WatchdogTimerStart();
        break;
      }
      master_.Post(kSyncWatchdog);
      master_.Post(kSyncRestart);
      break;
    default:
      break;
  }
  return CImageCapturePair::SignalProcessor(semaphore);
}

int CImageCaptureTq11DualFront::UnsyncedSignal(std::uint32_t index, SemaphoreId semaphore) {
  const CImageCaptureTq11Stub& camera = CameraAt(index);
  if (semaphore == camera.Trigger(IC_TRIGGER_FALLING_VSYNC)) {
    index == kMaster ? master_.PostIfActive(kSyncMasterFrameEndUnsynced)
                     : sync_[kSlave].fsm.PostIfActive(kSyncSlaveFrameEndUnsynced);
  } else if (semaphore == camera.Trigger(IC_TRIGGER_FRAME_TIMEOUT) && !camera.IsReplaying()) {
    if (LogsErrors()) FFW_ERROR("%s: \033[31mFrame done timeout!\033[0m frameCount = %d", Name(), camera.Frame().count);
    if (SensorOf(index)) SensorOf(index)->EventDump();
  }
  return CImageCapturePair::SignalProcessor(semaphore);
}

int CImageCaptureTq11DualFront::CameraSignal(std::uint32_t index, int trigger) {
  CImageCaptureTq11Stub& camera = CameraAt(index);
  return camera.SignalProcessor(camera.Trigger(static_cast<eIcTrigger>(trigger)));
}

// A master that pauses or found no buffer has no image whose arrival would say that its frame is done.
int CImageCaptureTq11DualFront::OnMasterFrameEnd() {
  const bool hasImage = CameraAt(kMaster).HasImage();  // The camera arms its next frame below.
  int result = CameraSignal(kMaster, IC_TRIGGER_FALLING_VSYNC);
  if (master_.Get() == kMasterSlaveFrameEnded)
    result = CameraSignal(kSlave, IC_TRIGGER_FALLING_VSYNC);
  else if (master_.Get() == kMasterAwaitSlaveFrameEnd)
    sync_[kSlave].fsm.Post(kSyncMasterDone);
  if (CameraAt(kMaster).Pauses() || !hasImage) MasterFrameFinish();
  return result;
}

int CImageCaptureTq11DualFront::OnMasterFrameDone() {
  const int result = CameraSignal(kMaster, IC_TRIGGER_DMA_DONE);
  MasterFrameFinish();
  return result;
}

void CImageCaptureTq11DualFront::MasterFrameFinish() {
  if (!master_.IsActive()) return;
  master_.Post(kSyncMasterFrameDone);
  sync_[kSlave].fsm.Post(kSyncMasterDone);
  if (master_.Get() == kMasterSyncing || master_.Get() == kMasterSlaveFrameEnded) {
    sync_[kSlave].fsm.Post(kSyncMasterDoneLate);
    FrameStamp(kSlave);
  }
  FrameStamp(kMaster);
}

// A frame end that comes before the master's is served with that. The slave's machine doesn't know of a master's frame
// that was done before it was in step, and would take the end of that frame's partner for an early one ever after.
int CImageCaptureTq11DualFront::OnSlaveFrameEnd() {
  CameraSync& sync = sync_[kSlave];
  const IcFrameState& master = CameraAt(kMaster).Frame();
  const bool isMasterDone = master_.Get() == kMasterSyncing && master.preparedAtCount == master.count;
  if (isMasterDone) sync.fsm.Post(kSyncMasterDone);
  sync.fsm.Post(kSyncSlaveFrameEnd);
  const eSlaveState state = sync.fsm.Get();
  if (state != kSlaveIdle && !CameraAt(kSlave).IsReplaying()) WatchdogStart();
  if (state == kSlaveFrameEndEarly) master_.Post(kSyncSlaveEndedFirst);
  if (state != kSlaveSyncing && state != kSlaveIdle) return 0;
  const int result = CameraSignal(kSlave, IC_TRIGGER_FALLING_VSYNC);
  MasterTagRenew();
  master_.Post(state == kSlaveSyncing ? kSyncSlaveEndedInOrder : kSyncRestart);
  return result;
}

// The camera has armed its next frame before the pair computed the status word for it. Nobody is to wait for the
// partner of a colour frame if the infrared camera has no buffer.
void CImageCaptureTq11DualFront::FrameStamp(std::uint32_t index) {
  CImageCaptureTq11Stub& camera = CameraAt(index);
  std::uint32_t& word = camera.PairState().syncTag;
  if (index == kMaster && !CameraAt(kSlave).HasImage() && sMetaData::ChannelsIn(word) > 1) word = SyncWord(1);
  camera.FrameTagRenew();
}

// When the master's frame is done first, the slave arms its part of the next one only at its own frame end.
void CImageCaptureTq11DualFront::MasterTagRenew() {
  if (master_.Get() != kMasterAwaitSlaveFrameEnd) return;
  CameraAt(kMaster).PairState().syncTag = CameraAt(kSlave).PairState().syncTag;
  FrameStamp(kMaster);
}

void CImageCaptureTq11DualFront::WatchdogStart() {
  masterFrameAtWatchdog_ = CameraAt(kMaster).Frame().count;
  WatchdogTimerStart();
}

void CImageCaptureTq11DualFront::WatchdogTimerStart() {
  const CImageCaptureTq11Stub& slave = CameraAt(kSlave);
  WatchdogStop();
  KS_start_timer(watchdog_, static_cast<Ticks>(rtxc_timer_convert_ms_to_ticks(slave.FrameTimeoutMs(kWatchdogFrames))),
                 0, slave.Trigger(IC_TRIGGER_PAIR_WATCHDOG));
}

void CImageCaptureTq11DualFront::WatchdogStop() {
  KS_stop_timer(watchdog_);
  KS_pend(CameraAt(kSlave).Trigger(IC_TRIGGER_PAIR_WATCHDOG));
}

// Only the silent sensor starts again. The frame that it broke off is armed once more, since its statistics unit waits
// for that.
void CImageCaptureTq11DualFront::FSMMasterErrHandleRestart() {
  WatchdogStop();
  master_.Post(kSyncHardwareStart);
  constexpr bool kIsLost = true;
  SlavePartRenew(kIsLost);
  CameraAt(kSlave).Rearm();
}

// The work for each frame

void CImageCaptureTq11DualFront::FSMMasterSyncProcessFrame() {
  CaptureRequestsCount();
  SkipIntervalSet(lead_, 1);
  for (std::uint32_t index : {kMaster, kSlave}) {
    CameraAt(index).PairState().prevMS = index == lead_;
    CameraAt(index).PairState().statMS = index == kMaster;
  }
  constexpr bool kStartIsServed = true;
  FlashShare(kMaster, CameraAt(lead_).IsMainFlashNext(kStartIsServed));

  std::int16_t centre[2];
  SensorOf(kMaster)->OpticalCenterGet(&centre[0], &centre[1]);
  sLensCalibrationReport& lens = CameraAt(kMaster).FrameRecord().lensCal;
  for (auto* reported : {&lens.opticalCentre, &lens.distortionCentre, &lens.movedDistortionCentre})
    std::ranges::copy(centre, *reported);

  const std::uint32_t word = SyncWord(MasterSlaveSynchronousUpdate());
  for (const std::uint32_t index : {kMaster, kSlave}) {
    IcPairState& state = CameraAt(index).PairState();
    state.syncTag = state.sessionActive ? word : word & sMetaData::kSyncTagValid;
  }
  CaptureDueUpdate(kMaster);
}

// A colour camera that is faster than the infrared one begins its next frame while that still reads out the last.
// Nobody is to wait for that frame's partner.
void CImageCaptureTq11DualFront::FSMMasterOvertakesSlave() {
  std::uint32_t& word = CameraAt(kMaster).PairState().syncTag;
  if (sMetaData::ChannelsIn(word) > 1) word = SyncWord(1);
}

// Queues both cameras' updates, and returns the number of cameras that deliver the frame.
std::uint32_t CImageCaptureTq11DualFront::MasterSlaveSynchronousUpdate() {
  ++syncState_;
  if (!master_.IsActive() || !IsSynchronised()) return 0;
  if (IsSlaveReadyToStart()) SlaveStart();
  if (AwaitsSlaveStart() || !Streams(kMaster)) return 0;

  if (sAEMetaDataExt* request = PendingBrackets()) {
    sync_[kMaster].framesToCapture = framesPerRequest_;
    CameraAt(kMaster).SeriesEnque(*request);
  } else if (sAEMetaData& pending = PendingExposure(kMaster); pending.updateFlags) {
    pending.aeSequenceMode = kAESequenceReadoutSync;
    ExposureEnque(kMaster, pending);
  }
  std::uint32_t delivering = Delivers(kMaster);

  if (IsInSession(kMaster) && IsInSession(kSlave)) {
    if (syncMode_ == kSyncMatched || syncMode_ == kSyncOwnRate) SlaveUpdate();
    const bool dark = CameraAt(kSlave).FiresInsertedPulse();
    delivering += dark ? sync_[kSlave].framesToCapture != 0 : Delivers(kSlave);
  }
  PendingUpdatesDrop();
  return delivering;
}

// A slave that follows the master's rate starts 1/32 faster, so that it is waiting when the sync pulse comes.
void CImageCaptureTq11DualFront::SlaveStart() {
  CImageCaptureTq11Stub& master = CameraAt(kMaster);
  CImageCaptureTq11Stub& slave = CameraAt(kSlave);
  const std::uint32_t rate = master.Stream().frameRate;
  if (slavePart_ == eSlavePart::Joining) sync_[kSlave].ownFrameLength = slave.FrameRecord().ae.vFrameSize;
  slave.StartStreamingSlaveVUpdate(syncMode_ == kSyncOwnRate ? slave.SensorMode().maxFrameRate : rate + (rate >> 5));
  PendingExposure(kSlave).vFrameSize = SensorOf(kMaster)->TotalVGet();
  master.FrameRecord().ae.requestedFrameSize = master.FrameRecord().ae.vFrameSize;
  sync_[kSlave].fsm.Post(kSyncSlaveRestarted);
  WatchdogStart();
}

std::uint32_t CImageCaptureTq11DualFront::SlaveFrameLength(std::uint32_t masterLines) const {
  const CImageSensor& slave = *SensorOf(kSlave);
  const float frameTime = SensorOf(kMaster)->LineTimeGet() * (static_cast<float>(masterLines) - kSyncMarginLines);
  return Saturate<std::uint32_t>(Quotient(std::max(frameTime, slave.MinFrameTimeGet()), slave.LineTimeGet()));
}

void CImageCaptureTq11DualFront::SlaveUpdate() {
  CameraSync& sync = sync_[kSlave];
  if (CameraAt(kSlave).IsSilent()) {  // A silent camera would get them all when its frames come again.
    sync.aeUpdateRequested = true;
    return;
  }
  const sAEMetaData& source = PendingExposure(kMaster);
  sAEMetaData& update = PendingExposure(kSlave);
  const sAEMetaDataExt* request = PendingBrackets();
  if (request) {
    sync.framesToCapture = framesPerRequest_;
    ProcessBracketingRequest(*request);
  }
  OwnFrameLengthTake(update);

  // The colour camera's frames may have changed while it ran alone. Its other settings are none of the slave's
  // business, and updates that change nothing would hold up the slave's own.
  const std::uint32_t masterLines = CameraAt(kMaster).FrameLengthDue();
  const std::uint32_t lines = SlaveFrameLength(masterLines);
  const bool hasNewLength = syncMode_ == kSyncMatched ? lines != CameraAt(kSlave).FrameLengthDue() : source.updateFlags;
  if (!hasNewLength && !update.updateFlags && !request && !sync.aeUpdateRequested) return;

  const bool hasOwn = !request && OwnResultTake(update, masterLines);
  if (request) update.updateFlags = kAEUpdateFocusPosition;
  if (syncMode_ == kSyncMatched) {
    update.updateFlags |= hasOwn ? kAEUpdateFrameSize : kAEUpdateExposure | kAEUpdateFrameSize;
    update.vFrameSize = lines;
  } else if (!hasOwn) {
    update.updateFlags |= kAEUpdateMetaDataOnly;
  }
  if (request && HasIrBrackets(request->bktMode)) PreviewRestore(update, IrBracketsOf(*request)->updateFlags);
  PulseExposureSet(update);
  update.aeSequenceMode = request  ? kAESequenceIRFrameSize
                          : hasOwn ? kAESequenceReadoutSync
                                   : kAESequenceReadoutFrameSize;
  CameraAt(kSlave).AEUpdateRepeatingIRVsize(&update);
  if (syncMode_ == kSyncMatched) CameraAt(kSlave).FrameLengthLimit(update.vFrameSize);
  update.bktHostByte = source.bktHostByte;
  sync.aeUpdateRequested = false;
}

// Remembers the frame length for the time after the step, whose first frames may still be lit.
void CImageCaptureTq11DualFront::OwnFrameLengthTake(const sAEMetaData& result) {
  std::uint32_t& own = sync_[kSlave].ownFrameLength;
  const bool isSet = result.updateFlags & kAEUpdateFrameSize;
  if (own != 0 && !isSet) return;
  const auto periodUs = static_cast<float>(FloodPeriodUs(result.strobeMode));
  const auto leastLines = Saturate<std::uint32_t>(Quotient(periodUs, SensorOf(kSlave)->LineTimeGet()) + 1);
  own = std::max(isSet ? result.vFrameSize : CameraAt(kSlave).FrameLengthDue(), leastLines);
}

// Leaves of exposure control's result for the infrared camera what holds in step: not its frame length, and no flood
// light if the colour camera's frames follow each other too fast for the illuminator. The projector's sequences have
// their own exposure and light. Returns false if nothing is left.
bool CImageCaptureTq11DualFront::OwnResultTake(sAEMetaData& update, std::uint32_t masterLines) const {
  CImageCaptureTq11Stub& slave = CameraAt(kSlave);
  update.updateFlags &= slave.PulseExposure() ? 0 : kAEUpdateExposure | kAEUpdateGains | kAEUpdateStrobe;

  // A pulse begins the earlier, the longer it is, so one that is longer than the last must be left out, if need be.
  const sAEMetaData& last = slave.FrameRecord().ae;
  const bool isLonger = last.strobe.type == STROBE_FLOOD && update.exposure > last.exposure;
  const std::uint32_t earlierUs = isLonger ? slave.ExposureMicroseconds(update.exposure - last.exposure) : 0;
  const float periodUs = SensorOf(kMaster)->LineTimeGet() * static_cast<float>(masterLines);
  if (periodUs < static_cast<float>(FloodPeriodUs(update.strobeMode) + earlierUs)) update.strobe.type = 0;
  return update.updateFlags != 0;
}

void CImageCaptureTq11DualFront::PulseExposureSet(sAEMetaData& update) const {
  if (const std::uint32_t pulse = CameraAt(kSlave).PulseExposure()) update.exposure = pulse;
}

// The infrared camera's own brackets change its gain, too, and perhaps its illuminator. A repeating pattern restores
// them itself. An update of the illuminator takes two places in the queue for each frame, so it can't follow brackets
// without.
void CImageCaptureTq11DualFront::PreviewRestore(sAEMetaData& update, std::uint16_t bracketFlags) const {
  update.updateFlags &= ~kAEUpdateMetaDataOnly;
  update.updateFlags |= kAEUpdateExposure | kAEUpdateGains | (bracketFlags & kAEUpdateStrobe);
  update.strobe = ic::StrobeAfterBrackets(CameraAt(kSlave).FrameRecord().ae);
}

const EITUpdateParams* CImageCaptureTq11DualFront::IrBracketsOf(const sAEMetaDataExt& request) const {
  return request.bktMode == kAEBracketModeMultiChannel ? BracketListOf(request, baseChannel_ + kSlave)
                                                       : request.bktSecondary;
}

// Gives the infrared camera one frame for each of the colour camera's brackets, and of the same length.
void CImageCaptureTq11DualFront::ProcessBracketingRequest(const sAEMetaDataExt& request) {
  const bool hasLists = request.bktMode == kAEBracketModeMultiChannel;
  const EITUpdateParams* colour = hasLists ? BracketListOf(request, baseChannel_ + kMaster) : request.bktPrimary;
  const EITUpdateParams* infrared = IrBracketsOf(request);
  const sMetaData& frame = CameraAt(kSlave).FrameRecord();
  const bool planned = HasIrBrackets(request.bktMode);
  BracketWorkPrepare(request, kSlave);

  sAEMetaData& work = slaveWork_;
  for (std::uint32_t k = 0; k < std::min<std::uint32_t>(request.bktCount, kAEBracketsMax); ++k) {
    if (k == 0 && (colour[k].updateFlags & kAEUpdateBracketMarker)) continue;
    GetEitParams(planned ? infrared[k] : colour[k], work, frame.af.targetPosition, nullptr, nullptr);
    if (planned) {
      work.strobe = request.bktStrobe[k];
      work.strobe.type2 = work.strobe.type;
    } else {
      IcContextState::Exposure::Of(frame.ae).CopyTo(work);
      PulseExposureSet(work);
      work.currentEIT = frame.ae.currentEIT;
      work.evMinusGain = kUnityGain;
    }
    work.vFrameSize = SlaveFrameLength(colour[k].vFrameSize);
    work.aeSequenceMode = kAESequenceBracketInRepeatIR;
    work.updateFlags |= kAEUpdateFrameSize;
    planned&& work.bktFirst ? CameraAt(kSlave).IrBracketEnque(work) : ExposureEnque(kSlave, work);
  }
}
