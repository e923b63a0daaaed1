#include "hardware/Hw.h"

#include "hardware/HwLine_native.h"
#include "hardware/HwPair.h"
#include "hardware/HwTranslate_native.h"
#include "standins/machine/Machine.h"

using machine::Machine;

std::uint64_t (*HwTranslate)(std::uint64_t address) = nullptr;
bool HwFirmwareRuns = false;

namespace {
std::uint64_t physical(std::uint64_t address) { return HwTranslate ? HwTranslate(address) : address; }

struct MachineActs {
  MachineActs() { HwFirmwareRuns = false; }
  ~MachineActs() { HwFirmwareRuns = true; }
};

std::uint64_t read(std::uint64_t address, unsigned bytes) {
  const std::uint64_t place = physical(address);
  const MachineActs acts;
  return Machine::current().read(place, bytes);
}

void write(std::uint64_t address, unsigned bytes, std::uint64_t value) {
  const std::uint64_t place = physical(address);
  const MachineActs acts;
  Machine::current().write(place, bytes, value);
}
}  // namespace

#define DEFINE_ACCESS(bits)                                                       \
  std::uint##bits##_t HwRead##bits(std::uint64_t address) {                       \
    const auto value = static_cast<std::uint##bits##_t>(read(address, bits / 8)); \
    HwTakeInterrupts();                                                           \
    return value;                                                                 \
  }                                                                               \
  void HwWrite##bits(std::uint64_t address, std::uint##bits##_t value) {          \
    write(address, bits / 8, value);                                              \
    HwTakeInterrupts();                                                           \
  }

DEFINE_ACCESS(8)
DEFINE_ACCESS(16)
DEFINE_ACCESS(32)
DEFINE_ACCESS(64)

HwPair HwReadPair(std::uint64_t address) {
  const HwPair pair{read(address, 8), read(address + 8, 8)};
  HwTakeInterrupts();
  return pair;
}

void HwWritePair(std::uint64_t address, HwPair pair) {
  write(address, 8, pair.first);
  write(address + 8, 8, pair.second);
  HwTakeInterrupts();
}

void HwWaitForInterrupt() {
  {
    const MachineActs acts;
    Machine::current().waitForInterrupt();
  }
  HwTakeInterrupts();
}
