/*
 * Keeps the requests of a sensor's clients in a fixed table and finds the smallest of each kind.
 * Entries are searched by the client's pointer, and a null pointer marks a free one. The first
 * request of a new client takes a free entry.
 */
#include "sensfirm/Vnx/sensor/ClientMux.h"

#include <algorithm>

#include "sensfirm/kernel/MVK_panic.h"

std::uint32_t SensorClient::get(Request request) const {
  switch (request) {
    case kRateLimited:
      return rateLimited;
    case kSampleInterval:
      return sampleInterval;
    case kBatchInterval:
      return batchInterval;
    case kMode:
      return mode;
    case kMotionThreshold:
      return motionThreshold;
    case kMotionTime:
      return motionTime;
  }
  // Reached by a number that is no known request; set ignores such a number likewise.
  return 0;
}

void SensorClient::set(Request request, std::uint32_t value) {
  switch (request) {
    case kRateLimited:
      rateLimited = value;
      break;
    case kSampleInterval:
      sampleInterval = value;
      break;
    case kBatchInterval:
      batchInterval = value;
      break;
    case kMode:
      mode = value;
      break;
    case kMotionThreshold:
      motionThreshold = value;
      break;
    case kMotionTime:
      motionTime = value;
      break;
  }
}

SensorClient* ClientMux::find(const void* client) {
  const auto found = std::ranges::find(entries_, client, &SensorClient::client);
  return found == entries_.end() ? nullptr : &*found;
}

SensorClient& ClientMux::findOrAdd(const void* client) {
  if (SensorClient* known = find(client)) return *known;
  // Searching for null finds the first free entry.
  SensorClient* free = find(nullptr);
  if (!free) MVK_panic("mux table full");
  free->client = client;
  return *free;
}

void ClientMux::setRequest(SensorClient::Request request, std::uint32_t value, const void* client) {
  // Null has to be kept out, as it would match a free entry and leave a request there that belongs
  // to nobody.
  if (client) findOrAdd(client).set(request, value);
}

std::uint32_t ClientMux::minimum(SensorClient::Request request, bool activeOnly) const {
  std::uint32_t smallest = 0;
  for (const SensorClient& entry : entries_) {
    if (!entry.client || (activeOnly && !entry.isActive())) continue;
    const std::uint32_t value = entry.get(request);
    // Zero means no request and must not win: 0, 20000 and 5000 give 5000.
    if (value && (!smallest || value < smallest)) smallest = value;
  }
  return smallest;
}
