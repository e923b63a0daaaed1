/*
 * Routes each register access to the device whose window covers the address, as an offset within
 * that window. The remaining addresses fall to cells, kept in pages that come into being with the
 * first write.
 */
#include "standins/machine/Bus.h"

#include <cstring>
#include <ranges>

namespace machine {

// Registers are aligned to their size, so no access crosses a page.
std::uint64_t Cells::read(std::uint64_t offset, unsigned bytes) {
  auto page = pages_.find(offset / kPageBytes);
  std::uint64_t value = 0;
  // Reading doesn't create a page. A narrow read fills the low bytes of the zeroed value, which
  // relies on a little-endian host.
  if (page != pages_.end()) std::memcpy(&value, &page->second[offset % kPageBytes], bytes);
  return value;
}

void Cells::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
  // A page made here starts out zeroed, so its unwritten registers still read 0.
  std::memcpy(&pages_[offset / kPageBytes][offset % kPageBytes], &value, bytes);
}

const Bus::Window& Bus::find(std::uint64_t address) const {
  // Goes from the newest window to the oldest, so a later device covers an earlier one. An address
  // below the base wraps round to a huge offset, so one comparison checks both ends.
  for (const Window& window : std::views::reverse(windows_))
    if (address - window.base < window.size) return window;
  // Reached only by the highest address, which the first window's size just leaves out.
  return windows_.front();
}

std::uint64_t Bus::read(std::uint64_t address, unsigned bytes) {
  const Window& window = find(address);
  return window.device->read(address - window.base, bytes);
}

void Bus::write(std::uint64_t address, unsigned bytes, std::uint64_t value) {
  const Window& window = find(address);
  window.device->write(address - window.base, bytes, value);
}

}  // namespace machine
