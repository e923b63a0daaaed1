#include "hardware/Hw.h"

// Written in assembly so that the compiler can't choose a paired or post-indexed access, which can't be trapped.
#define DEFINE_ACCESS(bits, load, store, width)                                                    \
  std::uint##bits##_t HwRead##bits(std::uint64_t address) {                                        \
    std::uint##bits##_t value;                                                                     \
    asm volatile(load " %" width "0, [%1]" : "=r"(value) : "r"(address) : "memory");               \
    return value;                                                                                  \
  }                                                                                                \
  void HwWrite##bits(std::uint64_t address, std::uint##bits##_t value) {                           \
    asm volatile("dsb sy\n\t" store " %" width "0, [%1]" : : "r"(value), "r"(address) : "memory"); \
  }

DEFINE_ACCESS(8, "ldrb", "strb", "w")
DEFINE_ACCESS(16, "ldrh", "strh", "w")
DEFINE_ACCESS(32, "ldr", "str", "w")
DEFINE_ACCESS(64, "ldr", "str", "x")

void HwWaitForInterrupt() { asm volatile("dsb sy\n\twfi" : : : "memory"); }
