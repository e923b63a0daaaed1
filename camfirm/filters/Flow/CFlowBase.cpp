/*
 * Queues the frames that arrive on a flow's input pins per channel and hands them to
 * PrepareIspEngJob, at once and again later if the job was deferred. BufferProcessor and
 * FrameReceive bring a frame in, while SignalProcessor goes through the waiting channels when the
 * trigger semaphore is signalled, for example by the retry timer. The engine's callback only posts
 * a message to the channel's pipe, so a completion reaches the channel as a command. A channel
 * that falls too far behind loses its oldest frame. InitChannelInfoBase must have registered a
 * channel's record before buffers arrive for it.
 */
#include "camfirm/filters/Flow/CFlowBase.h"

#include <algorithm>
#include <cstdio>

#include "camfirm/bases/sMetaData.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/CSignalPool.h"
#include "camfirm/ffw64_rtxc/ffw/CTimerPool.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/filters/Flow/FlowChannel.h"
#include "camfirm/filters/Flow/FlowCommands.h"
#include "camfirm/service/CPipelineDecimationService.h"
#include "camfirm/service/StillLosses.h"

namespace {

constexpr char kLogSource[] = "filters/Flow/CFlowBase";
// Every flow but the one with index 0 starts with this as its drop report level, and so does not
// follow the debug level until DbgLevelSet is called.
constexpr std::uint16_t kAlwaysReport = 200;
constexpr std::uint32_t kDefaultDropGrace = 30;
constexpr std::uint32_t kDropWindow = 256;  // frames
constexpr Ticks kRetryInterval = 33;        // about a frame

// The machine only records the state that the flow's operations test.
#define STATE(state) sCFSMElem::State(state, nullptr, nullptr, #state)
#define ON(event, next) sCFSMElem::Transition(event, next, nullptr, #event, #next)
// Each state is followed by the transitions that leave it. A stop leads back to
// FLOWBASE_STATE_SETUP, either directly or through FLOWBASE_STATE_STOPPING, which ends when the
// jobs have drained or the time is up.
constexpr sCFSMElem mFSMDefinition[] = {
    sCFSMElem::Header(),
    STATE(FLOWBASE_STATE_IDLE),
    ON(FLOWBASE_EVENT_STARTED, FLOWBASE_STATE_STARTED),
    STATE(FLOWBASE_STATE_STARTED),
    ON(FLOWBASE_EVENT_SETUP, FLOWBASE_STATE_SETUP),
    ON(FLOWBASE_EVENT_STOPPED, FLOWBASE_STATE_IDLE),
    STATE(FLOWBASE_STATE_SETUP),
    ON(FLOWBASE_EVENT_START, FLOWBASE_STATE_RUNNING),
    ON(FLOWBASE_EVENT_EXIT, FLOWBASE_STATE_STARTED),
    ON(FLOWBASE_EVENT_STOP, FLOWBASE_STATE_SETUP),
    STATE(FLOWBASE_STATE_RUNNING),
    ON(FLOWBASE_EVENT_STOP_PENDING, FLOWBASE_STATE_STOPPING),
    ON(FLOWBASE_EVENT_STOP, FLOWBASE_STATE_SETUP),
    STATE(FLOWBASE_STATE_STOPPING),
    ON(FLOWBASE_EVENT_JOBS_DRAINED, FLOWBASE_STATE_SETUP),
    ON(FLOWBASE_EVENT_STOP_TIMEOUT, FLOWBASE_STATE_SETUP),
    sCFSMElem::End(),
};
#undef STATE
#undef ON

}  // namespace

constinit std::uint32_t CFlowBase::msFlowCnt = 0;

