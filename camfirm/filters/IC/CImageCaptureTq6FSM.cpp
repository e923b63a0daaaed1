// The main state machine: its table, the queued commands, start, stop and the recovery from errors.

#include <algorithm>
#include <span>
#include <utility>

#include "camfirm/bases/CAutoFocusDevice.h"
#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/bases/CaptureCommands.h"
#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/Records.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/FE/CDMADrv.h"
#include "camfirm/drivers/FE/CSensorInterface.h"
#include "camfirm/drivers/MIPI/CMipiCsi2.h"
#include "camfirm/ffw64_rtxc/ffw/CISRManager.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/IC/CImageCaptureTq6.h"
#include "camfirm/filters/IC/IcTime.h"

namespace {

// Drives the capture filter through a table in which each state lists the events it accepts, the
// next state and an optional handler. Host commands are queued while a frame is in flight and run
// at its boundary. Frames loop from WAIT_FRAME through NEW_FRAME, an arming or frame state and
// FRAME_DONE back to NEW_FRAME. Handlers seldom call the next step themselves: they post the event
// whose row leads there, so handlers and table must change together. A stop parks the lens, waits
// for the sensor and ends in FSMStopped, while a recovery restarts the capture and keeps the
// running sequences.
constexpr char kLogSource[] = "filters/IC/CImageCaptureTq6FSM";

// CaptureRestart loads this into the countdown that FSMEventMipiRecovery takes down by one per
// frame end.
constexpr std::uint32_t kRecoveryFrames = 2;
// Takes the place of the sensor's own frame time-out while a replay runs, so that a slow replay
// isn't taken for a dead sensor.
constexpr std::uint32_t kReplayTimeoutFrames = 65535;
constexpr std::uint32_t kDestinationPolls = 50;
// How long a step of a stop waits for the lens or a frame. The image flow waits 1500 ms at least for the whole stop.
constexpr std::uint32_t kStopTimeoutMs = 1000;

// The exposures by hand. The host may wait for the frame of a whole one, which it finds by its tag.
constexpr std::uint64_t kPartsByHand[] = {ICCmd::ManualExposureTimeSet::kCode, ICCmd::ManualAnalogGainSet::kCode,
                                          ICCmd::ManualSensorDigitalGainSet::kCode, ICCmd::ManualDigitalGainSet::kCode,
                                          ICCmd::ManualFrameRateSet::kCode};
// Kept apart from the parts so that FSMEventQueueCmd can sacrifice a part before it touches a
// whole.
constexpr std::uint64_t kWholesByHand[] = {ICCmd::ManualExposureGainSet::kCode,
                                           ICCmd::ManualExposureGainProjectorSet::kCode};

// Drops the latest command of `kinds` that a later one of its kind replaces, if the queue is full. `next` is the code
// of the command that comes behind them.
void RoomMake(CMsgQueue& queue, std::uint64_t next, std::span<const std::uint64_t> kinds) {
  // The new command isn't in the queue yet. The helpers below treat it as one more entry at index
  // `count`, so it can replace a queued one too.
  const std::uint64_t count = queue.Count();
  // With room left nothing is dropped, not even a value that is already outdated.
  if (count < IcCommandState::kQueueDepth) return;
  const auto code = [&](std::uint64_t index) { return index < count ? queue.PeekByIndex(index)->first : next; };
  // Looks at the entries behind `index` up to and including `count`, the new command. Without that
  // last step, a queue whose sole duplicate is the new command would find nothing to drop.
  const auto isReplaced = [&](std::uint64_t index) {
    for (std::uint64_t later = index + 1; later <= count; ++later)
      if (code(later) == code(index)) return true;
    return false;
  };
  // Goes from the newest entry to the oldest and drops one at most. With A, B, A queued and A
  // coming, index 2 goes and the queue ends as A, B, A. With B coming instead, index 2 has no
  // successor of its kind, so index 1 goes and the queue ends as A, A, B. If no entry qualifies,
  // the queue stays full and Put has to refuse the new command.
  for (std::uint64_t i = count; i-- > 0;)
    if (std::ranges::count(kinds, code(i)) != 0 && isReplaced(i)) return queue.DropByIndex(i);
}

}  // namespace

