#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"

#include "camfirm/ffw64_rtxc/ffw/CTaskPool.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

constinit CQueuePool* CQueuePool::instance = nullptr;
constinit CResourcePool* CResourcePool::instance = nullptr;
constinit CMailboxPool* CMailboxPool::instance = nullptr;
constinit CSemaphorePool* CSemaphorePool::instance = nullptr;

namespace {

constexpr QueueId kQueuePoolsOwnQueue = 1;

constexpr long kSignalled = 0;  // answers of KS_inqsema
constexpr long kNobodyWaits = -1;

}  // namespace

CQueuePool::CQueuePool(const char* name, CObject* parent, std::uint64_t count)
    : CRTOSObjectPool(name, parent, kQueuePoolsOwnQueue) {
  Start(kQueuePoolsOwnQueue + 1, count - 1);
  instance = this;
}

CQueuePool::~CQueuePool() { instance = nullptr; }

CQueuedObjectPool::CQueuedObjectPool(const char* name, CObject* parent, std::uint64_t count)
    : CRTOSObjectPool(name, parent, CQueuePool::instance->ObjectAcquire()) {
  Start(1, count);
}

CQueuedObjectPool::~CQueuedObjectPool() { CQueuePool::instance->Return(freeList_); }

CResourcePool::CResourcePool(const char* name, CObject* parent, std::uint64_t count)
    : CQueuedObjectPool(name, parent, count) {
  instance = this;
}

CResourcePool::~CResourcePool() { instance = nullptr; }

CMailboxPool::CMailboxPool(const char* name, CObject* parent, std::uint64_t count)
    : CQueuedObjectPool(name, parent, count) {
  instance = this;
}

CMailboxPool::~CMailboxPool() { instance = nullptr; }

CSemaphorePool::CSemaphorePool(const char* name, CObject* parent, std::uint64_t count)
    : CQueuedObjectPool(name, parent, count) {
  instance = this;
}

CSemaphorePool::~CSemaphorePool() { instance = nullptr; }

int CSemaphorePool::Return(long id) {
  KS_pend(id);
  return ObjectReturn(id);
}

int CSemaphorePool::Info() const {
  CRTOSObjectPool::Info();
  Status(outputter_, nullptr, false);
  return 0;
}

const char* CSemaphorePool::SemaStatus(SemaphoreId semaphore, TaskId* waiter) {
  const long state = KS_inqsema(semaphore);
  const bool waited = state != kSignalled && state != kNobodyWaits;
  if (waiter) *waiter = waited ? state : 0;
  if (waited) return "Not occurred, task waiting";
  return state == kSignalled ? "Occurred, no task waiting" : "Not occurred, nobody waiting";
}

void CSemaphorePool::Status(Outputter to, const char* title, bool delimiters) const {
  if (delimiters) StringDelimiter(to, title);
  to("  Occurred semaphore list status:\n");
  for (SemaphoreId semaphore = 1; semaphore <= static_cast<long>(capacity_); ++semaphore) {
    const long state = KS_inqsema(semaphore);
    if (state == kSignalled) to("    [%04u] no task waiting\n", static_cast<unsigned>(semaphore));
    if (state == kSignalled || state == kNobodyWaits) continue;
    const char* label = CTaskPool::instance ? CTaskPool::instance->AbsoluteLabelGet(state) : nullptr;
    to("    [%04u] task waiting [%04u: %s]\n", static_cast<unsigned>(semaphore), static_cast<unsigned>(state),
       label ? label : "");
  }
  if (delimiters) StringDelimiter(to, nullptr);
}
