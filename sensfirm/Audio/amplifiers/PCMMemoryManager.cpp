#include "sensfirm/Audio/amplifiers/PCMMemoryManager.h"

#include <algorithm>

VnxStatus PCMMemoryManager::init(Block memory) {
  if (!memory.data() || memory.empty()) return VNX_ST_BAD_ARGUMENT;
  freeBytes_ = memory.size();
  usedBytes_ = 0;
  return link(memory);
}

PCMMemoryManager::Block PCMMemoryManager::allocate(std::size_t size) {
  constexpr std::size_t kSmallestBlock = 128;
  size = std::max(kSmallestBlock, (size + 3) & ~std::size_t{3});
  FreeBlock** place = &free_;
  while (*place && (*place)->size < size) place = &(*place)->next;
  FreeBlock* const found = *place;
  if (!found) return {};

  const Block block(found->address, size);
  found->address += size;
  found->size -= size;
  if (!found->size) {
    *place = found->next;
    pool_.giveBack(found);
  }
  freeBytes_ -= size;
  usedBytes_ += size;
  return block;
}

VnxStatus PCMMemoryManager::free(Block block) {
  if (!block.data() || block.empty()) return VNX_ST_BAD_ARGUMENT;
  if (const VnxStatus status = link(block)) return status;
  freeBytes_ += block.size();
  usedBytes_ -= block.size();
  return VNX_ST_OK;
}

VnxStatus PCMMemoryManager::link(Block block) {
  FreeBlock* before = nullptr;
  FreeBlock** place = &free_;
  for (; *place && (*place)->address <= block.data(); place = &before->next) before = *place;

  if (before && before->address + before->size > block.data()) return VNX_ST_NOT_PERMITTED;
  if (before && before->address + before->size == block.data()) {
    before->size += block.size();
    return VNX_ST_OK;
  }
  FreeBlock* const added = pool_.take();
  if (!added) return VNX_ST_NO_MEMORY;
  *added = {block.data(), block.size(), *place};
  *place = added;
  return VNX_ST_OK;
}
