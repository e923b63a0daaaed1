#include "hardware/Hw.h"

#include "hardware/HwPair.h"

// Written in assembly so that the compiler can't choose a form of access that the emulator's monitor doesn't decode.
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

HwPair HwReadPair(std::uint64_t address) {
  HwPair pair;
  asm volatile("ldp %0, %1, [%2]" : "=&r"(pair.first), "=&r"(pair.second) : "r"(address) : "memory");
  return pair;
}

void HwWritePair(std::uint64_t address, HwPair pair) {
  asm volatile("dsb sy\n\tstp %0, %1, [%2]" : : "r"(pair.first), "r"(pair.second), "r"(address) : "memory");
}

void HwWaitForInterrupt() { asm volatile("dsb sy\n\twfi" : : : "memory"); }
