#include <cstdint>

#include "hardware/HwInterrupt.h"

namespace {
constexpr std::uint64_t kMasked = 1 << 7;  // DAIF.I
}

bool HwInterruptsOpen() {
  std::uint64_t flags;
  asm volatile("mrs %0, daif" : "=r"(flags));
  return !(flags & kMasked);
}

bool HwMaskInterrupts() {
  const bool open = HwInterruptsOpen();
  asm volatile("msr daifset, #2" : : : "memory");
  return open;
}

void HwOpenInterrupts() { asm volatile("msr daifclr, #2\n\tisb" : : : "memory"); }