CFlowBase::CFlowBase(const char* name, CObject* parent, int priority, std::uint64_t channels, std::uint64_t outChannels,
                     std::uint64_t inputPins, std::uint64_t outputPins, std::uint64_t pools)
    : CMultiFilter(name, parent, priority, channels, outChannels, 1, 1, inputPins, outputPins, pools),
      flowIndex_(msFlowCnt++),
      dbgLevels_{DbgLevel(), DbgLevel(), DbgLevel()},
      dropReportLevel_(flowIndex_ ? kAlwaysReport : DbgLevel()),
      trigger_(CSemaphorePool::instance->ObjectAcquire()),
      descriptorPool_(2 * flow::kQueueDepth),
      syncRecQ_(flow::kSyncRecordsMax),
      stillSyncQ_(flow::kQueueDepth),
      syncRecPool_(flow::kSyncRecordsMax),
      stillSyncPool_(flow::kQueueDepth),
      cmdLock_(CResourcePool::instance->ObjectAcquire()),
      retryTimer_(CTimerPool::instance->Acquire()) {
  FFW_ASSERT(channels <= kChannelsMax);
  StillLosses::Watch(trigger_);
  CSignalPool::instance->Acquire();
  ShowCmdSendWarnMsg(false);
}

CFlowBase::~CFlowBase() {
  StillLosses::Unwatch(trigger_);
  runningMask_ = 0;
  StopOutputSync(0);
  CResourcePool::instance->Return(cmdLock_);
  // A timer must be stopped before it goes back to the pool, or it could still signal this flow's
  // trigger after another owner has acquired it.
  KS_stop_timer(retryTimer_);
  CTimerPool::instance->Return(retryTimer_);
  --msFlowCnt;
}

// The record stays the caller's: only its state machine is made here, and UnInitChannelInfoBase
// deletes only that.
void CFlowBase::InitChannelInfoBase(std::uint64_t channel, sChannelInfoBase* record) {
  char name[kNameBytes];
  std::snprintf(name, sizeof name, "FSMCh%d", static_cast<int>(channel));
  record->channel = channel;
  record->fsm = CFSM::instance->Create(mFSMDefinition, name, this, FLOWBASE_STATE_IDLE, 8, 16, kDbgErrors);
  channelInfo_[channel] = record;
}

void CFlowBase::UnInitChannelInfoBase(std::uint64_t channel) {
  CFSM::instance->Delete(std::exchange(channelInfo_[channel], nullptr)->fsm);
}

int CFlowBase::DbgLevelSet(int level) {
  std::ranges::fill(dbgLevels_, level);
  dropReportLevel_ = level;
  return CObject::DbgLevelSet(level);
}

// The lock is held for the whole command, so commands from several tasks run one after another.
int CFlowBase::Cmd(sCIOObjectCmd* command, int timeout) {
  const CResourceLock lock(cmdLock_);
  return CMultiFilter::Cmd(command, timeout);
}

void CFlowBase::Started() {
  for (sChannelInfoBase* channel : Channels()) channel->Post(FLOWBASE_EVENT_STARTED);
}

void CFlowBase::Stopped() {
  for (sChannelInfoBase* channel : Channels()) channel->Post(FLOWBASE_EVENT_STOPPED);
}

void CFlowBase::ChannelStarted(std::uint64_t index) {
  sChannelInfoBase& channel = *channelInfo_[index];
  channel.frameDropped = channel.dropsInWindow = 0;
  channel.dropGrace = kDefaultDropGrace;
}

CPipe* CFlowBase::ChannelOutput(std::uint64_t channel, std::uint64_t pin) const {
  return Output(OutputIndexGet(channel, 0, pin));
}

void CFlowBase::BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t, void* info) {
  sChannelInfoBase& channel = *channelInfo_[PinChannelGet(pin)];
  const sFrameExtraInfo frame = sFrameExtraInfo::From(info);
  DropsReport(channel, frame.frameNumber, count > FlowSlot::kMetaData ? buffers[FlowSlot::kMetaData] : nullptr);
  // The remainder is the pin's role within its channel: with three pins for each channel, pin 7
  // has role 1.
  if (pin % inputPins_.pins == FLOWBASE_INPUT_FRAME) FrameReceive(channel, {buffers, count}, frame);
  if (pin % inputPins_.pins == FLOWBASE_INPUT_SYNC) StillSyncReceive(channel.channel, {buffers, count}, frame);
  // Releases what the receivers have not taken over. A frame that FrameReceive refuses is released
  // here too.
  BuffersRelease({buffers, count});
}

