#include "camfirm/filters/FESTAT/CFEStatTq6.h"

#include <algorithm>
#include <utility>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/drivers/FE/CConfigDrv.h"
#include "camfirm/drivers/FE/CFEStatsDrvTq11.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CMsgQueue.h"
#include "camfirm/ffw64_rtxc/ffw/CPool.h"
#include "camfirm/ffw64_rtxc/ffw/CTimerPool.h"
#include "camfirm/ffw64_rtxc/ffw/CTypedFifo.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/ffw64_rtxc/ffw/TriggerSemaphore.h"
#include "camfirm/filters/FESTAT/Command.h"
#include "camfirm/service/RoiRecords.h"

constexpr char kLogSource[] = "filters/FESTAT/CFEStatTq6";

using namespace festat;

namespace {

constexpr std::uint64_t kStackBytes = 6144;
constexpr Ticks kStopTimeout = 250;
constexpr int kInputsQueuedMax = 8;
constexpr std::uint32_t kIdleShadingStride = 128;

// The interrupt sources of unit 0; those of unit 1 are one higher.
constexpr std::uint32_t kInterrupts[] = {32, 34, 26, 24, 30, 44, 46, 14};

}  // namespace

enum CFEStatTq6::eState : int {
  kCreated,
  kIdle,
  kConfigured,
  kReady,
  kOneFrame,
  kTwoFrames,
  kStoppingOneFrame,
  kStoppingTwoFrames
};

enum CFEStatTq6::eEvent : int {
  kEventReset = 0,
  kEventStart = 3,
  kEventStop,
  kEventCommand,
  kEventInput = 7,
  kEventProgramNext,
  kEventAE,
  kEventAWB,
  kEventAF,
  kEventLTM,
  kEventHR,
  kEventCompleted,
  kEventAllTransferred,
  kEventTearDown,
  kEventHwReset,
};

struct CFEStatTq6::Queues : ffwAllocated {
  explicit Queues(std::uint64_t depth)
      : commands(static_cast<int>(depth), sizeof(Command), alignof(Command)), apply(depth), parked(depth) {}

  CPool commands;
  CTypedFifo<Command> apply;
  CTypedFifo<Command> parked;  // sent without the apply flag; they run behind the others
  CPool lists{kInputsQueuedMax, sizeof(CMsgQueue::sEntry), alignof(CMsgQueue::sEntry)};
  CMsgQueue input{&lists, nullptr, kInputsQueuedMax};
};

template <void (CFEStatTq6::*function)()>
int CFEStatTq6::Action(void* filter) {
  (static_cast<CFEStatTq6*>(filter)->*function)();
  return 0;
}

template <void (CFEStatTq6::*function)()>
int CFEStatTq6::Entry(void* filter, int) {
  return Action<function>(filter);
}

template <eCategory category>
void CFEStatTq6::EventStatCollectedStopping() {
  progress_.completedCategories |= Bit(category);
}

#define ON(event, next, function) sCFSMElem::Transition(event, next, Action<&CFEStatTq6::function>)
#define COLLECTING(state)                                                                                              \
  sCFSMElem::State(state, Entry<&CFEStatTq6::WaitForStats>), ON(kEventCommand, state, EventCmd),                       \
      ON(kEventAE, state, AEStatsProcess), ON(kEventAWB, state, AWBStatsProcess), ON(kEventAF, state, AFStatsProcess), \
      ON(kEventLTM, state, LTMStatsProcess), ON(kEventHR, state, HDRStatsProcess),                                     \
      ON(kEventAllTransferred, state, EventAllStatCollected)
#define STOPPING(state)                                                                                             \
  sCFSMElem::State(state, Entry<&CFEStatTq6::WaitForStats>), ON(kEventInput, state, FlushCommandQueues),            \
      ON(kEventAE, state, EventStatCollectedStopping<kAE>), ON(kEventAWB, state, EventStatCollectedStopping<kAWB>), \
      ON(kEventAF, state, EventStatCollectedStopping<kAF>), ON(kEventLTM, state, EventStatCollectedStopping<kLTM>), \
      ON(kEventHR, state, EventStatCollectedStopping<kHR>), ON(kEventAllTransferred, state, EventAllStatCollected)

