#include "camfirm/ffw64_rtxc/ffw/IOProcessor.h"

#include <atomic>
#include <optional>

#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "interproc/HostHandshake.h"

struct IOProcessorChannel {
  IOProcessorDoorbell doorbell;
  void* argument;
  std::uint32_t flags;  // of an entry that the firmware owns
  int entries;
  sRingEntry* ring;
  int pending;  // the oldest entry that was handed over, or that may come next; kNone: there is none
  int free;     // the next to send; kNone: the ring is full
  std::uint32_t received;
  std::uint32_t sent;
};

namespace {

constexpr int kNone = -1;

struct Hooks {
  void* (*alloc)(std::size_t, std::size_t);
  void (*free)(void*);
  int (*lock)(void*);
  void (*unlock)(void*, int);
  void* lockArgument;
  void (*writeBack)(void*, std::uint64_t);
  void (*invalidate)(void*, std::uint64_t);
};
constinit Hooks hooks = {};

class RingLock {
 public:
  RingLock() : state_(hooks.lock(hooks.lockArgument)) {}
  ~RingLock() { hooks.unlock(hooks.lockArgument, state_); }
  RingLock(const RingLock&) = delete;
  RingLock& operator=(const RingLock&) = delete;

 private:
  int state_;
};

int After(const IOProcessorChannel& channel, int index) { return index + 1 == channel.entries ? 0 : index + 1; }

// An entry's first word, if the firmware owns the entry.
std::optional<std::uint32_t> Owned(const IOProcessorChannel& channel, int index) {
  if (index == kNone) return std::nullopt;
  sRingEntry& entry = channel.ring[index];
  if (hooks.invalidate) hooks.invalidate(&entry, sizeof entry);
  const std::uint32_t word = std::atomic_ref(entry.word).load(std::memory_order_acquire);
  if ((word ^ channel.flags) & sRingEntry::kOwner) return std::nullopt;
  return word;
}

// The host looks at the rest of an entry once it sees the owner bit change.
void HandOver(const IOProcessorChannel& channel, int index, std::uint32_t address) {
  sRingEntry& entry = channel.ring[index];
  std::atomic_ref(entry.word).store((channel.flags ^ sRingEntry::kOwner) | address, std::memory_order_release);
  std::atomic_thread_fence(std::memory_order_seq_cst);
  if (hooks.writeBack) hooks.writeBack(&entry, sizeof entry);
}

void Write(const IOProcessorChannel& channel, int index, std::uint64_t address, std::uint32_t first,
           std::uint32_t second) {
  channel.ring[index].first = first;
  channel.ring[index].second = second;
  HandOver(channel, index, static_cast<std::uint32_t>(address));
}

// The pending message; false when none waits.
bool Read(const IOProcessorChannel& channel, std::uint64_t* address, std::uint32_t* first, std::uint32_t* second) {
  const auto word = Owned(channel, channel.pending);
  if (!word) return false;
  *address = *word & sRingEntry::kAddressMask;
  *first = channel.ring[channel.pending].first;
  *second = channel.ring[channel.pending].second;
  return true;
}

int Ring(const IOProcessorChannel& channel) {
  if (channel.doorbell) channel.doorbell(channel.argument);
  return 0;
}

}  // namespace

void IOProcessorInit(void* (*alloc)(std::size_t count, std::size_t size), void (*free)(void*), int (*lock)(void*),
                     void (*unlock)(void*, int), void* lockArgument, void (*writeBack)(void*, std::uint64_t),
                     void (*invalidate)(void*, std::uint64_t)) {
  hooks = {alloc, free, lock, unlock, lockArgument, writeBack, invalidate};
}

IOProcessorChannel* IOProcessorChannelCreate(std::uint32_t flags, void* ring, int entries, IOProcessorDoorbell doorbell,
                                             void* argument) {
  auto* channel = static_cast<IOProcessorChannel*>(hooks.alloc(1, sizeof(IOProcessorChannel)));
  if (!channel) return nullptr;
  const bool firmwareStarts = flags & sRingEntry::kOwner;
  *channel = {doorbell, argument, flags, entries, static_cast<sRingEntry*>(ring), 0, 0, 0, 0};
  (firmwareStarts ? channel->pending : channel->free) = kNone;
  for (int i = 0; firmwareStarts && i < entries; ++i) {
    channel->ring[i] = {.word = flags, .first = 0, .second = 0, .unused = {}};
    if (hooks.writeBack) hooks.writeBack(&channel->ring[i], sizeof(sRingEntry));
  }
  return channel;
}

void IOProcessorChannelDelete(IOProcessorChannel* channel) { hooks.free(channel); }

int IOProcessorChannelSend(IOProcessorChannel* channel, std::uint64_t address, std::uint32_t first,
                           std::uint32_t second) {
  {
    RingLock lock;
    const int index = channel->free;
    if (index == kNone) return kFailed;
    Write(*channel, index, address, first, second);
    if (channel->pending == kNone) channel->pending = index;
    const int next = After(*channel, index);
    channel->free = next == channel->pending ? kNone : next;
    ++channel->sent;
  }
  return Ring(*channel);
}

int IOProcessorChannelReceive(IOProcessorChannel* channel, std::uint64_t* address, std::uint32_t* first,
                              std::uint32_t* second) {
  RingLock lock;
  if (!Read(*channel, address, first, second)) return kFailed;
  if (channel->free == kNone) channel->free = channel->pending;
  const int next = After(*channel, channel->pending);
  channel->pending = next == channel->free ? kNone : next;
  ++channel->received;
  return 0;
}

int IOProcessorChannelUnidirectionalSend(IOProcessorChannel* channel, std::uint64_t address, std::uint32_t first,
                                         std::uint32_t second) {
  {
    RingLock lock;
    if (!Owned(*channel, channel->free)) return kFailed;
    Write(*channel, channel->free, address, first, second);
    channel->free = After(*channel, channel->free);
    ++channel->sent;
  }
  return Ring(*channel);
}

int IOProcessorChannelUnidirectionalReceive(IOProcessorChannel* channel, std::uint64_t* address, std::uint32_t* first,
                                            std::uint32_t* second) {
  RingLock lock;
  if (!Read(*channel, address, first, second)) return kFailed;
  HandOver(*channel, channel->pending, 0);
  channel->pending = After(*channel, channel->pending);
  ++channel->received;
  return 0;
}

int IOProcessorChannelMessageAvailable(IOProcessorChannel* channel) {
  RingLock lock;
  return Owned(*channel, channel->pending).has_value();
}

void IOProcessorChannelStats(const IOProcessorChannel* channel, std::uint32_t* sent, std::uint32_t* received,
                             std::uint32_t* pendingIndex, std::uint32_t* freeIndex) {
  RingLock lock;
  *sent = channel->sent;
  *received = channel->received;
  *pendingIndex = channel->pending;
  *freeIndex = channel->free;
}
