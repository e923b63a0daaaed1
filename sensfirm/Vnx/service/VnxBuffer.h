#pragma once

#include <cstdint>
#include <span>

// A piece of a report or of an answer.
struct VnxBuffer {
  const void* data;
  std::uint32_t length;
};
using VnxBuffers = std::span<const VnxBuffer>;
