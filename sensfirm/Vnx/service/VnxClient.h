#pragma once

#include <cstdint>

class PingPongBuffer;
struct VnxServiceRow;

// A user of a service on the host.
struct VnxClient {
  static constexpr std::uint32_t kBuffered = 0;  // kind

  VnxClient* next;
  std::uint64_t key;  // chosen by the host
  std::uint32_t kind;
  PingPongBuffer* buffer;  // null for the other kinds: such clients get nothing published
  VnxServiceRow* service;
};
