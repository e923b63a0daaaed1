#pragma once

#include <cstdint>

#include "standins/camhw/isp/InterruptLines.h"
#include "standins/machine/Machine.h"

namespace camhw {

// The receiver of the serial sensor links. Its PHY and lanes come up as soon as they are asked to.
class LinkReceiver : public machine::Cells {
 public:
  explicit LinkReceiver(machine::Machine& machine);

  // Tests clear these.
  bool phyAnswers = true;
  bool lanesAnswer = true;

  std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
};

// The controller block of a CSI-2 receiver. It reports only the errors that it is given.
class CsiReceiver : public machine::Cells {
 public:
  CsiReceiver(machine::Machine& machine, unsigned receiver, InterruptLines lines);

  void report(std::uint32_t interruptBits, std::uint32_t errorDetail);

  void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

 private:
  void updateLine();

  InterruptLines lines_;
  unsigned line_;
};

}  // namespace camhw
