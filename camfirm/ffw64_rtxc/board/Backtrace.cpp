#include "camfirm/ffw64_rtxc/board/Backtrace.h"

#include "camfirm/ffw64_rtxc/board/StartUp.h"

constinit std::uint64_t heapbot = 0;
constinit std::uint64_t heaptop = 0;

namespace {

// A broken chain must not lead to a second exception.
bool isAcceptable(const sFrameRecord* record) {
  const auto address = reinterpret_cast<std::uintptr_t>(record);
  if (address % 2 != 0) return false;
  if (!heapbot || !heaptop) return true;
  return IsOnStartUpStack(address) || (address >= heapbot && address <= heaptop);
}

const sFrameRecord* outer(const sFrameRecord* record) {
  return record->previous > record && isAcceptable(record->previous) ? record->previous : nullptr;
}

}  // namespace

std::uint32_t WalkFrames(const sFrameRecord* record, std::uint32_t skipped, std::uint32_t* addresses,
                         std::uint32_t maximum) {
  while (record && skipped-- > 0) record = outer(record);
  std::uint32_t count = 0;
  for (; record && count < maximum; record = outer(record))
    addresses[count++] = static_cast<std::uint32_t>(record->returnAddress);
  while (count > 0 && addresses[count - 1] == 0) --count;
  return count;
}
