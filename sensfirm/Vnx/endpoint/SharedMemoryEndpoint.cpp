#include "sensfirm/Vnx/endpoint/SharedMemoryEndpoint.h"

#include <algorithm>
#include <cstring>

#include "sensfirm/Vnx/endpoint/EndpointAdapter.h"
#include "sensfirm/Vnx/endpoint/EndpointStore.h"
#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "sensfirm/Vnx/service/VnxPacket.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/kernel/MVK_heap.h"
#include "sensfirm/kernel/MVK_mc.h"

namespace {

constexpr std::uint32_t kReportsHighWaterMark = 50;  // percent

// Of endpoints that the table of ring sizes says nothing about.
constexpr std::uint32_t kRingBytes = 0x4000;
constexpr std::uint32_t kHistoryDepth = 50;  // percent

// What the services are told.
constexpr std::uint32_t modeOf(HostEndpoint::State state) {
  switch (state) {
    case HostEndpoint::kClosed:
      return 0;
    case HostEndpoint::kOpen:
      return 1;
    case HostEndpoint::kSuspending:
      return 2;
    case HostEndpoint::kWaking:
      return 3;
  }
  return 0;
}

}  // namespace

RingSizes SharedMemoryEndpoint::lookupConfig(const HostEndpoint& endpoint) {
  constexpr std::uint32_t kUnit = 64;                  // in which the host is told of sizes and offsets
  constexpr std::uint32_t kFarthest = 0xffff * kUnit;  // that a message can tell
  const auto valueOr = [](std::uint32_t value, std::uint32_t fallback) { return value ? value : fallback; };
  const VnxEndpointRow* row = Vnx_endpoint_row(endpoint.kind, endpoint.name);
  if (!row) return {kRingBytes, kRingBytes, 0, kHistoryDepth};
  const std::uint32_t requests = valueOr(row->requests, kRingBytes);
  const std::uint32_t history = std::min(row->history, kFarthest - requests);  // the reports lie behind both
  return {valueOr(row->reports, kRingBytes), requests, (history + kUnit - 1) & ~(kUnit - 1),
          valueOr(row->depth, kHistoryDepth)};
}

void SharedMemoryEndpoint::attach(RunLoop* runLoop) {
  start(runLoop);
  runLoop->runUntil(ready);
}

void SharedMemoryEndpoint::setState(State newState) {
  if (state.exchange(newState) != newState) adapter->stateChanged(modeOf(newState));
}

bool SharedMemoryEndpoint::changeState(State from, State to) {
  if (!state.compare_exchange_strong(from, to)) return false;
  adapter->stateChanged(modeOf(to));
  return true;
}

IopRingLayout SharedMemoryEndpoint::layout() const {
  return {.alignment = flags & kSmallAlignment ? 4 : kIopItemAlignment, .older = (flags & kOlderRings) != 0};
}

std::uint32_t SharedMemoryEndpoint::mappingFlags() const {
  return flags & kTransientMemory ? std::uint32_t{MVK_MC_TRANSIENT} : 0;
}

void SharedMemoryEndpoint::attachReports(void* memory, std::uint32_t size) {
  if (reports_.init(memory, size, true, layout())) reports_.setHighWaterMark(kReportsHighWaterMark);
}

bool SharedMemoryEndpoint::enqueueReport(std::uint32_t key, VnxBuffers buffers, std::uint32_t reportFlags,
                                         std::uint32_t wakeValue) {
  const bool storable = reportFlags & VNX_FLAG_STORE;
  const bool replayed = reportFlags & VNX_FLAG_REPLAYED;
  const bool hasHistory = flags & kHasHistory;
  if (state == kOpen || flags & kQueuesWhileClosed || (replayed && !(storable && hasHistory)))
    return queue(key, buffers, reportFlags);

  const auto keep = [&](EndpointStore::Mode mode) {
    if (store) store->keep({this, key, reportFlags, wakeValue, mode}, buffers);
    return true;
  };
  if (replayed) return keep(EndpointStore::kHistory);
  if (flags & kStoresAndWakes && (state == kWaking || flags & kAlwaysWakes || reportFlags & VNX_FLAG_WAKE)) {
    keep(EndpointStore::kDeliver);
    if (state == kOpen && store) store->replay(this, 0);  // the host came back just now and has got the others
    if (state != kOpen && state != kWaking) wake(wakeValue);
    return true;
  }
  if (storable && hasHistory) return keep(EndpointStore::kHistoryLater);
  return false;
}

bool SharedMemoryEndpoint::queue(std::uint32_t key, VnxBuffers buffers, std::uint32_t reportFlags) {
  if (reports_.write(key, reportFlags & VNX_FLAG_RESPONSE ? ReportRing::kResponse : 0, buffers)) return true;
  if (!std::exchange(reports_.reportedFull, true))
    Vnx_log(1, "SharedMemoryEndpoint", 398, "%s: queue is full (%#x)", "enqueueReport", reportFlags);
  return false;
}

// Requests are copied before anybody looks at them: the peer could change them at any time. Their place in the ring is
// free again while they are handled, so a handler may serve the run loop and get here once more.
void SharedMemoryEndpoint::receive() {
  const MVK_lock_guard guard(&receiveLock_);
  IopRingBuffer::Record record;
  while (requests_.peek(&record)) {
    void* copy = MVK_malloc(record.length);
    if (!copy) {
      Vnx_log_failure("SharedMemoryEndpoint", 0, VNX_ST_NO_MEMORY);
      adapter->refuseRequests(record.tag, record.payload, record.length);
      requests_.pop(record);
      continue;
    }
    std::memcpy(copy, record.payload, record.length);
    requests_.pop(record);
    adapter->parseRequests(record.tag, copy, record.length, record.argument);
    MVK_free(copy);
  }
}