// Drops during the first second of a stream are not reported.
void CFlowBase::DropsReport(sChannelInfoBase& channel, std::uint32_t frameNumber, const CBuffer* metaData) {
  // The rate has eight fractional bits, so 7680 gives 30 frames, one second of the stream.
  if (const auto* meta = BufferRecord<sMetaData>(metaData); meta && frameNumber == 0)
    channel.dropGrace = meta->frameRate >> 8;
  // Only a frame number divisible by 256 closes the window. If frame 512 does not arrive, its
  // drops stay counted until frame 768.
  if (frameNumber % kDropWindow != 0 || channel.dropsInWindow == 0) return;
  if (dropReportLevel_ >= kDbgErrors)
    FLOW_ERROR("flow=%d, ch=%ld seq=%d: %d frames dropped over last 256 frames", flowIndex_, long{channel.channel},
               channel.seqNum, channel.dropsInWindow);
  channel.dropsInWindow = 0;
}

// Takes over the references in `buffers`.
void CFlowBase::FrameReceive(sChannelInfoBase& channel, std::span<CBuffer*> buffers, const sFrameExtraInfo& info) {
  if (channel.frameArrivedSem) KS_signal(channel.frameArrivedSem);
  if (!Accepts(info.pass < kFlowPassesMax, "pass", channel.channel)) return;
  sFlowFrameJob& job = *GetPplInfo(info, channel.channel);
  BuffersAdopt(job.input, buffers);
  if (job.syncRec)
    job.syncRec->buffers[FlowSyncSlot::kMetaData] = job.input[FlowSlot::kMetaData];
  else
    LoneStillReport(job);
  // Passes that give no output enter the queue but not this count, which is the one that
  // IsReadyToPrepare compares with maxQueuedFrames.
  channel.queuedFrames += job.isOutput;
  channel.inFrameQ.Put(&job);

  const ePrepared result = PrepareIspEngJob(channel.channel);
  channel.lastDropped = result == ePrepared::Dropped;
  channel.oppMissed += result == ePrepared::Deferred;
  RetryIfDeferred(result);
  // A queue that is still full after the attempt would have no room for the next frame, so one is
  // dropped now.
  if (channel.inFrameQ.Count() < flow::kQueueDepth) return;

  const std::uint32_t oldest = channel.inFrameQ.Peek()->info.frameNumber;
  DropOldestFrame(channel);
  if (LogsErrors())
    FLOW_ERROR("flow=%d, ch=%d inputFrameBufQ is full (%d,%d), drop frame=%d (%d) %d %d", flowIndex_, channel.channel,
               channel.queuedFrames, static_cast<int>(channel.JobsInEngine() + flow::kQueueDepth), oldest,
               channel.frameDropped, channel.jobPendingCnt, static_cast<int>(JobsInEngine()));
}

void CFlowBase::DropOldestFrame(sChannelInfoBase& channel) {
  DropFrame(*channel.inFrameQ.Get());
  channel.lastDropped = true;
}

std::uint64_t CFlowBase::JobsInEngine() const {
  std::uint64_t jobs = 0;
  for (const sChannelInfoBase* channel : Channels()) jobs += channel->JobsInEngine();
  return jobs;
}

// A channel that is too far behind loses its oldest frame. A long backlog alone is tolerated while the engine is busy,
// because a completion will make room.
bool CFlowBase::IsReadyToPrepare(sChannelInfoBase& channel) {
  if (channel.State() != FLOWBASE_STATE_RUNNING || channel.inFrameQ.IsEmpty()) return false;
  // Only passes without output are waiting. They need a DMA manager in the queue, and no frame is
  // dropped for them.
  if (channel.queuedFrames == 0) return !channel.dmaMgrQ.IsEmpty();
  // With a maxBacklog of 6, six waiting frames cost one frame if the engine is idle. A single job
  // of another channel in the engine is enough to keep them, unless maxQueuedFrames is exceeded.
  const bool stuck = channel.inFrameQ.Count() + channel.JobsInEngine() >= channel.maxBacklog && JobsInEngine() == 0;
  if (channel.queuedFrames > channel.maxQueuedFrames || stuck) DropOldestFrame(channel);
  return true;
}

void CFlowBase::SignalIfFramesWait() {
  if (std::ranges::any_of(Channels(), [](const auto* channel) { return !channel->inFrameQ.IsEmpty(); }))
    KS_signal(trigger_);
}

