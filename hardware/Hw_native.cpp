#include "hardware/Hw.h"

#include "hardware/HwLine_native.h"
#include "hardware/HwPair.h"
#include "hardware/HwTranslate_native.h"
#include "standins/machine/Machine.h"

using machine::Machine;

std::uint64_t (*HwTranslate)(std::uint64_t address) = nullptr;

namespace {
std::uint64_t physical(std::uint64_t address) { return HwTranslate ? HwTranslate(address) : address; }
}  // namespace

#define DEFINE_ACCESS(bits)                                                                                    \
  std::uint##bits##_t HwRead##bits(std::uint64_t address) {                                                    \
    const auto value = static_cast<std::uint##bits##_t>(Machine::current().read(physical(address), bits / 8)); \
    HwTakeInterrupts();                                                                                        \
    return value;                                                                                              \
  }                                                                                                            \
  void HwWrite##bits(std::uint64_t address, std::uint##bits##_t value) {                                       \
    Machine::current().write(physical(address), bits / 8, value);                                              \
    HwTakeInterrupts();                                                                                        \
  }

DEFINE_ACCESS(8)
DEFINE_ACCESS(16)
DEFINE_ACCESS(32)
DEFINE_ACCESS(64)

HwPair HwReadPair(std::uint64_t address) {
  const HwPair pair{Machine::current().read(physical(address), 8), Machine::current().read(physical(address + 8), 8)};
  HwTakeInterrupts();
  return pair;
}

void HwWritePair(std::uint64_t address, HwPair pair) {
  Machine::current().write(physical(address), 8, pair.first);
  Machine::current().write(physical(address + 8), 8, pair.second);
  HwTakeInterrupts();
}

void HwWaitForInterrupt() {
  Machine::current().waitForInterrupt();
  HwTakeInterrupts();
}