constinit const sCFSMElem CFEStatTq6::statsFSMDefinition[] = {
    sCFSMElem::Header(),
    sCFSMElem::State(kCreated),
    ON(kEventReset, kIdle, EventReset),

    sCFSMElem::State(kIdle),
    ON(kEventCommand, kConfigured, EventCmdStopped),
    ON(kEventStart, kReady, EventStart),
    sCFSMElem::Transition(kEventReset, kIdle),
    sCFSMElem::Transition(kEventTearDown, kCreated),

    sCFSMElem::State(kConfigured),
    ON(kEventCommand, kConfigured, EventCmdStopped),
    ON(kEventStart, kReady, EventStart),
    ON(kEventHwReset, kConfigured, EventHwReset),
    ON(kEventReset, kIdle, EventReset),
    sCFSMElem::Transition(kEventTearDown, kCreated),

    sCFSMElem::State(kReady, Entry<&CFEStatTq6::Ready>),
    ON(kEventCommand, kReady, EventCmd),
    ON(kEventStop, kConfigured, EventStopInReady),
    ON(kEventInput, kOneFrame, InputProcess),

    COLLECTING(kOneFrame),
    ON(kEventInput, kOneFrame, EventInputQueue),
    ON(kEventProgramNext, kTwoFrames, InputProcessNext),
    ON(kEventCompleted, kReady, ProcessCompleted),
    ON(kEventStop, kStoppingOneFrame, EventStopping),

    COLLECTING(kTwoFrames),
    sCFSMElem::Transition(kEventInput, kTwoFrames),
    ON(kEventCompleted, kOneFrame, ProcessCompletedToNext),
    ON(kEventStop, kStoppingTwoFrames, EventStopping),

    STOPPING(kStoppingOneFrame),
    ON(kEventCompleted, kConfigured, EventStop),

    STOPPING(kStoppingTwoFrames),
    ON(kEventCompleted, kStoppingOneFrame, ProcessCompletedToNext),
    sCFSMElem::End(),
};

#undef STOPPING
#undef COLLECTING
#undef ON

sMetaData& FrameSlot::Meta() const { return *BufferRecord<sMetaData>(buffers[ICStatSlot::kMetaData]); }
HostMetaData FrameSlot::Host() const { return HostMetaDataOf(buffers[ICStatSlot::kHostMetaData]); }

bool FrameSlot::IsFromMemory() const {
  return buffers[ICStatSlot::kImage] && Meta().rawPixelInfo.frameOrigin == sRawPixelInfo::kOriginMemory;
}

void CFEStatTq6::Initialization() {
  constexpr std::uint32_t kEventRing = 8, kFsmSpare = 128;
  constexpr std::uint16_t kLocalHistBins = 32;
  queues_ = new Queues(queueDepth_);
  header_ = static_cast<_FE_3A_Stats_Tq11*>(_ffwCalloc(1, sizeof *header_));
  faces_ = static_cast<_sROIInfoNode*>(_ffwCalloc(1, sizeof *faces_));
  stopTimer_ = CTimerPool::instance->Acquire();
  char name[kNameBytes];
  fsm_ = CFSM::instance->Create(statsFSMDefinition, NameAppend(name, "FSM"), this, kCreated, kEventRing, kFsmSpare,
                                kDbgErrors);
  FFW_ASSERT(queues_ && header_ && faces_ && stopTimer_ && fsm_);
  header_->localHistBins = kLocalHistBins;
  header_->scaleX = header_->scaleY = kUnitScale;
  faceFocus_.source = channel_;
  for (SemaphoreId& trigger : triggers_) {
    trigger = TriggerAcquire();
  }
  Spawn(kStackBytes, kTriggers, triggers_, true);
  Setup();
}

void CFEStatTq6::Shutdown() {
  Stop();
  TearDown();
}

CFEStatTq6::~CFEStatTq6() {
  if (!queues_) return;
  FlushCommandQueues();
  delete queues_;
  _ffwFree(header_);
  _ffwFree(faces_);
  CTimerPool::instance->Return(stopTimer_);
  CFSM::instance->Delete(fsm_);
}

