#include "standins/camhost/SharedWindow.h"

#include <algorithm>

namespace camhost {

// The first gap that is large enough.
std::uint32_t SharedWindow::allocate(std::uint64_t size, std::uint64_t alignment) {
  if (size == 0 || size > kSize) return 0;
  const auto aligned = [alignment](std::uint64_t address) { return (address + alignment - 1) / alignment * alignment; };
  std::uint64_t address = aligned(kBase);
  for (const auto& [base, length] : used_) {
    if (address + size <= base) break;
    address = std::max(address, aligned(base + length));
  }
  if (address + size > kBase + kSize) return 0;
  used_[address] = size;
  const std::uint64_t end = address + size;
  if (address < fresh_) std::fill_n(at(address, size), std::min(end, fresh_) - address, 0);
  fresh_ = std::max(fresh_, end);
  return static_cast<std::uint32_t>(address);
}

}  // namespace camhost
