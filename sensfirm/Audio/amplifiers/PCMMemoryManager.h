#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "sensfirm/Audio/graph/FixedPool.h"
#include "sensfirm/Vnx/service/Vnx_status.h"

// A first-fit allocator for the samples of assets. A block that is freed joins the free block before it, but not the
// one after it. Its user locks.
class PCMMemoryManager {
 public:
  using Block = std::span<std::uint8_t>;

  VnxStatus init(Block memory);
  Block allocate(std::size_t size);  // at least 128 bytes, and whole words; empty when there is no room
  VnxStatus free(Block block);

  std::size_t getFreeBytes() const { return freeBytes_; }
  std::size_t getUsedBytes() const { return usedBytes_; }

 private:
  struct FreeBlock {
    std::uint8_t* address;
    std::size_t size;
    FreeBlock* next;
  };

  VnxStatus link(Block block);

  std::size_t freeBytes_ = 0;
  std::size_t usedBytes_ = 0;
  FixedPool<FreeBlock, 8> pool_;
  FreeBlock* free_ = nullptr;  // ordered by address
};
