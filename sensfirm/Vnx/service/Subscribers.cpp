#include "sensfirm/Vnx/service/Subscribers.h"

#include <atomic>

#include "sensfirm/Vnx/service/VnxServiceRow.h"
#include "sensfirm/Vnx/util/TimingStats.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/kernel/MVK_heap.h"
#include "sensfirm/kernel/MVK_lock.h"
#include "sensfirm/kernel/MVK_once.h"
#include "sensfirm/kernel/MVK_semaphore.h"
#include "sensfirm/kernel/MVK_tls.h"

namespace {

struct Entry {
  Subscribers::Subscription subscription;
  std::uint16_t next;
};

constexpr std::uint16_t kEntries = 64;  // the first ends the chains
Entry entries[kEntries];
MVK_lock lock;
std::atomic<std::uint32_t> deliveries = 0;
_mvk_semaphore delivered;

bool withTimings = true;         // for a debugger to change
TimingStats* timings = nullptr;  // one for each entry
MVK_once timingsMade;

MVK_once depthMade;
MVK_tls_key depthKey;  // deliveries that the thread is in

std::uintptr_t depth() {
  MVK_thread_once(&depthMade, [] { MVK_tls_key_create(&depthKey); });
  return reinterpret_cast<std::uintptr_t>(MVK_tls_get(depthKey));
}

void setDepth(std::uintptr_t value) { MVK_tls_set(depthKey, reinterpret_cast<void*>(value)); }

// Whoever changes a chain holds the lock until all deliveries have ended. A delivery within a delivery must therefore
// not wait for the lock.
class Delivery {
 public:
  Delivery() : outer_(depth()) {
    if (outer_) {
      ++deliveries;
    } else {
      const MVK_lock_guard guard(&lock);
      ++deliveries;
    }
    setDepth(outer_ + 1);
  }
  ~Delivery() {
    setDepth(outer_);
    if (!--deliveries) MVK_semaphore_signal(&delivered);
  }
  Delivery(const Delivery&) = delete;
  Delivery& operator=(const Delivery&) = delete;

 private:
  std::uintptr_t outer_;
};

class Change {
 public:
  Change() : guard_(&lock) {
    while (deliveries) MVK_semaphore_wait(&delivered);
  }

 private:
  MVK_lock_guard guard_;
};

// The link that names the entry of the subscription, or the end of the chain.
std::uint16_t* findLink(VnxServiceRow* row, const Subscribers::Subscription& subscription) {
  std::uint16_t* link = &row->subscribers;
  while (*link && entries[*link].subscription != subscription) link = &entries[*link].next;
  return link;
}

std::uint16_t findFree() {
  for (std::uint16_t i = 1; i < kEntries; ++i)
    if (!entries[i].subscription.identity) return i;
  Vnx_panic_assert("vnx", 782);
}

TimingStats* timing(std::uint16_t entry) {
  if (!withTimings) return nullptr;
  MVK_thread_once(&timingsMade, [] { timings = static_cast<TimingStats*>(MVK_calloc(kEntries, sizeof(TimingStats))); });
  return timings ? &timings[entry] : nullptr;
}

void call(std::uint16_t entry, VnxServiceRow* row, const VnxPacketHeader* header, const void* data,
          std::uint32_t length, std::uint32_t flags) {
  const Subscribers::Subscription& to = entries[entry].subscription;
  TimingStats* record = timing(entry);
  if (record) record->begin();
  to.callback(to.context, row, header, header ? sizeof *header : 0, data, length, flags);
  if (record) record->stop();
}

}  // namespace

void Subscribers::add(VnxServiceRow* row, const Subscription& subscription) {
  const Change change;
  std::uint16_t* link = findLink(row, subscription);
  if (*link) return;
  *link = findFree();
  entries[*link] = {.subscription = subscription, .next = 0};
  if (timings) timings[*link] = {};
}

void Subscribers::remove(VnxServiceRow* row, const Subscription& subscription) {
  const Change change;
  std::uint16_t* link = findLink(row, subscription);
  if (!*link) return;
  Entry& entry = entries[*link];
  *link = entry.next;
  entry = {};
}

void Subscribers::deliver(VnxServiceRow* row, const VnxPacketHeader* header, const void* data, std::uint32_t length,
                          std::uint32_t flags) {
  const Delivery delivery;
  for (std::uint16_t i = row->subscribers; i; i = entries[i].next) call(i, row, header, data, length, flags);
}

void Subscribers::deliverTo(const void* identity, VnxServiceRow* row, const VnxPacketHeader* header, const void* data,
                            std::uint32_t length, std::uint32_t flags) {
  const Delivery delivery;
  std::uint16_t i = row->subscribers;
  while (i && entries[i].subscription.identity != identity) i = entries[i].next;
  if (i) call(i, row, header, data, length, flags);
}
