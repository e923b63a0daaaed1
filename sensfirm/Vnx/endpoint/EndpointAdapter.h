#pragma once

#include <cstdint>

#include "sensfirm/Vnx/service/VnxBuffer.h"

struct VnxServiceRow;

// Binds an endpoint to the services behind it: requests become commands, reports get their frame.
class EndpointAdapter {
 public:
  virtual void bind(VnxServiceRow* row, std::uint32_t key) = 0;
  virtual void subscribeAll() = 0;
  virtual void parseRequests(std::uint32_t key, const void* buffer, std::uint32_t length, std::uint32_t argument) = 0;
  // Answers each request of a message that could not be copied with VNX_ST_NO_MEMORY. The peer may still change the
  // buffer.
  virtual void refuseRequests(std::uint32_t /*key*/, const void* /*buffer*/, std::uint32_t /*length*/) {}
  // The first buffer starts with the packet's header. False when the report is lost.
  virtual bool sendReport(VnxServiceRow* row, std::uint32_t index, std::uint32_t flags, VnxBuffers buffers) = 0;
  virtual void stateChanged(std::uint32_t mode) = 0;  // 0 closed, 1 open, 2 suspending, 3 waking
};
