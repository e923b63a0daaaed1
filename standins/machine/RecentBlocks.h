#pragma once

#include <deque>

#include "standins/machine/SharedMemory.h"

namespace machine {

// Shared memory for what a script looks at and then forgets, such as answers. Only the latest blocks stay allocated, so
// that a long run neither fills the memory nor slows the allocator.
class RecentBlocks {
 public:
  static constexpr std::size_t kKept = 64;

  explicit RecentBlocks(SharedMemory& memory) : memory_(memory) {}

  // Takes over a block, and frees the oldest if there are too many.
  void adopt(std::uint32_t address) {
    blocks_.push_back(address);
    if (blocks_.size() <= kKept) return;
    memory_.free(blocks_.front());
    blocks_.pop_front();
  }

 private:
  SharedMemory& memory_;
  std::deque<std::uint32_t> blocks_;
};

}  // namespace machine
