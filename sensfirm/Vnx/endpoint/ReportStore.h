#pragma once

#include "sensfirm/Vnx/endpoint/EndpointStore.h"
#include "sensfirm/kernel/MVK_lock.h"

// Memory for the reports of all endpoints whose host sleeps. It fills up from the start and is used anew once it is
// empty.
class ReportStore {
 public:
  bool keep(const EndpointStore::Report& report, VnxBuffers buffers);  // false when there is no room
  std::uint32_t replay(const HostEndpoint* endpoint, std::uint32_t maximum);
  std::optional<std::uint32_t> wakeValueFor(const HostEndpoint* endpoint);
  bool isFillingUp();

 private:
  static constexpr std::uint32_t kCapacity = 0x4000;
  static constexpr std::uint16_t kNone = 0xffff;

  struct [[gnu::packed, gnu::aligned(4)]] Entry {
    EndpointStore::Report report;
    std::uint16_t next;    // offset, or kNone
    std::uint16_t length;  // of the payload behind it
  };
  static_assert(sizeof(Entry) == 28);

  Entry& at(std::uint32_t offset) { return *reinterpret_cast<Entry*>(memory_ + offset); }
  std::uint32_t end();
  const HostEndpoint* replayLocked(const HostEndpoint* endpoint, std::uint32_t maximum, std::uint32_t* replayed);
  bool send(std::uint16_t offset);

  MVK_lock lock_;
  std::uint16_t oldest_ = kNone;
  std::uint16_t newest_ = kNone;
  alignas(4) std::uint8_t memory_[kCapacity] = {};
};
