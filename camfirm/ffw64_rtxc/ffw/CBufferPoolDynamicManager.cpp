#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDynamicManager.h"

#include <algorithm>

#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDynamic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/CTaskPool.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"

namespace {

constexpr char kLogSource[] = "ffw64_rtxc/ffw/CBufferPoolDynamicManager";
constexpr std::uint64_t kStack = 768;
constexpr std::uint32_t kProcessed = 0x8000'0000;  // second words
constexpr std::uint32_t kUndelivered = 0x3000'0000;
constexpr std::uint64_t kFailed = ~std::uint64_t{0};

}  // namespace

struct CBufferPoolDynamicManager::Command : RTXCMSG {
  eCommand code;
  std::uint64_t index;
  std::uint64_t value;  // the argument, then the result
};

CBufferPoolDynamicManager::CBufferPoolDynamicManager(const char* name, CObject* parent, int priority,
                                                     CChannelManager* h2t, std::uint64_t h2tIndex, CChannelManager* t2h,
                                                     std::uint64_t t2hIndex, std::uint64_t pools,
                                                     bool fillEmptyDescriptors)
    : CObject(name, parent),
      messages_(this, t2h, t2hIndex),
      commandLock_(CResourcePool::instance->ObjectAcquire()),
      fillEmptyDescriptors_(fillEmptyDescriptors),
      lending_(h2t, h2tIndex),
      pools_(new Pool[pools]),
      poolTot_(pools_ ? pools : 0),
      priority_(priority),
      mailbox_(CMailboxPool::instance->ObjectAcquire()) {
  for (SemaphoreId* semaphore : {&done_, &commanded_, &lent_, &returned_}) {
    *semaphore = CSemaphorePool::instance->ObjectAcquire();
    KS_pend(*semaphore);
  }
  KS_defres(commandLock_, 1);
  KS_defmboxsema(mailbox_, commanded_);
}

CBufferPoolDynamicManager::~CBufferPoolDynamicManager() {
  KS_defmboxsema(mailbox_, 0);
  for (const SemaphoreId semaphore : {done_, commanded_, lent_, returned_}) CSemaphorePool::instance->Return(semaphore);
  CResourcePool::instance->Return(commandLock_);
  CMailboxPool::instance->Return(mailbox_);
  delete[] pools_;
}

void CBufferPoolDynamicManager::Start() {
  task_ = CTaskPool::instance->Spawn(Name(), priority_, kStack, TaskEntry, this, true);
  if (task_) KS_wait(done_);
}

void CBufferPoolDynamicManager::End() {
  if (!task_) return;
  Run(eCommand::Exit, 0, 0);
  while (CTaskPool::instance->IsAlive(task_)) KS_delay(0, 1);
  task_ = 0;
}

void CBufferPoolDynamicManager::TaskEntry() {
  static_cast<CBufferPoolDynamicManager*>(KS_inqtask_arg(0))->Task();
  CTaskPool::instance->Terminate(0);
}

void CBufferPoolDynamicManager::Task() {
  lending_.Register(lent_);
  messages_.channel.Register(returned_);
  running_ = true;
  KS_signal(done_);
  const SemaphoreId awaited[] = {lent_, returned_, commanded_, 0};
  while (running_) {
    Serve(KS_waitm(awaited));
    PlaceWaiting();
  }
  messages_.channel.Unregister();
  lending_.Unregister();
}

void CBufferPoolDynamicManager::Serve(SemaphoreId semaphore) {
  if (semaphore == lent_) ProcessLent();
  if (semaphore == returned_) messages_.Collect();
  if (semaphore != commanded_) return;
  auto* command = static_cast<Command*>(KS_receive(mailbox_));
  if (!command) return;
  ++commands_;
  command->value = Execute(*command);
  KS_ack(command);
}

void CBufferPoolDynamicManager::ProcessLent() {
  CHostChannel::Message entry;
  while (running_ && lending_.Receive(&entry)) {
    ++entries_;
    ProcessH2T(reinterpret_cast<void*>(entry.address), entry.first, entry.second);
    lending_.Send({entry.second & kList ? entry.address : 0, 0, kProcessed});  // in the entry that came
  }
}