void CFEStatTq6::Post(eEvent event) { CFSM::instance->PostCallback(fsm_, event, nullptr); }
void CFEStatTq6::ResetPost() { Post(kEventReset); }
int CFEStatTq6::State() const { return CFSM::instance->Get(fsm_); }
bool CFEStatTq6::IsStreaming() const { return State() >= kReady && State() <= kTwoFrames; }
bool CFEStatTq6::IsLinked() const { return CSystemConfigurator::instance->MasterSlaveMaskGet() >> channel_ & 1; }

// What the framework delivers.

int CFEStatTq6::SetupExecute() {
  Post(kEventReset);
  return 0;
}

int CFEStatTq6::TearDownExecute() {
  Post(kEventTearDown);
  return 0;
}

void CFEStatTq6::Started() {
  std::ranges::fill(progress_.collected, 0);
  firstFrame_ = true;
  Post(kEventStart);
}

void CFEStatTq6::Stopped() {
  HistogramCaptureEnd(kFailed);
  Post(kEventStop);
  wasStatisticsMaster_ = false;
  afterStop_ = true;
}

int CFEStatTq6::CmdProcessor(std::int32_t, std::uint64_t, std::uint64_t, void* data) {
  const CFilterCmd message(data);
  const Command received = message.Get<Message<eCmd{}>>().value;  // they differ in their numbers only
  if (message.Now()) {
    received.Run(*this);
    return 0;
  }

  void* item = queues_->commands.Get();
  if (!item) return 0;
  newCommand_ = ::new (item) Command(received);
  void* table = received.table.bytes ? _ffwCalloc(1, received.table.bytes) : nullptr;
  newCommand_->table.data = table;
  if (table) std::memcpy(table, received.table.data, received.table.bytes);
  if (table || !received.table.bytes) Post(kEventCommand);
  if (newCommand_) CommandFree(std::exchange(newCommand_, nullptr));  // the state machine has refused it
  return 0;
}

// A list without buffers is capture's notice that it has given up waiting for the frame to be programmed.
void CFEStatTq6::BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                                 void* context) {
  const std::span list(buffers, count);
  if (pin != 0 || count <= ICStatSlot::kMetaData || !BufferRecord<sMetaData>(list[ICStatSlot::kMetaData])) {
    BuffersRelease(list);
    driver_->RegDump();
    return;
  }
  if (queues_->input.Put(pin, count, buffers, contextLength, context) != 0) {
    if (LogsErrors()) FFW_ERROR("%s: Buffer reference cannot be put to the queue!\n", Name());
    BuffersRelease(list);
    return;
  }
  Post(kEventInput);
}

// Capture's word that its stream has broken off in the middle of a frame and begins anew.
void CFEStatTq6::DataProcessor(std::uint64_t, std::uint64_t, void*) { FramesAbandon(); }

int CFEStatTq6::SignalProcessor(SemaphoreId semaphore) {
  const std::uint32_t trigger = std::ranges::find(triggers_, semaphore) - triggers_;
  if (trigger == kTriggerStopTimer)
    StopTimeout();
  else if (trigger == kTriggerAll)
    Post(kEventAllTransferred);
  else if (trigger >= kTriggerCategory0 && trigger < kTriggerAll)
    Post(static_cast<eEvent>(kEventAE + (trigger - kTriggerCategory0)));
  return 0;
}

// Commands.

void CFEStatTq6::CommandFree(Command* command) {
  if (command->table.data) _ffwFree(const_cast<void*>(command->table.data));
  queues_->commands.Return(command);
}

void CFEStatTq6::EventCmd() {
  Command* command = std::exchange(newCommand_, nullptr);
  (command->timing == Command::Timing::Apply ? queues_->apply : queues_->parked).Put(command);
}

void CFEStatTq6::EventCmdStopped() {
  Command* command = std::exchange(newCommand_, nullptr);
  command->Run(*this);
  CommandFree(command);
}

bool CFEStatTq6::CommandProcess() {
  const bool any = !queues_->apply.IsEmpty() || !queues_->parked.IsEmpty();
  for (CTypedFifo<Command>* queue : {&queues_->apply, &queues_->parked}) {
    while (Command* command = queue->Get()) {
      command->Run(*this);
      CommandFree(command);
    }
  }
  return any;
}

void CFEStatTq6::FlushCommandQueues() {
  for (CTypedFifo<Command>* queue : {&queues_->apply, &queues_->parked})
    while (Command* command = queue->Get()) CommandFree(command);
  InputsDrop();
}

