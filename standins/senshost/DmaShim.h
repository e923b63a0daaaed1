#pragma once

#include <map>

#include "standins/senshost/InterruptController.h"
#include "standins/senshost/ShimChannel.h"

namespace senshost {

// The controller of the FIFOs between memory and the serial ports.
class DmaShim : public machine::Cells {
 public:
  DmaShim(machine::Machine& machine, InterruptController& interrupts);

  ShimChannel serial;  // of the first UART
  ShimChannel audioIn;
  ShimChannel audioOut;

  void lose(ShimChannel::Direction direction, unsigned channel);    // a FIFO ran empty or over
  void expire(ShimChannel::Direction direction, unsigned channel);  // nothing came for the channel's time

  std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
  void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

 private:
  std::uint32_t ready(ShimChannel::Direction direction);
  void update();

  InterruptController& interrupts_;
  const std::map<unsigned, ShimChannel*> channels_;
  std::uint32_t enabled_[ShimChannel::kDirections] = {};
  std::uint32_t lost_[ShimChannel::kDirections] = {};
  std::uint32_t expired_[ShimChannel::kDirections] = {};
};

}  // namespace senshost