std::uint64_t CBufferPoolDynamicManager::Run(eCommand code, std::uint64_t index, std::uint64_t argument) {
  Command command{{}, code, index, argument};
  if (!task_) return Execute(command);
  const CResourceLock lock(commandLock_);
  KS_sendw(mailbox_, &command, 1, done_);
  return command.value;
}

int CBufferPoolDynamicManager::Attach(std::uint64_t index, CBufferPoolDynamic* pool) {
  return static_cast<int>(Run(eCommand::Attach, index, reinterpret_cast<std::uint64_t>(pool)));
}
int CBufferPoolDynamicManager::Detach(std::uint64_t index) { return static_cast<int>(Run(eCommand::Detach, index, 0)); }
int CBufferPoolDynamicManager::Recycle(std::uint64_t index, eRecycleMode mode) {
  return static_cast<int>(Run(eCommand::Recycle, index, static_cast<std::uint64_t>(mode)));
}
std::uint64_t CBufferPoolDynamicManager::InFlight(std::uint64_t index) { return Run(eCommand::InFlight, index, 0); }

std::uint64_t CBufferPoolDynamicManager::Execute(const Command& command) {
  if (command.code == eCommand::Exit) running_ = false;
  if (command.index >= poolTot_) return command.code == eCommand::InFlight ? 0 : kFailed;
  Pool& entry = pools_[command.index];
  switch (command.code) {
    case eCommand::Exit:
      return 0;
    case eCommand::Attach:
      return AttachNow(command.index, entry, reinterpret_cast<CBufferPoolDynamic*>(command.value));
    case eCommand::Detach:
      entry.pool = nullptr;
      return 0;
    case eCommand::Recycle:
      return RecycleNow(command.index, entry, static_cast<eRecycleMode>(command.value));
    case eCommand::InFlight:  // a pool may return more than the host lent: what was linked
      PlaceWaiting();
      return entry.received - std::min(entry.received, entry.returned);
  }
  return kFailed;
}

std::uint64_t CBufferPoolDynamicManager::AttachNow(std::uint64_t index, Pool& entry, CBufferPoolDynamic* pool) {
  entry.pool = pool;
  if (entry.mode != eRecycleMode::GiveBack && !pool->IsRecycleModeSupported()) RefuseRecycling(index);
  return 0;
}

std::uint64_t CBufferPoolDynamicManager::RecycleNow(std::uint64_t index, Pool& entry, eRecycleMode mode) {
  if (mode > eRecycleMode::KeepAll) return kFailed;
  if (mode != eRecycleMode::GiveBack && entry.pool && !entry.pool->IsRecycleModeSupported()) {
    RefuseRecycling(index);
    return kFailed;
  }
  entry.mode = mode;
  return 0;
}

void CBufferPoolDynamicManager::RefuseRecycling(std::uint64_t index) const {
  if (LogsErrors()) FFW_ERROR("pool %zu did not support recycle mode\n", index);
}

const CBufferPoolDynamic* CBufferPoolDynamicManager::PoolGet(std::uint64_t index) const {
  return index < poolTot_ ? pools_[index].pool : nullptr;
}

// A host that lends more than a pool holds must not keep the others from theirs.
void CBufferPoolDynamicManager::AddBuffer(std::uint64_t index, std::uint64_t tag, std::uint64_t planes,
                                          const void* const* addresses) {
  Waiting buffer{index, tag, planes, {}};
  std::copy_n(addresses, CBuffer::kPlanesMax, buffer.addresses);
  if (Place(buffer)) return;
  if (waitingCount_ < kWaitingMax) {
    waiting_[waitingCount_++] = buffer;
  } else {
    ++pools_[index].received;
    DeliveryReturn(index, tag, planes, addresses);
  }
}

bool CBufferPoolDynamicManager::Place(const Waiting& buffer) {
  const std::uint64_t index = buffer.index;
  const auto result =
      PoolGet(index) ? pools_[index].pool->Add(buffer.tag, buffer.addresses) : CBufferPoolDynamic::eAdded::Refused;
  if (result == CBufferPoolDynamic::eAdded::PoolFull) return false;
  if (!PoolGet(index) && LogsWarnings())
    FFW_WARNING("buffer %#zx for pool %zu, which does not exist\n", buffer.tag, index);
  if (index < poolTot_) ++pools_[index].received;
  if (result == CBufferPoolDynamic::eAdded::Refused) DeliveryReturn(index, buffer.tag, buffer.planes, buffer.addresses);
  return true;
}

