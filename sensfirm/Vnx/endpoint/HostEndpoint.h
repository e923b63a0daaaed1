#pragma once

#include <atomic>
#include <cstdint>
#include <utility>

#include "sensfirm/Vnx/service/VnxBuffer.h"

class EndpointAdapter;
class EndpointStore;
class RunLoop;

// The firmware's end of a channel to another processor. Endpoints are static.
class HostEndpoint {
 public:
  enum Kind : std::uint8_t { kHost = 0, kCameraFirmware = 2, kSystemManagementController = 4 };
  enum State : std::uint32_t { kClosed = 1, kOpen = 2, kWaking = 3, kSuspending = 4 };

  enum Flag : std::uint32_t {
    kStoresAndWakes = 0x1,       // reports that wake the host are kept until it is awake
    kHasHistory = 0x2,           // a ring of its own for what may be read later
    kQueuesWhileClosed = 0x4,    // every report goes into the ring at once
    kAlwaysWakes = 0x100,        // any report wakes the host
    kStartedByService = 0x200,   // not with the others: its service starts it when the peer is there
    kStartsWithoutPeer = 0x400,  // start-up doesn't wait until it is ready
    kSmallAlignment = 0x10000,   // of the rings: 4 instead of 64
    kOlderRings = 0x20000,
    kTransientMemory = 0x40000,  // its shared memory sleeps with the host
    kPeerBegins = 0x1000000,
    kPeerEnables = 0x2000000,  // set-up ends with one more exchange
    kTakesTurns = 0x4000000,   // handles messages only while no other such endpoint does
  };

  HostEndpoint(Kind endpointKind, const char* endpointName, std::uint32_t endpointFlags)
      : flags(endpointFlags), kind(endpointKind), name(endpointName), next(std::exchange(newest, this)) {}
  HostEndpoint(const HostEndpoint&) = delete;
  HostEndpoint& operator=(const HostEndpoint&) = delete;

  virtual void open() = 0;                    // of all endpoints, before the first is attached
  virtual void attach(RunLoop* runLoop) = 0;  // starts and serves the run loop until the endpoint is ready
  virtual void start(RunLoop* runLoop) = 0;
  virtual void wake(std::uint32_t value) = 0;  // the peer, which learns the value
  // False when the report is lost. `key` tells the host which service it comes from.
  virtual bool enqueueReport(std::uint32_t key, VnxBuffers buffers, std::uint32_t flags, std::uint32_t wakeValue) = 0;
  virtual void receive() = 0;                                 // hands on the requests that are there
  virtual void setNotifyThreshold(std::int16_t records) = 0;  // see ReportRing
  virtual void flushNotify() = 0;
  virtual void setActive(bool active) = 0;  // for endpoints that are started by their service
  virtual void notify(std::uint32_t value) = 0;

  static inline HostEndpoint* newest = nullptr;  // of all endpoints, linked by `next`

  std::atomic<State> state = kClosed;
  std::uint32_t flags;
  Kind kind;
  const char* name;
  EndpointAdapter* adapter = nullptr;
  EndpointStore* store = nullptr;
  HostEndpoint* next;
  std::atomic<bool> ready = false;
};
