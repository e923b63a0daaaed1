#pragma once

#include <bitset>
#include <functional>

#include "standins/machine/GenericTimerModel.h"

namespace senshost {

// The interrupt controller of the sensor processor, which also has the processor's timers.
class InterruptController : public machine::Cells {
 public:
  static constexpr std::uint64_t kBase = 0x2'4A40'0000;
  static constexpr std::uint64_t kSize = 0x4000;

  static constexpr unsigned kLines = 128;  // of peripherals

  // Identifiers of sources, as the firmware reads them: the kind in bits 16 to 18 and the number below.
  static constexpr std::uint32_t line(std::uint32_t number) { return 0x10000 | number; }       // of a peripheral
  static constexpr std::uint32_t localLine(std::uint32_t number) { return 0x40000 | number; }  // of the wrapper itself

  explicit InterruptController(machine::Machine& machine);

  void raise(std::uint32_t identifier);                  // once
  void setLevel(std::uint32_t identifier, bool raised);  // as long as its cause lasts

  std::function<void(unsigned line)> onLocalTaken;  // whoever has the wrapper's line must mask it

  std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
  void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

 private:
  // In the order of identifiers: peripherals' lines, 12 local ones, 2 timers.
  static constexpr unsigned kFirstLocal = kLines;
  static constexpr unsigned kFirstTimer = kFirstLocal + 12;
  static constexpr unsigned kSources = kFirstTimer + 2;
  using Sources = std::bitset<kSources>;

  static unsigned index(std::uint32_t identifier);
  Sources pending();
  std::uint64_t takeHighest();
  void update() { machine_.setInterruptLine(pending().any()); }

  machine::Machine& machine_;
  machine::GenericTimerModel timers_;
  Sources events_;
  Sources levels_;
  Sources masked_;
};

}  // namespace senshost
