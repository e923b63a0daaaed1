#pragma once

#include <bitset>

#include "standins/machine/GenericTimerModel.h"

namespace camhost {

// The camera processor's interrupt controller. Interrupts have the firmware's numbers: 0 to 103 are lines, 105 and 106
// the generic timers, 107 to 110 the mailboxes. Registers without a part in this are plain cells.
class InterruptController : public machine::Cells {
 public:
  explicit InterruptController(machine::Machine& machine);

  static bool exists(std::uint64_t interrupt);
  void raise(unsigned interrupt);
  void lower(unsigned interrupt);  // for the lines that stay raised until their cause has gone

  std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
  void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

 private:
  static constexpr unsigned kInterrupts = 111;
  using Interrupts = std::bitset<kInterrupts>;

  static Interrupts lines(std::uint64_t offset, std::uint64_t value);
  static Interrupts mailboxes(std::uint64_t value);
  std::uint64_t nextEvent();
  void acknowledgeTimer(unsigned timer);
  void update() { machine_.setInterruptLine((pending_ & ~masked_).any()); }

  machine::Machine& machine_;
  machine::GenericTimerModel timers_;
  Interrupts pending_;
  Interrupts masked_;
};

}  // namespace camhost