// Opens a state without an entry handler. The ON rows that follow belong to it until the next
// state, so moving a row past a STATE line changes its meaning.
#define STATE(state) sCFSMElem::State(IC_STATE_##state, nullptr, nullptr, "IC_STATE_" #state)
// Like STATE, but the named method also runs on entry, which is how RESET, IDLE, WAIT_FRAME,
// NEW_FRAME, FRAME_DONE and CONTEXT_SWITCH start their work.
#define STATE_ENTERED(state, entry) \
  sCFSMElem::State(IC_STATE_##state, Entry<&CImageCaptureTq6::entry>, nullptr, "IC_STATE_" #state)
// The handler is optional: __VA_OPT__ leaves the braces empty without one, so the row merely
// changes the state or swallows the event. The names are also kept as strings.
#define ON(event, next, ...)                                                                                     \
  sCFSMElem::Transition(IC_EVENT_##event, IC_STATE_##next, {__VA_OPT__(Action<&CImageCaptureTq6::__VA_ARGS__>)}, \
                        "IC_EVENT_" #event, "IC_STATE_" #next)

// Every stop state has a row for the frame time-out, so that a stop ends even if the sensor or the lens is dead.
// clang-format off
constinit const sCFSMElem CImageCaptureTq6::icFSMDefinition[] = {
    sCFSMElem::Header("icFSMDefinition"),
    STATE(OFF),
      ON(SETUP,                 RESET,              FSMReset),
    STATE_ENTERED(RESET, FSMCmdMore),
      ON(TEARDOWN,              OFF,                FSMTearDown),
      ON(COMMAND,               RESET,              FSMEventQueueCmd),
      ON(COMMANDS_DONE,         IDLE),
      ON(START,                 WAIT_FRAME,         FSMStart),
    STATE_ENTERED(IDLE, FSMCmdProcessor),
      ON(RESET,                 RESET,              FSMReset),
      ON(TEARDOWN,              OFF,                FSMTearDown),
      ON(COMMAND,               IDLE,               FSMEventQueueCmd),
      ON(FRAME_END,             IDLE),
      ON(STOP_DEFERRED,         STOP_PENDING_PREP),
      ON(START,                 WAIT_FRAME,         FSMStart),
    STATE(RAW_REPROCESS_WAIT),
      ON(RAW_REPROCESS_GO,      RAW_REPROCESS,      FSMSifDMAInGO),
      ON(STOP,                  IDLE,               FSMStopped),
    STATE(RAW_REPROCESS),
      ON(FRAME_START,           RAW_REPROCESS),
      ON(FRAME_END,             RAW_REPROCESS),
      ON(RAW_REPROCESS_REQUEST, RAW_REPROCESS_WAIT),
      ON(RAW_REPROCESS_DONE,    RAW_REPROCESS,      FSMReProcesingDone),
      ON(STOP,                  IDLE,               FSMStopped),
    STATE_ENTERED(WAIT_FRAME, FSMCmdProcessor),
      ON(RAW_REPROCESS_REQUEST, RAW_REPROCESS_WAIT),
      ON(STREAMING_ON,          NEW_FRAME,          FSMEventFVInIdle),
      ON(STREAMING_FAILED,      WAIT_FRAME),
      ON(FRAME_END,             NEW_FRAME,          FSMEventFVInIdle),
      ON(MIPI_ERROR,            MIPI_ERROR),
      ON(COMMAND,               WAIT_FRAME,         FSMEventQueueCmd),
      ON(STOP,                  STOP_IDLE_PARK,     FSMEventStopInIdle),
      ON(SYNC_LOST,             SYNC_RECOVERY),
      ON(FRAME_START,           WAIT_FRAME,         FSMRisingVsync),
    STATE_ENTERED(NEW_FRAME, FSMProcessOneFrame),
      ON(GO_DMA,                FRAME_DMA,          FSMDMAModeGo),
      ON(GO_OTF,                OTF_ARMING,         FSMOTFModeGo),
      ON(GO_DMA_OTF,            DMA_OTF_ARMING,     FSMDMAOTFModeGo),
      ON(GO_STANDBY,            FRAME_NO_DMA,       FSMStandbyModeGo),
      ON(GO_SIF_DMA,            FRAME_DMA,          FSMSIFDMAModeGo),
      ON(SKIP_FRAME,            FRAME_NO_DMA,       FSMSkipFrame),
    STATE(OTF_ARMING),
      ON(COMMAND,               OTF_ARMING,         FSMEventQueueCmd),
      ON(MIPI_ERROR,            MIPI_ERROR),
      ON(LENS_PARKED,           OTF_ARMING),
      ON(STOP,                  STOP_OTF_ARMING,    FSMStopping),
      ON(ACK_READY,             FRAME_NO_DMA,       FSMEventAckReady),
    STATE(DMA_OTF_ARMING),
      ON(COMMAND,               DMA_OTF_ARMING,     FSMEventQueueCmd),
      ON(MIPI_ERROR,            MIPI_ERROR),
      ON(LENS_PARKED,           DMA_OTF_ARMING),
      ON(NO_RAW_BUFFER,         OTF_ARMING),
      ON(STOP,                  STOP_OTF_ARMING,    FSMStopping),
      ON(ACK_READY,             FRAME_DMA,          FSMEventAckReadyDMA),
    STATE(FRAME_DMA),
      ON(DMA_DONE,              FRAME_DONE),
      ON(FRAME_COMPLETE,        FRAME_DONE),
      ON(MIPI_ERROR,            MIPI_ERROR),
      ON(FRAME_DONE_TIMEOUT,    ERROR_RECOVERY,     FSMEventFrameDoneTimeout),
      ON(SYNC_LOST,             SYNC_RECOVERY),
      ON(FRAME_END,             FRAME_DMA),
      ON(LENS_PARKED,           FRAME_DMA),
      ON(NO_RAW_BUFFER,         FRAME_NO_DMA),
      ON(COMMAND,               FRAME_DMA,          FSMEventQueueCmd),
      ON(STOP,                  STOPPING,           FSMStopping),
      ON(ARM_MISSED,            ARM_MISSED),
      ON(ARM_MISSED_DMA,        ARM_MISSED_DMA),
      ON(FRAME_START,           FRAME_DMA,          FSMRisingVsync),
    STATE(FRAME_NO_DMA),
      ON(FRAME_END,             FRAME_DONE),
      ON(LENS_PARKED,           FRAME_NO_DMA),
      ON(COMMAND,               FRAME_NO_DMA,       FSMEventQueueCmd),
      ON(MIPI_ERROR,            MIPI_ERROR),
      ON(FRAME_DONE_TIMEOUT,    ERROR_RECOVERY,     FSMEventFrameDoneTimeout),
      ON(SYNC_LOST,             SYNC_RECOVERY),
      ON(STOP,                  STOPPING,           FSMStopping),
      ON(ARM_MISSED,            ARM_MISSED),
      ON(FRAME_START,           FRAME_NO_DMA,       FSMRisingVsync),
    STATE(ARM_MISSED),
      ON(STOP,                  STOP_ARM_MISSED,    FSMStopping),
      ON(FRAME_END,             FRAME_NO_DMA),
    STATE(ARM_MISSED_DMA),
      ON(STOP,                  STOP_ARM_MISSED,    FSMStopping),
      ON(FRAME_END,             FRAME_DMA),
    STATE(MIPI_ERROR),
      ON(COMMAND,               MIPI_ERROR,         FSMEventQueueCmd),
      ON(FRAME_START,           MIPI_ERROR),
      ON(ACK_READY,             MIPI_ERROR,         FSMEventAckReadyMIPIError),
      ON(FRAME_END,             ERROR_RECOVERY,     FSMEventMipiError),
      ON(FRAME_DONE_TIMEOUT,    ERROR_RECOVERY,     FSMEventFrameDoneTimeout),
      ON(SYNC_LOST,             SYNC_RECOVERY),
      ON(STOP,                  STOPPING,           FSMStopping),
    STATE(ERROR_RECOVERY),
      ON(FRAME_START,           ERROR_RECOVERY),
      ON(ACK_READY,             ERROR_RECOVERY,     FSMEventAckReadyMIPIError),
      ON(FRAME_END,             ERROR_RECOVERY,     FSMEventMipiRecovery),
      ON(DMA_DONE,              ERROR_RECOVERY),
      ON(RECOVERY_DONE,         WAIT_FRAME),
      ON(COMMAND,               ERROR_RECOVERY,     FSMEventQueueCmd),
      ON(MIPI_ERROR,            MIPI_ERROR),
      ON(STOP,                  STOPPING,           FSMStopping),
    STATE(SYNC_RECOVERY),
      ON(FRAME_START,           SYNC_RECOVERY),
      ON(FRAME_END,             SYNC_RECOVERY),
      ON(DMA_DONE,              SYNC_RECOVERY),
      ON(RECOVERY_DONE,         WAIT_FRAME),
      ON(COMMAND,               SYNC_RECOVERY,      FSMEventQueueCmd),
      ON(MIPI_ERROR,            MIPI_ERROR),
      ON(STOP,                  STOPPING,           FSMStopping),
    STATE_ENTERED(FRAME_DONE, FSMOneFrameDone),
      ON(COMMAND,               FRAME_DONE,         FSMEventQueueAndExeCmd),
      ON(CONTEXT_SWITCH,        CONTEXT_SWITCH,     FSMEventExeCmd),
      ON(STOP,                  STOP_SENSOR,        FSMEventStopInIdle),
      ON(FRAME_COMPLETE,        NEW_FRAME,          FSMEventExeCmd),
      ON(NEXT_FRAME,            NEW_FRAME,          FSMEventExeCmd),
    STATE_ENTERED(CONTEXT_SWITCH, FSMCmdProcessor),
      ON(COMMAND,               CONTEXT_SWITCH,     FSMEventQueueCmd),
      ON(FRAME_START,           CONTEXT_SWITCH),
      ON(FRAME_END,             CONTEXT_SWITCH,     FSMEventExeCmd),
      ON(STOP,                  STOPPING,           FSMStopping),
      ON(CONTEXT_SWITCH_DONE,   WAIT_FRAME,         FSMEventExeCmd),
    STATE(STOP_LENS_PARK),
      ON(FRAME_START,           STOP_LENS_PARK,     FSMRisingVsync),
      ON(FRAME_COMPLETE,        STOP_SENSOR,        FSMEventStoppingFocusSettled),
      ON(LENS_PARKED,           STOP_SENSOR,        FSMEventStoppingFocusSettled),
      ON(FRAME_DONE_TIMEOUT,    IDLE,               FSMAbort),
    STATE(STOP_SENSOR),
      ON(FRAME_START,           STOP_SENSOR,        FSMRisingVsync),
      ON(FRAME_DONE_TIMEOUT,    IDLE,               FSMStopped),
      ON(SYNC_LOST,             IDLE,               FSMStopped),
      ON(FRAME_COMPLETE,        IDLE,               FSMStopped),
      ON(FRAME_END,             IDLE,               FSMStopped),
    STATE(STOP_IDLE_PARK),
      ON(LENS_PARKED,           STOP_SENSOR,        FSMEventStoppingFocusSettled),
      ON(FRAME_DONE_TIMEOUT,    IDLE,               FSMAbort),
    STATE(STOP_ARM_MISSED),
      ON(FRAME_END,             STOP_IDLE_PARK,     FSMEventStoppingAckReady),
      ON(FRAME_DONE_TIMEOUT,    IDLE,               FSMAbort),
    STATE(STOP_OTF_ARMING),
      ON(ACK_READY,             STOP_IDLE_PARK,     FSMEventStoppingAckReady),
      ON(FRAME_DONE_TIMEOUT,    IDLE,               FSMAbort),
    STATE(STOP_PENDING_PREP),
      ON(STOP,                  IDLE,               FSMStopped),
    STATE(STOP_OTF_DRAIN),
      ON(DMA_DONE,              IDLE,               FSMAbort),
      ON(FRAME_DONE_TIMEOUT,    IDLE,               FSMAbort),
    STATE(STOPPING),
      ON(FRAME_START,           STOPPING,           FSMRisingVsync),
      ON(FRAME_DONE_TIMEOUT,    IDLE,               FSMAbort),
      ON(SYNC_LOST,             IDLE,               FSMAbort),
      ON(OTF_STOPPED,           STOP_OTF_DRAIN,     FSMStoppedOTF),
      ON(DMA_DONE,              STOP_LENS_PARK,     FSMStopStreaming),
      ON(FRAME_COMPLETE,        STOP_LENS_PARK,     FSMStopStreaming),
      ON(FRAME_END,             STOPPING,           FSMStoppedOTF),
      ON(FRAME_END_DRAIN,       STOP_DRAIN),
    STATE(STOP_DRAIN),
      ON(FRAME_END,             STOP_DRAIN,         FSMStoppedOTF),
      ON(DMA_DONE,              STOP_LENS_PARK,     FSMStopStreaming),
      ON(FRAME_DONE_TIMEOUT,    IDLE,               FSMAbort),
    sCFSMElem::End(),
};
// clang-format on

#undef STATE
#undef STATE_ENTERED
#undef ON

// Queued commands

void CImageCaptureTq6::CmdRejected(void* filter, int result) {
  // FSM_DONE means that the machine has taken the command, and the entry is then no longer this
  // method's to return. With another result it would be lost to the pool if it weren't given back
  // here. The table has no COMMAND row in OFF or in the stop states, for example.
  if (result == FSM_DONE) return;
  auto& self = *static_cast<CImageCaptureTq6*>(filter);
  // The code must be read before the entry goes back to the pool, which may hand it out again.
  self.CmdDropped(self.commands_.current->first);
  self.commands_.pool.Return(self.commands_.current);
}

// Two commands keep their sender waiting until their handler has run, which it now never will.
void CImageCaptureTq6::CmdDropped(std::uint64_t code) {
  // Reached both from a command that the machine refuses and from one that finds its queue full.
  // Other codes have no waiting sender here and need nothing.
  if (code == ICCmd::StreamingModeSet::kCode) ReplyRelease(eIcReply::StreamingMode);
  if (code == ICCmd::CapturePrepare::kCode) ReplyRelease(eIcReply::CapturePrepare);
}

// Entry handler of RESET. It runs one queued command at most and leaves the rest to IDLE, whose
// entry handler works on the same queue.
void CImageCaptureTq6::FSMCmdMore() {
  if (CMsgQueue::sEntry* command = commands_.frameQueue.GetCmd()) {
    // The callback gets the entry's own data, so the entry may return to the pool only afterwards.
    command->callback(this, command->first, command->second, command->data);
    commands_.pool.Return(command);
  }
  // Posted even if the queue was empty, because this event is what takes RESET on to IDLE.
  fsm_.Post(IC_EVENT_COMMANDS_DONE);
}

// Entry handler of IDLE, WAIT_FRAME and CONTEXT_SWITCH, where no frame is being captured that a
// command could disturb. Commands in heldQueue aren't touched.
void CImageCaptureTq6::FSMCmdProcessor() { commands_.frameQueue.ProcessCmd(); }

// Does the same as a transition's action. On the way out of FRAME_DONE it runs what has gathered
// during the frame, before NEW_FRAME prepares the next one.
void CImageCaptureTq6::FSMEventExeCmd() { commands_.frameQueue.ProcessCmd(); }

// Files the command that the COMMAND event has brought in commands_.current. It runs later, at a
// frame boundary, unless the stream is stalled.
void CImageCaptureTq6::FSMEventQueueCmd() {
  CMsgQueue::sEntry* command = commands_.current;
  // Copied first, since the code is still needed after Put has taken the entry over.
  const std::uint64_t code = command->first;
  // The sender's flag in the command's data decides. The handlers here run frameQueue alone, so a
  // held command waits for something else to release it.
  CMsgQueue& queue = CChannelCmd(command->data).Now() ? commands_.frameQueue : commands_.heldQueue;
  // In a long exposure more may come than fits. The picture must still end with the last of the host's values.
  RoomMake(queue, code, kPartsByHand);
  // If the call above has made room, the count is below the depth and this one returns at once. A
  // whole exposure therefore goes only when no part could.
  RoomMake(queue, code, kWholesByHand);
  // A refused command never gets to its handler, so a sender that waits for it has to be released
  // now.
  if (queue.Put(command) != 0) CmdDropped(code);
  if (stream_.stalled) FSMEventExeCmd();  // No frame boundary is in sight.
}

// Serves COMMAND in FRAME_DONE. With a live sensor the command waits for NEXT_FRAME or
// FRAME_COMPLETE, whose rows run the queue.
void CImageCaptureTq6::FSMEventQueueAndExeCmd() {
  FSMEventQueueCmd();
  // A replay runs the queue at once instead of waiting for the event that leads to the next frame.
  if (IsReplaying()) FSMEventExeCmd();
}

// Start and the frame loop

// Only the host's start ends what belongs to the last stream. A recovery goes on with it.
void CImageCaptureTq6::StreamRenew() {
  // Each cast to a base reference resets just that part of the object. Whether a field survives a
  // new start thus depends on the struct that declares it: put it into one of these bases and it
  // is cleared here.
  static_cast<IcRunningStream&>(stream_) = {};
  static_cast<IcPausedStream&>(pause_) = {};
  static_cast<IcFrameStream&>(frame_) = {};
  static_cast<IcExposureStream&>(exposure_) = {};
  static_cast<IcFocusStream&>(focus_) = {};
}

// Brings up a stream from RESET or IDLE, on the way to WAIT_FRAME. It first drops what an earlier
// stream left, then takes timer, channel and interrupts, and last starts the sensor. FSMStopped
// gives these back, so a resource added here needs its counterpart there.
void CImageCaptureTq6::FSMStart() {
  BuffersRelease();
  MetaBufferRelease();
  StreamRenew();
  times_.frameStart = 0;
  stream_.startTask.state = eIcTaskState::Idle;

  CSystemConfigurator* configurator = CSystemConfigurator::instance;
  // A timer that is still held from before is kept, so a second start doesn't take another one.
  if (devices_.focus && !timers_.focus && configurator) timers_.focus = configurator->ISPTimerGet();
  if (devices_.sensorInterface) devices_.sensorInterface->ChannelBind(channel_);
  GetThumbOutputDMA();
  // The handlers are registered before the interrupts are let through. FSMStopped goes the
  // opposite way.
  InterruptsRegister();
  InterruptsControl(false, kSharedInterrupts);
  // Without a sensor the start ends through the normal stop: STOP leads from WAIT_FRAME to
  // STOP_IDLE_PARK and on to FSMStopped. The port's interrupts aren't enabled yet, and FSMStopped
  // tests for the sensor before it disables them.
  if (!devices_.sensor) {
    fsm_.Post(IC_EVENT_STOP);
    return;
  }

  InterruptsControl(false, static_cast<int>(port_));
  MetaBufferGet();
  pair_.sessionActive = true;
  pair_.session = {.channel = static_cast<std::uint32_t>(channel_),
                   .configuration = stream_.config,
                   .frameCount = sCIspMultiCamSession::kNoFrame};
  // A replay takes its frames from elsewhere, so sensor, lens and projector are moved to the dummy
  // bus controller and leave the real devices alone.
  if (IsReplaying()) {
    CSMBusController* nowhere = configurator->DummyInstanceGet();
    devices_.sensor->BusControllerSet(nowhere);
    if (devices_.focus) devices_.focus->BusControllerSet(nowhere);
    if (HasProjector()) {
      devices_.strobe->BusControllerSet(nowhere);
      CISRManager::instance->Mask(kStrobeInterrupt);
    }
    replay_.devicesDetached = true;
    // Saves the sensor's time-out once. With a time-out of 4, the first replay stores 4 and sets
    // 65535. A second start finds 4 stored and changes nothing; without the test it would store
    // 65535 and the 4 would be lost.
    if (replay_.sensorTimeoutFrames == 0)
      replay_.sensorTimeoutFrames = std::exchange(stream_.timeoutFrames, kReplayTimeoutFrames);
  }
  // Input from memory needs no sensor start, so startTask stays Idle. FSMStopped skips
  // CaptureDataStop under the same condition.
  if (IsMemoryInput()) return;
  // FSMStopped looks at this state: as long as the task runs, a stop is put off rather than
  // carried out.
  stream_.startTask.state = eIcTaskState::Running;
  CaptureDataStart(0, false);
}

// Runs when the stream is up or a frame has ended in WAIT_FRAME. The awaited frame has come, so it
// is no longer due.
void CImageCaptureTq6::FSMEventFVInIdle() { pair_.frameDue = false; }

// NEW_FRAME has rows for the GO events and SKIP_FRAME alone. NewFrameProcessing must bring about
// one of them, or the machine stays there.
void CImageCaptureTq6::FSMProcessOneFrame() { NewFrameProcessing(Mode()); }

// Entry handler of FRAME_DONE, which is left by NEXT_FRAME, FRAME_COMPLETE, CONTEXT_SWITCH or
// STOP.
void CImageCaptureTq6::FSMOneFrameDone() { OneFrameDone(); }

// Does the work of a frame start, also in those stop states where the sensor still sends frames.
void CImageCaptureTq6::FSMRisingVsync() {
  ProcessAtSOF();
  UpdateHostMetaData(buffers_.hostMetadata);
  ComputeBLC();
  NoGelDetection();
  // The flag is cleared before the call, so a request is served once, and one made during the call
  // is kept for the next frame.
  if (std::exchange(ois_.boostPending, false)) WexolBoostModeProcess();
  // ErrorCheck comes first in the condition and so runs at each of these frame starts, even if the
  // stream doesn't handle receiver errors. The posted event has no row in the stop states, where a
  // recovery would be pointless.
  if (devices_.mipi && devices_.mipi->ErrorCheck() && stream_.HandlesReceiverErrors()) fsm_.Post(IC_EVENT_MIPI_ERROR);
}

void CImageCaptureTq6::FSMSifDMAInGO() {
  // The outputs are checked before the trigger, because the raw input starts sending data to them
  // as soon as it is triggered.
  CheckDestinations(kDestinationPolls);
  RawInputTrigger();
  // Leads to FSMReProcesingDone once the machine is in RAW_REPROCESS.
  fsm_.Post(IC_EVENT_RAW_REPROCESS_DONE);
}

// Stop

bool CImageCaptureTq6::IsStopping() const {
  // STOP_PENDING_PREP is absent: FSMStopped has been through once by then and the machine just
  // waits for another STOP. A new stop state needs an entry here as well as its rows in the table.
  constexpr eIcState kStopStates[] = {IC_STATE_STOPPING,       IC_STATE_STOP_LENS_PARK,  IC_STATE_STOP_SENSOR,
                                      IC_STATE_STOP_IDLE_PARK, IC_STATE_STOP_OTF_ARMING, IC_STATE_STOP_ARM_MISSED,
                                      IC_STATE_STOP_OTF_DRAIN, IC_STATE_STOP_DRAIN};
  return std::ranges::count(kStopStates, fsm_.Get()) != 0;
}

// Begins a stop while a frame is being armed or captured. The host's reply is deferred here and
// released in FSMStopped, at the end of whichever path the stop takes.
void CImageCaptureTq6::FSMStopping() {
  if (devices_.ois) OisStop();
  StreamPauseEndForStop();
  projector_.runState = IcProjectorState::kStopRequested;
  StopTimerStart(2 * stream_.timeoutFrames);
  ReplyDefer(eIcReply::Stop);
}

// At the lowest frame rates that the host can ask for, a frame takes minutes, and a sensor in standby sends none. A
// replay has no frame rate. Nothing is worth waiting for if no frame is in sight, as after a suspension.
void CImageCaptureTq6::StopTimerStart(std::uint32_t frames) {
  // One millisecond makes the time-out come almost at once, so the stop still ends through its
  // usual FRAME_DONE_TIMEOUT row.
  if (stream_.stalled) return FrameTimerStart(eFrameTimer::Stop, 1);
  // The limit is an upper bound. Frames worth 400 ms give a wait of 400 ms, frames worth 5000 ms
  // give 1000 ms, and a replay gets 1000 ms whatever the count.
  FrameTimerStart(eFrameTimer::Stop, IsReplaying() ? kStopTimeoutMs : std::min(FrameTimeoutMs(frames), kStopTimeoutMs));
}

// Runs at the end of the last frame or when the direct output has stopped. Pending exposure
// updates are merely logged here; SequencesEnd flushes them later.
void CImageCaptureTq6::FSMStoppedOTF() {
  const std::uint32_t pending = AEUpdatesPending(false);
  if (pending && LogsWarnings()) FFW_WARNING("%s: #%d pending AE Updates at stop", Name(), pending);
  if (buffers_.raw) return;  // The end of its DMA ends the frame.
  if (devices_.dmaOut) devices_.dmaOut->Enable(false);
  // Without a raw buffer no DMA will report its end, so the event is posted by hand. In STOPPING
  // it leads to FSMStopStreaming, in STOP_OTF_DRAIN to FSMAbort.
  fsm_.Post(IC_EVENT_DMA_DONE);
}

// Delivers the last frame if it is complete, switches the sensor interface off and sends the lens
// home. LENS_PARKED then takes the stop on to the sensor.
void CImageCaptureTq6::FSMStopStreaming() {
  // FSMAbort resets the raw buffer beforehand to make this test fail, so a partial frame is
  // neither reported nor sent.
  if (Mode() == STREAMING_DMA && buffers_.raw && buffers_.outputMetadata) {
    FrameKindSet(STREAMING_DMA);
    FrameEndReport(HostMetaDataOf(buffers_.hostMetadata));
    CaptureDataSend(buffers_.outputMetadata);
  }
  // Has to follow the sending above, which still needs the frame's buffers.
  BuffersRelease();
  if (devices_.sensorInterface) devices_.sensorInterface->Enable(false, CSensorInterface::kSingleBank);
  if (!devices_.focus) {
    // No lens will ever report, so the event is posted here and STOP_LENS_PARK needn't run into
    // its time-out.
    fsm_.Post(IC_EVENT_LENS_PARKED);
  } else if (focusFsm_.Get() != kFocusParking) {
    // Noted before the move begins, because the lens is then sent to position 0. A lens that is
    // already parking is left alone, so this value isn't overwritten with one from the way there.
    handOver_.lensPosition = LensPositionDue();
    LensParkStart();
  }
}

// The host chooses the steps and their delays, so the way can take minutes.
void CImageCaptureTq6::LensParkStart() {
  // Restarts the stop timer, so the lens gets its full 1000 ms however long the frame before it
  // took.
  FrameTimerStart(eFrameTimer::Stop, kStopTimeoutMs);
  StartMoveToPosition(0, true);
}

void CImageCaptureTq6::LensPark() {
  // A lens in standby doesn't move and a missing one can't, so both count as parked at once. The
  // event then comes from here instead of from the focus machine.
  if (devices_.focus && devices_.focus->StateGet() != DEVICE_STANDBY)
    LensParkStart();
  else
    fsm_.Post(IC_EVENT_LENS_PARKED);
}

// Begins a stop from WAIT_FRAME or FRAME_DONE, where no frame has to be finished first. Unlike
// FSMStopping it goes straight to the lens.
void CImageCaptureTq6::FSMEventStopInIdle() {
  LensPark();
  if (devices_.ois) OisStop();
  ReplyDefer(eIcReply::Stop);
}

void CImageCaptureTq6::FSMEventStoppingAckReady() {
  // The acknowledged or missed frame still gets its go for the sensor interface before the lens is
  // parked.
  SensorInterfaceGo(static_cast<int>(port_));
  LensPark();
}

// The lens is home and STOP_SENSOR waits for one last event from the sensor before FSMStopped may
// run.
void CImageCaptureTq6::FSMEventStoppingFocusSettled() {
  if (!HasFrames()) {
    // No frame end will come by itself, so this one stands in for it and the stop ends without a
    // wait.
    fsm_.Post(IC_EVENT_FRAME_END);
    return;
  }
  // The lens has used up part of the running timer, so the wait for the frame starts a new one.
  StopTimerStart(stream_.timeoutFrames);
  // With side data the stop doesn't wait for the frame end: FRAME_COMPLETE leads from STOP_SENSOR
  // to FSMStopped too.
  if (sideData_.HasSideData()) fsm_.Post(IC_EVENT_FRAME_COMPLETE);
}

// Ends what a stop has cut, whichever way it has taken. A series goes on after a recovery and, in the other camera,
// during a pause, so those don't come here.
void CImageCaptureTq6::SequencesEnd() {
  if (flashFsm_.IsActive()) FlashPost(eFlashEvent::Cancel);
  if (flash_.supplyOff) FSMFlashOffFrameDone();  // The frame that would have done this doesn't come.
  contextSwitchFsm_.Post(eCsEvent::Stop);
  contextsFsm_.Post(eCtxEvent::Stop);
  PendingControlFlush();
  AEUpdatesFlush(true);
  ManualLightForget();
  // The resets come after the events and flushes above, whose handlers still read these records.
  // FSMFlashCancel, for one, looks at exposure_.captureRequest and flash_.request.
  static_cast<IcExposureSequence&>(exposure_) = {};
  static_cast<IcContextSequence&>(context_) = {};
  static_cast<IcFlashSequence&>(flash_) = {};
  RecordClear(context_.saved);
  RecordClear(context_.capture);
}

// Last step of a stop, which gives back what FSMStart took. It can run twice for one stop if the
// start task is still busy the first time.
void CImageCaptureTq6::FSMStopped() {
  pair_.sessionActive = false;
  // The task may still be using the sensor and buffers, so nothing is released yet. STOP_DEFERRED
  // takes IDLE to STOP_PENDING_PREP, and the next STOP there calls this method again for the real
  // work. The reply to the host's stop stays deferred until then.
  if (stream_.startTask.IsRunning()) {
    stream_.streamingStartRequested = false;
    ReplyRelease(eIcReply::StreamingStart);
    fsm_.Post(IC_EVENT_STOP_DEFERRED);
    CLogger::Print("%s CAPTURE_STOP: ic prep task still running! %d %llu\n", Name(),
                   static_cast<int>(stream_.startTask.state), IcNowUs());
    return;
  }

  if (devices_.sensor && !IsMemoryInput()) {
    CaptureDataStop(false);
    if (devices_.focus) FocusDeinit();
  }
  // Timer and focus are halted before the sequences and buffers go. This also ends a lens move
  // that FSMAbort has just begun through FSMStopStreaming.
  FrameTimerStop();
  FocusAbort();
  SequencesEnd();
  BuffersRelease();
  MetaBufferRelease();
  // Both groups are disabled before the handlers are unregistered, so no interrupt arrives without
  // one.
  if (devices_.sensor) InterruptsControl(true, static_cast<int>(port_));
  InterruptsControl(true, kSharedInterrupts);
  InterruptsUnregister();
  if (devices_.sensorInterface) devices_.sensorInterface->ChannelRelease(channel_);
  devices_.thumbnailDma = nullptr;
  IspTimerRelease(timers_.focus);
  TofTimersRelease();
  times_.frameStart = 0;
  // While the stop task runs, the host's stop isn't answered from here.
  if (!stream_.stopTask.IsRunning()) ReplyRelease(eIcReply::Stop);
}

// The frame in flight has not arrived whole, so nobody gets its image.
void CImageCaptureTq6::FSMAbort() {
  if (LogsErrors()) FFW_ERROR("%s Aborting @%f", Name(), IcSeconds(IspTimeCodeGet()));
  // Must precede FSMStopStreaming, which sends the frame as long as it finds a raw buffer.
  buffers_.raw.Reset();
  FSMStopStreaming();
  FSMStopped();
}

// Recovery

void CImageCaptureTq6::FSMEventAckReadyMIPIError() { SensorInterfaceGo(static_cast<int>(port_)); }

// The error itself only changes the state to MIPI_ERROR. The restart waits for the frame end, or
// for the time-out if none comes.
void CImageCaptureTq6::FSMEventMipiError() { MipiErrorRecovery(); }

void CImageCaptureTq6::FSMEventFrameDoneTimeout() {
  // If the stream doesn't handle receiver errors, nothing is restarted here, and ERROR_RECOVERY is
  // left to its own events.
  if (stream_.HandlesReceiverErrors()) MipiErrorRecovery();
}

void CImageCaptureTq6::FSMEventMipiRecovery() {
  // After a restart the first frame end takes 2 to 1 and the second takes 1 to 0, which posts
  // RECOVERY_DONE. The test keeps a countdown that is already 0 from wrapping, and the event is
  // posted then as well.
  if (frame_.recoveryCountdown > 0) --frame_.recoveryCountdown;
  if (frame_.recoveryCountdown == 0) fsm_.Post(IC_EVENT_RECOVERY_DONE);
}

// Throws the current frame away, stops the capture, resets the receiver and starts again.
// SequencesEnd isn't called, so a running series survives.
void CImageCaptureTq6::MipiErrorRecovery() {
  ++errors_.recoveries;
  if (LogsErrors()) FFW_ERROR("%s: Perform error recovery (%d), fc(%d).", Name(), errors_.recoveries, frame_.count);
  RecordDetach();
  buffers_.outputMetadata.Reset();
  buffers_.previousMetadata.Reset();
  BuffersRelease();
  CaptureDataStop(true);
  StatisticsAbandon();
  exposure_.isManualSent = false;  // It may have been on its way to the sensor, which is programmed anew.
  // The receiver is reset between the stop and the restart, when no capture depends on it.
  if (devices_.mipi) devices_.mipi->ErrorRecover();
  CaptureRestart();
}

// Lost sync is cured by the restart alone, without stopping the capture or resetting the receiver
// first.
void CImageCaptureTq6::OutOfSyncErrorRecoverStart() {
  CLogger::Print("%s: Perform error recovery start fc(%d)\n", Name(), frame_.count);
  CaptureRestart();
  // Posted at once: the FRAME_END row of SYNC_RECOVERY has no handler, so the frame countdown
  // isn't used on this path.
  fsm_.Post(IC_EVENT_RECOVERY_DONE);
}

// Shared by both recoveries. It keeps the stream's state, unlike FSMStart, which renews it.
void CImageCaptureTq6::CaptureRestart() {
  frame_.sent = false;
  buffers_.raw.Reset();
  buffers_.rawReference.Reset();
  frame_.recoveryCountdown = kRecoveryFrames;
  MetaBufferGet();
  // Saved because the two start calls below may replace the value meant for the next stream.
  const std::uint32_t rate = handOver_.frameRate;
  CaptureDataStartExecute(0, true);
  StartStreaming();
  handOver_.frameRate = rate;  // A long exposure, which the sensor keeps, slows down this stream and not the next.
}

void CImageCaptureTq6::FakeMipiErrCallBack(std::uint64_t, void* filter) {
  // Only signals the trigger, so the interrupt doesn't run the state machine itself; the error is
  // handled when the trigger is served.
  KS_ISRsignal(static_cast<CImageCaptureTq6*>(filter)->Trigger(IC_TRIGGER_MIPI_ERROR));
}
