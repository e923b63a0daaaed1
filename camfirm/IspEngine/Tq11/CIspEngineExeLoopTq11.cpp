#include "camfirm/IspEngine/Tq11/CIspEngineExeLoopTq11.h"

#include <algorithm>
#include <new>

#include "camfirm/IspEngine/CIspEngineClient.h"
#include "camfirm/IspEngine/EngineMessage.h"
#include "camfirm/IspEngine/Tq11/CIspEngineServerTq11.h"
#include "camfirm/IspEngine/Tq11/CIspFDRegConfigTq11.h"
#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"
#include "camfirm/IspEngine/Tq11/CIspHwResourceServiceTq11.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/ffw64_rtxc/ffw/TriggerSemaphore.h"

namespace {

using ConnectionUse = CIspEngineServerTq11::ConnectionUse;

constexpr char kLogSource[] = "IspEngine/Tq11/CIspEngineExeLoopTq11";

constexpr std::uint64_t kStackBytes = 4096;
constexpr std::uint64_t kEvents = 100;
constexpr std::uint32_t kChainQueueTurns = 3;

// Each source can have a job in both banks. If the server had to wait for room here while this task waits for room in
// the server's pipe of bank updates, neither would go on.
constexpr int kJobsCommittedMax = kIspBanks * kEngineSources;

// The order in which the slots of one event complete.
constexpr std::uint8_t kCompletionOrder[kEngineSources] = {0,  1,  2,  3,  4,  5,  6,  7,  8,  12, 13, 14, 15, 16, 9,
                                                           10, 11, 17, 18, 19, 20, 21, 22, 23, 24, 25, 26, 27, 28};

// What the client of an aborted job is told.
eAispInterruptSource AbortSource(eDataSource source) {
  const std::uint32_t slot = Number(source) - kFirstEngineSource;
  return CIspEngineClient::kJobEnds[(slot >= 9 && slot <= 11) || slot == 17 ? 2 : 1];
}

void ResultsRead(const _sIspRequest& request) {
  if (request.image->IsOperation()) return request.image->ReadAllResultFromHW(request.bank, request.resultContext);
  for (const std::uint8_t section : request.sections) {
    request.image->ReadResultFromHW(section, request.bank);
    if (section == IspSection::FaceDetection && request.fdImage)
      request.fdImage->ReadResultFromHW(CIspFDRegConfig::kJobSection, request.bank);
  }
}

void Notify(const ConnectionUse& client, const _sIspRequest& request, eAispInterruptSource source, std::uint32_t bits) {
  if (client.connection && client.connection->interrupt)
    client.connection->interrupt(client.connection->context, source, bits, request.job, request.tag);
}

}  // namespace

CIspEngineExeLoopTq11::CIspEngineExeLoopTq11(const char* name, CObject* parent, int priority,
                                             CIspEngineServerTq11& server, CIspHwResourceServiceTq11& resources,
                                             std::uint32_t rows, std::uint32_t columns, std::uint32_t depth)
    : CIspEngineExeLoop(name, parent, priority, rows, columns, depth),
      server_(server),
      resources_(resources),
      items_(itemCount_, sizeof(Item), alignof(Item)),
      queues_(rows * columns, itemCount_),
      events_(name, this, kEvents),
      pipe_("CIspEngineExeLoopTq11Pipe", this, kJobsCommittedMax) {
  for (SemaphoreId& trigger : triggers_) {
    trigger = TriggerAcquire();
  }
  user_ = resources_.RegisterOneUser(
      {.tag = UserTag("EXEC"), .eventSemaphore = triggers_[kEventTrigger], .events = &events_});
  Spawn(kStackBytes, kTriggers, triggers_, false);
  BindInput(0, &pipe_);
  Start();
}

CIspEngineExeLoopTq11::~CIspEngineExeLoopTq11() {
  resources_.UnRegisterOneUser(user_);
  Stop();
  BindInput(0, nullptr);
}

int CIspEngineExeLoopTq11::Info() const {
  CIspEngineExeLoop::Info();
  outputter_("  out = %zu, avail = %zu\n", itemCount_ - items_.Count(), items_.Count());
  for (std::uint32_t i = 0; i < kEngineSources; ++i) {
    const _sIspRequest& request = slots_[i].item.request;
    if (slots_[i].busy) outputter_("  No %u source, bank = %u %u \n", i, Number(request.source), request.bank);
  }
  return 0;
}

int CIspEngineExeLoopTq11::SendHWRequest(const _sIspRequest& request) {
  void* item = nullptr;
  {
    const CResourceLock locked(lock_);
    item = items_.Get();
  }
  return item ? EngineMessagePost(pipe_, messagesDelivered_++, new (item) Item{request, server_.Resets()}) : kFailed;
}

// Starting

void CIspEngineExeLoopTq11::DataProcessor(std::uint64_t, std::uint64_t, void* data) {
  Item* item = EngineMessageRead<Item*>(data);
  item->arrived = IspTimeCodeGet();
  const std::uint32_t queue = item->request.column + columns_ * item->request.row;
  if (queues_.Head(queue) || !TryStart(item)) queues_.Append(queue, item);
}

