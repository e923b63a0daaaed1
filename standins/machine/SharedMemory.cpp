/*
 * Hands out blocks from one mapped range, first fit, and keeps them in a map sorted by address.
 * The sanitizer's marks follow each allocation and release.
 */
#include "standins/machine/SharedMemory.h"

#include <sanitizer/asan_interface.h>

#include <algorithm>

namespace machine {
namespace {

constexpr std::uint64_t kGapBytes = 64;  // between blocks

}  // namespace

SharedMemory::SharedMemory(Machine& machine, std::uint32_t base, std::uint32_t size)
    : memory_(machine.memory), base_(base), size_(size) {
  memory_.map(base, size);
}

// The first gap that is large enough.
std::uint32_t SharedMemory::allocate(std::uint64_t size, std::uint64_t alignment) {
  if (size == 0 || size > size_) return 0;
  // Rounds up to a multiple. After a block of 100 bytes at 0x1000 and its gap, the next candidate
  // is 0x1064 + 64 = 0x10a4, aligned to 0x10c0.
  const auto aligned = [alignment](std::uint64_t address) { return (address + alignment - 1) / alignment * alignment; };
  std::uint64_t address = aligned(base_);
  for (const auto& [base, length] : used_) {
    if (address + size + kGapBytes <= base) break;
    address = std::max(address, aligned(base + length + kGapBytes));
  }
  if (address + size > base_ + size_) return 0;
  used_[address] = size;
  const std::uint64_t end = address + size;
  ASAN_UNPOISON_MEMORY_REGION(at(address, size), size);
  // The gap is cut short where the memory ends.
  ASAN_POISON_MEMORY_REGION(at(address, size) + size, std::min(kGapBytes, base_ + size_ - end));
  // Only bytes below `fresh_` can hold old data; clearing the rest would touch pages for nothing.
  // The block must be unpoisoned by now.
  if (address < fresh_) std::fill_n(at(address, size), std::min(end, fresh_) - address, 0);
  fresh_ = std::max(fresh_, end);
  return static_cast<std::uint32_t>(address);
}

void SharedMemory::free(std::uint32_t address) {
  const auto found = used_.find(address);
  // Unknown addresses, 0 among them, are ignored.
  if (found == used_.end()) return;
  ASAN_POISON_MEMORY_REGION(at(address, found->second), found->second);
  used_.erase(found);
}

std::uint64_t SharedMemory::sizeOf(std::uint32_t address) const {
  const auto found = used_.find(address);
  return found == used_.end() ? 0 : found->second;
}

}  // namespace machine
