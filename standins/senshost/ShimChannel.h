#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <vector>

#include "standins/machine/Machine.h"

namespace senshost {

// A channel of the DMA shim: a FIFO for each direction between memory and a serial port.
class ShimChannel : public machine::Cells {
 public:
  enum Direction : unsigned { kTransmit, kReceive, kDirections };

  ShimChannel(machine::Machine& machine, std::uint64_t base);

  // The port's side.
  bool take(std::uint8_t& byte);  // false when there is none
  bool give(std::uint8_t byte);   // false when it is lost
  bool holds() const { return !fifos_[kReceive].empty(); }
  std::function<void()> onFilled;
  // Of the port: bytes have come, no more follow, and some may still lie there. The firmware is told however few
  // they are.
  std::function<bool()> isIdle = [] { return false; };

  // The controller's side.
  bool isReady(Direction direction);
  std::function<void()> onChange;

  std::vector<unsigned> widths;  // of the firmware's accesses to the data

  std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
  void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

 private:
  std::uint32_t reg(Direction direction, std::uint64_t offset);
  std::size_t size(Direction direction);

  std::deque<std::uint8_t> fifos_[kDirections];
};

}  // namespace senshost