void CFEStatTq6::InputsDrop() {
  for (FrameSlot dropped; InputTake(dropped);) dropped = {};
}

void CFEStatTq6::HistogramCaptureEnd(int result) {
  if (!histogramCapture_.histogram) return;
  *histogramCapture_.result = result;
  KS_signal(std::exchange(histogramCapture_, {}).done);
}

// The frame cycle.

// Tells whether the slot holds a frame afterwards.
bool CFEStatTq6::InputTake(FrameSlot& slot) {
  if (slot.InUse()) return true;
  CMsgQueue::sEntry* entry = queues_->input.GetBuffRef();
  if (!entry) return false;
  const std::span list(entry->buffers, entry->second);
  BuffersAdopt(slot.buffers, list);
  BuffersRelease(list);
  slot.info = sFrameExtraInfo::From(entry->contextLength >= sizeof slot.info ? entry->context : nullptr);
  queues_->lists.Return(entry);
  return true;
}

void CFEStatTq6::Ready() {
  if (InputTake(current_)) Post(kEventInput);
}

void CFEStatTq6::WaitForStats() {
  const bool complete = (progress_.expectedCategories & ~progress_.completedCategories) == 0;
  if (complete && !progress_.awaitsSecondPass) Post(kEventCompleted);
}

void CFEStatTq6::InputProcess() {
  if (std::exchange(firstFrame_, false)) StatHdrBufferFill();
  InputTake(current_);
  InputProcessCommon(current_);
  ConfigRTDMAs(current_);
  MeasurementBegin();
  MemoryInputStart(current_);
}

void CFEStatTq6::EventInputQueue() {
  if (bankMode_ != BANK_OP_SINGLE) Post(kEventProgramNext);
}

void CFEStatTq6::InputProcessNext() {
  InputTake(next_);
  InputProcessCommon(next_);
  MemoryInputStart(next_);
  BankSelect(current_);
}

// A frame that found no room for its statistics expects nothing, and so completes at once.
void CFEStatTq6::MeasurementBegin() {
  progress_.passes = 0;
  progress_.awaitsSecondPass = current_.address && current_.Meta().statsTwoPass;
  if (!current_.address) {
    std::ranges::fill(progress_.expected, 0);
    progress_.expectedCategories = 0;
    return;
  }
  StatInterruptSelect();
  OutputPrepare();
}

void CFEStatTq6::FramePost(eCFEStatOutput output, CBuffer* hostMetaData) {
  BuffersPost(output,
              {current_.statistics, current_.buffers[ICStatSlot::kMetaData], hostMetaData,
               current_.buffers[ICStatSlot::kShading]},
              current_.info);
}

// Without a buffer of their own, the statistics are in the host's metadata.
CBuffer* CFEStatTq6::SharedStatistics() const {
  return current_.statistics ? nullptr : current_.buffers[ICStatSlot::kHostMetaData].Get();
}

void CFEStatTq6::LTMStatsProcess() {
  progress_.completedCategories |= Bit(kLTM);
  if (!Output(CFESTAT_OUTPUT_LSC)) return;
  TracePoint(KTRACE_EVENT_COLLECTED_LSC);
  BuffersPost(CFESTAT_OUTPUT_LSC, {current_.statistics, current_.buffers[ICStatSlot::kMetaData], SharedStatistics()},
              current_.info);
}

void CFEStatTq6::HDRStatsProcess() {
  progress_.completedCategories |= Bit(kHR);
  if (!Output(CFESTAT_OUTPUT_HDR)) return;
  TracePoint(KTRACE_EVENT_COLLECTED_HR);
  FramePost(CFESTAT_OUTPUT_HDR, current_.buffers[ICStatSlot::kHostMetaData]);
}

void CFEStatTq6::TransfersStop() {
  driver_->TileMiscStatDMAOutputEnable(false);
  driver_->AFTileDMAOutputEnable(false);
  driver_->ThumbnailDMATransfer(nullptr, 0);
  driver_->LocalHistogramDMATransfer(nullptr, 0);
  driver_->FPNSDMATransfer(nullptr);
}