void CBufferPoolDynamicManager::RoomMade() {
  if (waitingCount_) KS_signal(lent_);
}

void CBufferPoolDynamicManager::PlaceWaiting() {
  Waiting* const end =
      std::remove_if(waiting_, waiting_ + waitingCount_, [this](const Waiting& buffer) { return Place(buffer); });
  waitingCount_ = static_cast<std::uint32_t>(end - waiting_);
}

bool CBufferPoolDynamicManager::Return(const CBufferPool* pool, std::uint64_t tag, std::uint64_t planes,
                                       const void** addresses, eRecycleMode keptFrom) {
  const std::uint64_t index = pool->Id();
  if (PoolGet(index) == pool && pools_[index].pool->IsRecycleModeSupported() && keptFrom != eRecycleMode::GiveBack &&
      pools_[index].mode >= keptFrom && pools_[index].pool->Add(tag, addresses) == CBufferPoolDynamic::eAdded::Yes)
    return true;
  DeliveryReturn(index, tag, planes, addresses);
  return false;
}

void CBufferPoolDynamicManager::DeliveryReturn(std::uint64_t index, std::uint64_t tag, std::uint64_t planes,
                                               const void* const* addresses) {
  ffwInterProcMsg* message = messages_.Take(ffwInterProcMsg::kGivenBack);
  if (!message) return;
  message->buffers.count = 1;
  Describe(&message->buffers.descriptor[0], index, tag, planes, addresses);
  messages_.Send(message, kUndelivered);
  CountReturned(index);
}

void CBufferPoolDynamicManager::Describe(ffwInterProcBuffDescr* descriptor, std::uint64_t index, std::uint64_t tag,
                                         std::uint64_t planes, const void* const* addresses) {
  std::transform(addresses, addresses + planes, descriptor->planeAddress, AddressWord);
  descriptor->planes = static_cast<std::uint32_t>(planes);
  descriptor->pool = static_cast<std::uint32_t>(index);
  descriptor->tag[0] = static_cast<std::uint32_t>(tag);
  descriptor->tag[1] = static_cast<std::uint32_t>(tag >> 32);
}

void CBufferPoolDynamicManager::CountReturned(std::uint64_t index) {
  CInterruptLock lock;
  if (index < poolTot_) ++pools_[index].returned;
}

int CBufferPoolDynamicManager::Info() const {
  const CResourceLock lock(commandLock_);
  CObject::Info();
  outputter_("  Thread = %#x, priority = %d\n", static_cast<unsigned>(task_), priority_);
  lending_.Info(outputter_, "chManH2T");
  messages_.channel.Info(outputter_, "chManT2H");
  outputter_("  Semaphores = %#02x %#02x\n", static_cast<unsigned>(lent_), static_cast<unsigned>(returned_));
  outputter_("  Processed commands = %zu\n", commands_);
  outputter_("  Buffer messages Received = %zu\n", entries_);
  outputter_("  Managed buffer pools = %zu\n",
             std::count_if(pools_, pools_ + poolTot_, [](const Pool& entry) { return entry.pool; }));
  for (std::uint64_t index = 0; index < poolTot_; ++index) PrintPool(index);
  return 0;
}

void CBufferPoolDynamicManager::PrintPool(std::uint64_t index) const {
  const Pool& entry = pools_[index];
  if (!entry.pool) return;
  outputter_("  pool[%zu] = %p [%s] Recycling %s\n", index, static_cast<const void*>(entry.pool), entry.pool->Name(),
             entry.mode == eRecycleMode::GiveBack ? "NO" : "YES");
  outputter_("    Buffers received %zu\n", entry.received);
  outputter_("    Buffers returned %zu [or pending for synchronous exchanges]\n", entry.returned);
  outputter_("    Buffers in pool %zu\n", entry.pool->BufferInPoolGet());
}