int CFlowBase::SignalProcessor(SemaphoreId semaphore) {
  if (semaphore != trigger_) {
    ExtraSignalProcessor(semaphore);
    return 0;
  }
  CheckSyncBufferQ();  // a still may wait for one that has been lost
  // The channel is noted before the loop and served after the others, so that it does not get
  // ahead of them.
  const std::uint64_t last = currentChannel_;
  for (const sChannelInfoBase* channel : Channels())
    if (channel->channel != last && !channel->inFrameQ.IsEmpty()) RetryIfDeferred(PrepareIspEngJob(channel->channel));
  if (!channelInfo_[last]->inFrameQ.IsEmpty()) RetryIfDeferred(PrepareIspEngJob(last));
  CheckSyncBufferQ();
  return 0;
}

// The jobs that wait for output buffers can hold all the raw buffers. No frame comes then that would have the flow look
// at them again, and drop one.
void CFlowBase::RetryIfDeferred(ePrepared result) {
  if (result == ePrepared::Deferred) RetryLater();
}

void CFlowBase::RetryLater() {
  // Restarting puts the signal off: after several deferrals it comes one interval after the last.
  // The cyclic period of 0 makes the timer fire once.
  KS_stop_timer(retryTimer_);
  KS_start_timer(retryTimer_, kRetryInterval, 0, trigger_);
}

void CFlowBase::ExtraSignalProcessor(SemaphoreId semaphore) {
  if (LogsErrors()) FLOW_ERROR("unsupported signal=%d\n", static_cast<int>(semaphore));
}

// The tag tells which flow a job belongs to. The result is 1 for another flow's job and 0 for one
// that was handled, and any source but SourceDone is passed on as an abort.
int CFlowBase::IspEngineCallback(void* context, std::uint32_t, eAispInterruptSource source, std::uint32_t,
                                 std::uint32_t tag) {
  auto* self = static_cast<CFlowBase*>(context);
  if (flow::FlowOfTag(tag) != self->flowIndex_) return 1;
  self->SendIspEngJobDoneAck(tag, source != eAispInterruptSource::SourceDone);
  return 0;
}

// It may run outside the flow's task, so it reads no channel record.
void CFlowBase::SendIspEngJobDoneAck(std::uint32_t tag, bool aborted) {
  const std::uint32_t channel = flow::ChannelOfTag(tag);
  const ffwMsg message = CChannelCmd::Message(channel, FlowCmd::JobDone{tag, aborted});
  CPipe* pipe = Input(inputPins_.Index(channel, 0, FLOWBASE_INPUT_JOB_ACK));
  // The timeout of 0 keeps the post from waiting for room. When it fails the message is lost and
  // at most logged, and a missing pipe is passed over silently.
  if (pipe && pipe->Post(&message, 0) != 0 && LogsErrors())
    FLOW_ERROR("IspEngine Job Ack queue is overflowed for ch=%d", channel);
}

bool CFlowBase::ShouldOutputPreivewStrm(std::uint64_t channel, std::uint32_t frameNumber, float rate) {
  CPipelineDecimationService* service = CPipelineDecimationService::instance;
  float ratio;
  int index = -1, group = -1;
  // Without the service every preview frame is output. ratio, index and group only fill the call's
  // parameters and are not read afterwards.
  return !service || service->IsSlotReadyToRun(CPipelineDecimationService::kPreview, 0, frameNumber, ratio, index, rate,
                                               group, channel);
}

int CFlowBase::Info() const {
  CMultiFilter::Info();
  for (const sChannelInfoBase* channel : Channels()) {
    // UnInitChannelInfoBase leaves a null slot behind.
    if (!channel) continue;
    const auto count = [](const auto& queue) { return static_cast<int>(queue.Count()); };
    outputter_("flow=%d,ch=%d,inFrameQSize=%d,ispJobQSize=%d,pplInfoQSize=%d, dmaMgrQSize=%d\n", flowIndex_,
               channel->channel, count(channel->inFrameQ), count(channel->ispJobQ), count(channel->pplInfoQ),
               count(channel->dmaMgrQ));
    outputter_("seqNum=%d, jobDoneCnt=%d, jobPendingCnt=%d, frameDropped=%d\n", channel->seqNum, channel->jobDoneCnt,
               channel->jobPendingCnt, channel->frameDropped);
    CFSM::instance->Log(channel->fsm, outputter_);
  }
  return 0;
}
