#include "standins/machine/SharedMemory.h"

#include <algorithm>

namespace machine {

SharedMemory::SharedMemory(Machine& machine, std::uint32_t base, std::uint32_t size)
    : memory_(machine.memory), base_(base), size_(size) {
  memory_.map(base, size);
}

// The first gap that is large enough.
std::uint32_t SharedMemory::allocate(std::uint64_t size, std::uint64_t alignment) {
  if (size == 0 || size > size_) return 0;
  const auto aligned = [alignment](std::uint64_t address) { return (address + alignment - 1) / alignment * alignment; };
  std::uint64_t address = aligned(base_);
  for (const auto& [base, length] : used_) {
    if (address + size <= base) break;
    address = std::max(address, aligned(base + length));
  }
  if (address + size > base_ + size_) return 0;
  used_[address] = size;
  const std::uint64_t end = address + size;
  if (address < fresh_) std::fill_n(at(address, size), std::min(end, fresh_) - address, 0);
  fresh_ = std::max(fresh_, end);
  return static_cast<std::uint32_t>(address);
}

std::uint64_t SharedMemory::sizeOf(std::uint32_t address) const {
  const auto found = used_.find(address);
  return found == used_.end() ? 0 : found->second;
}

}  // namespace machine
