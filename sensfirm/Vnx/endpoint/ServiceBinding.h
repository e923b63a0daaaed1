#pragma once

#include <atomic>
#include <cstdint>

#include "sensfirm/Vnx/service/VnxRequest.h"
#include "sensfirm/Vnx/util/HostBuffer.h"

struct VnxServiceRow;

// A request of the host on its way through a service. The answer may come at any later time, from any thread.
struct HostRequest : VnxRequest {
  std::atomic<bool> busy = false;
  std::uint32_t key = 0;
  std::uint16_t index = 0;

  // Of requests whose input and output are buffers of the host.
  HostBuffer inputBuffer;
  HostBuffer outputBuffer;
  std::uint64_t outputAddress = 0;
};

// A service behind an endpoint. It takes one request at a time.
struct ServiceBinding {
  std::uint32_t key = 0;
  VnxServiceRow* row = nullptr;
  HostRequest request;
};
