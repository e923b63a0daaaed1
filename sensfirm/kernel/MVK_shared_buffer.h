#pragma once

#include <cstddef>
#include <cstdint>

#include "sensfirm/kernel/MVK_mc.h"

// Memory that a kernel endpoint shares with the host. Usually the host gives it, when it is asked.
struct MVK_shared_buffer {
  void* address = nullptr;  // null: there is none
  std::size_t size = 0;
  std::uint64_t physical = 0;
  MVK_mc_cookie cookie = MVK_MC_INVALID_COOKIE;
};

// Memory of the firmware's own instead, from the heap unless some is given.
struct MVK_shared_buffer_source {
  bool is_local = false;
  void* memory = nullptr;
  std::size_t memory_size = 0;
};

// Access is open afterwards. What fails leaves no buffer.
MVK_status MVK_shared_buffer_map(MVK_shared_buffer* buffer, std::uint64_t physical, std::size_t size,
                                 std::uint32_t flags);
MVK_status MVK_shared_buffer_create(MVK_shared_buffer* buffer, const MVK_shared_buffer_source& source, std::size_t size,
                                    std::uint32_t flags);
MVK_status MVK_shared_buffer_release(MVK_shared_buffer* buffer);
MVK_status MVK_shared_buffer_publish(const MVK_shared_buffer* buffer);  // what was written; access stays open

constexpr std::size_t MVK_whole_pages(std::size_t size) { return (size + 0xfff) & ~std::size_t{0xfff}; }  // bytes

// How messages name a buffer: 44 bits of address, 8 bits of size, and what the size counts.
constexpr std::uint64_t MVK_buffer_word(std::uint64_t physical, std::uint64_t size) {
  constexpr std::uint64_t kAddress = (std::uint64_t{1} << 44) - 1;
  constexpr std::uint64_t kMB = 1 << 20;
  const std::uint64_t pages = MVK_whole_pages(size) >> 12;
  const std::uint64_t field = pages <= 0xff ? 1 << 8 | pages : 2 << 8 | ((size + kMB - 1) / kMB & 0xff);
  return field << 44 | (physical & kAddress);
}

constexpr std::uint64_t MVK_buffer_word_address(std::uint64_t word) {
  return static_cast<std::uint64_t>(static_cast<std::int64_t>(word << 20) >> 20);
}

constexpr std::uint64_t MVK_buffer_word_size(std::uint64_t word) {
  const std::uint64_t count = word >> 44 & 0xff;
  switch (word >> 52 & 3) {
    case 1:
      return count << 12;
    case 2:
      return count << 20;
    default:
      return 0;
  }
}
