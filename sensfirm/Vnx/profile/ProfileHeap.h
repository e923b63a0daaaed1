#pragma once

#include <cstddef>
#include <cstdint>

// Memory for the profilers' own use, set aside at the start. The queue of records gets what they leave.
struct ProfileHeap {
  static constexpr std::size_t kBytes = 0x18000;

  void allocate();
  void* take(std::size_t bytes);  // a multiple of 8; there must be as many

  std::size_t free = 0;
  std::uint8_t* buffer = nullptr;
};
