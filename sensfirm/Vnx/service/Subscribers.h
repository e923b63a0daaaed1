#pragma once

#include <cstdint>

#include "sensfirm/Vnx/service/Vnx_subscribe.h"

// The subscriptions of all services in one table; each row of the service table begins a chain in it. Chains change
// only while nothing is delivered.
namespace Subscribers {

struct Subscription {
  bool operator==(const Subscription&) const = default;

  void* identity = nullptr;  // null in a free entry
  VnxDataCallback callback = nullptr;
  void* context = nullptr;
};

void add(VnxServiceRow* row, const Subscription& subscription);  // the same one counts once
void remove(VnxServiceRow* row, const Subscription& subscription);
void deliver(VnxServiceRow* row, const VnxPacketHeader* header, const void* data, std::uint32_t length,
             std::uint32_t flags);
// Only to the first subscription with that identity.
void deliverTo(const void* identity, VnxServiceRow* row, const VnxPacketHeader* header, const void* data,
               std::uint32_t length, std::uint32_t flags);

}  // namespace Subscribers