void CFEStatTq6::EventAllStatCollected() {
  constexpr std::uint32_t kPair = 2;
  TransfersStop();
  progress_.completedCategories |= Bit(kAll);
  UpdateLocalHistogram();
  afterStop_ = false;
  if (++progress_.passes > 1) progress_.awaitsSecondPass = false;
  if (IsLinked() && HasDenseGrid() && current_.Meta().ChannelsInSync() == kPair)
    BuffersPost(CFESTAT_OUTPUT_FOD, {current_.statistics, current_.buffers[ICStatSlot::kMetaData], SharedStatistics()},
                current_.info);
}

void CFEStatTq6::ProcessCompleted() {
  if (current_.IsFromMemory()) {
    const eRegisterBank bank = current_.info.bank ? eRegisterBank::Bank1 : eRegisterBank::Bank0;
    CConfigDrv::Instance()->DataDestinationConfig(MemorySource(), eDataDestination::None, bank);
    CConfigDrv::Instance()->SourceGo(MemorySource(), bank);
    driver_->DMASrcGet()->Enable(false);
  }
  driver_->LSCDrvGet()->LSCTableSet(nullptr, kIdleShadingStride);
  progress_.completedCategories = 0;
  driver_->DMADstGet()->Enable(false);
  current_ = std::exchange(next_, {});
}

void CFEStatTq6::ProcessCompletedToNext() {
  ProcessCompleted();
  BankSelect(current_);
  MeasurementBegin();
  if (queues_->input.Count() != 0) Post(kEventInput);  // a list that came while both banks were in use
}

// The frames in work will never be measured, so nobody gets statistics of them.
void CFEStatTq6::FramesAbandon() {
  const auto isBusy = [this] { return State() == kOneFrame || State() == kTwoFrames; };
  if (!isBusy()) return;
  InputsDrop();
  TransfersStop();
  while (isBusy()) Post(kEventCompleted);
  std::ranges::fill(progress_.collected, 0);
  EventHwReset();
}

// Start, stop and reset.

void CFEStatTq6::EventStart() {
  std::ranges::fill(progress_.expected, 0);
  frameCount_ = 0;
  InterruptsUnmask();
}

void CFEStatTq6::EventStopInReady() {
  InterruptsMask();
  if (inputMode_ == STREAMING_DMA)
    CConfigDrv::Instance()->DataDestinationConfig(MemorySource(), eDataDestination::None, eRegisterBank::Bank0);
  FlushCommandQueues();
}

void CFEStatTq6::EventStopping() {
  const bool isLost = current_.suspensions != CFEStatsDrv::suspensions;
  KS_start_timer(stopTimer_, isLost ? 1 : kStopTimeout, 0, triggers_[kTriggerStopTimer]);
  CmdDeferringRequest();
}

void CFEStatTq6::EventStop() {
  KS_stop_timer(stopTimer_);
  ProcessCompleted();
  EventStopInReady();
  CmdAcknowledge();
}

// The events run as they are posted, so each frame in work is forced to its end in turn.
void CFEStatTq6::StopTimeout() {
  const auto stopping = [this] { return State() == kStoppingOneFrame || State() == kStoppingTwoFrames; };
  if (!stopping()) return;
  if (LogsErrors()) FFW_ERROR("%s: FEStat HW timeout, forcing stop %d fc %d", Name(), State(), frameCount_);
  driver_->RegDump();
  while (stopping()) {
    const int state = State();
    Post(kEventAllTransferred);
    if (State() == state) Post(kEventCompleted);
  }
  Post(kEventHwReset);
  Post(kEventReset);
}

void CFEStatTq6::EventReset() {
  HistogramCaptureEnd(kFailed);
  progress_ = {};
  outputConfig_ = {};
  levels_ = {};
  focusBase_ = {};
}

void CFEStatTq6::EventHwReset() { driver_->ProcBlockReset(static_cast<int>(channel_)); }

void CFEStatTq6::InterruptsMask() {
  for (std::uint32_t source : kInterrupts) CConfigDrv::Instance()->Mask(eAispInterruptSource{source + unit_});
}

void CFEStatTq6::InterruptsUnmask() {
  for (std::uint32_t source : kInterrupts) CConfigDrv::Instance()->Unmask(eAispInterruptSource{source + unit_});
}
