#pragma once

#include <cstdint>

#include "sensfirm/Vnx/service/VnxBuffer.h"

class EndpointAdapter;
class EndpointStore;
class RunLoop;

// The firmware's end of a channel to another processor.
class HostEndpoint {
 public:
  enum Kind : std::uint8_t { kHost = 0, kCameraFirmware = 2, kSystemManagementController = 4 };
  enum State : std::uint32_t { kClosed = 1, kOpen = 2, kWaking = 3, kSuspending = 4 };

  constexpr HostEndpoint(Kind endpointKind, const char* endpointName, std::uint32_t endpointFlags)
      : flags(endpointFlags), kind(endpointKind), name(endpointName) {}

  virtual void open() = 0;
  virtual void attach(RunLoop* runLoop) = 0;  // starts and serves the run loop until the endpoint is ready
  virtual void start(RunLoop* runLoop) = 0;
  virtual void wake(std::uint32_t value) = 0;
  // False when the report is lost. `key` tells the host which service it comes from.
  virtual bool enqueueReport(std::uint32_t key, VnxBuffers buffers, std::uint32_t flags, std::uint32_t wakeValue) = 0;
  virtual void receive() = 0;
  virtual void setNotifyThreshold(std::int16_t records) = 0;
  virtual void flushNotify() = 0;
  virtual void setActive(bool active) = 0;
  virtual void notify(std::uint32_t value) = 0;

  State state = kClosed;
  std::uint32_t flags;
  Kind kind;
  const char* name;
  EndpointAdapter* adapter = nullptr;
  EndpointStore* store = nullptr;
  HostEndpoint* next = nullptr;
  bool ready = false;
};