// Returns false if the item has to wait. Otherwise it has gone back to its pool, and its slot is busy unless the job
// was dropped or aborted.
bool CIspEngineExeLoopTq11::TryStart(Item* item) {
  const _sIspRequest& request = item->request;
  if (item->resets != server_.Resets()) {
    JobAbort(request);
  } else {
    Slot& slot = SlotOf(request.source);
    // A source without a section of its own is not excluded by the holds.
    if (slot.busy || !resources_.ExecutionHold(request.sections, user_, eHoldMode::Notify)) return false;
    item->started = IspTimeCodeGet();
    if (const ConnectionUse client(server_, request); client.connection && request.image) {
      SourceStart(request);
      slot = {true, *item};
    }
    if (!slot.busy) {
      resources_.ExecutionRelease(request.sections, user_);
      server_.SendRegisterBankUpdate(request.sections, request.bank);
    }
  }
  const CResourceLock locked(lock_);
  items_.Return(item);
  return true;
}

// Writes the few registers that could not be committed while another job was using the same blocks, and starts the job.
void CIspEngineExeLoopTq11::SourceStart(const _sIspRequest& request) {
  const eRegisterBank bank{request.bank};
  resources_.DataDestinationConfig(user_, request.source, eDataDestination::None, bank);
  for (const std::uint8_t section : request.sections) {
    CIspHWRegConfigTq11::Bank(request.bank).HWCriticalPathCopy(request.image, section);
    request.image->WritePipeSelToHW(section, request.bank);
    if (const eDataDestination destination = DestinationOf(section); destination != eDataDestination::None)
      resources_.DataDestinationConfig(user_, request.source, destination, bank);
    if (section == IspSection::FaceDetection && request.fdImage)
      CIspFDRegConfig::pHWBank[request.bank]->CopySectionFrom(request.fdImage, CIspFDRegConfig::kJobSection,
                                                              kCopyControl);
  }
  resources_.SourceGo(user_, request.source, bank);
}

// A dropped job uses up no turn: it brings no completion that would give its queue the next one.
void CIspEngineExeLoopTq11::WaitingItemsStart() {
  for (std::uint32_t queue = 0; queue < queues_.Count(); ++queue) {
    std::uint32_t turns = queue == kChainQueue ? kChainQueueTurns : 1;
    while (Item* head = turns ? queues_.Head(queue) : nullptr) {
      const Slot& slot = SlotOf(head->request.source);
      if (!TryStart(head)) break;
      queues_.Pop(queue);
      if (slot.busy) --turns;
    }
  }
}

// Completing

int CIspEngineExeLoopTq11::SignalProcessor(SemaphoreId trigger) {
  const auto index = static_cast<std::uint32_t>(std::ranges::find(triggers_, trigger) - triggers_);
  if (index < kAbortTriggers) {
    SlotAbort(index);
    WaitingItemsStart();
  }
  EventsServe();
  if (index == kAbandonedTrigger) {
    if (std::ranges::any_of(slots_, [this](const Slot& slot) { return MustEnd(slot); })) AllJobsAbort();
    KS_signal(abandonedEnded_);
  }
  return 0;
}

void CIspEngineExeLoopTq11::EventsServe() {
  for (Event event; events_.Read(&event);)
    if (event.source == Number(eAispInterruptSource::SourceDone) && SourceDoneHandler(event)) WaitingItemsStart();
}

// Returns true if a job has completed.
bool CIspEngineExeLoopTq11::SourceDoneHandler(const Event& event) {
  bool completed = false;
  for (const std::uint8_t slot : kCompletionOrder)
    if (event.causes >> slot & 1) completed |= HandleOneSourceDone(slot, event);
  return completed;
}

bool CIspEngineExeLoopTq11::HandleOneSourceDone(std::uint32_t index, const Event& event) {
  Slot& slot = slots_[index];
  const _sIspRequest& request = slot.item.request;
  if (!slot.busy) return false;
  slot.item.done = IspTimeCodeGet();
  resources_.ExecutionRelease(request.sections, user_);
  if (const ConnectionUse client(server_, request); client.connection) {
    ResultsRead(request);
    Notify(client, request, eAispInterruptSource::SourceDone, event.causes);
  }
  slot.busy = false;
  slot.item.reported = IspTimeCodeGet();
  server_.SendRegisterBankUpdate(request.sections, request.bank);
  return true;
}

void CIspEngineExeLoopTq11::SlotAbort(std::uint32_t index) {
  Slot& slot = slots_[index];
  if (!slot.busy) return;
  resources_.ExecutionRelease(slot.item.request.sections, user_);
  slot.busy = false;
  JobAbort(slot.item.request);
}

void CIspEngineExeLoopTq11::JobAbort(const _sIspRequest& request) {
  Notify(ConnectionUse(server_, request), request, AbortSource(request.source), 0);
  server_.SendRegisterBankUpdate(request.sections, request.bank);
}

// Abandoned jobs

void CIspEngineExeLoopTq11::AbandonedJobsEnd() {
  const CResourceLock locked(abandonLock_);
  KS_signal(triggers_[kAbandonedTrigger]);
  KS_wait(abandonedEnded_);
}

// A job takes milliseconds. One that has run for a second holds up all others, though its client may not know yet.
bool CIspEngineExeLoopTq11::MustEnd(const Slot& slot) const {
  if (!slot.busy) return false;
  const bool isStuck = IspTimeCodeGet() - slot.item.started > IspTimestampFrequency();
  return isStuck || !ConnectionUse(server_, slot.item.request).connection;
}

void CIspEngineExeLoopTq11::AllJobsAbort() {
  if (LogsErrors()) FFW_ERROR("%s: a job doesn't end, the ISP's blocks are reset", Name());
  server_.BlocksReset();
  for (Event event; events_.Read(&event);) {  // The results of a job that had ended by then are lost, too.
  }
  for (std::uint32_t slot = 0; slot < kEngineSources; ++slot) SlotAbort(slot);
  WaitingItemsStart();
}
