#pragma once

#include <functional>
#include <vector>

#include "standins/senshost/InterruptController.h"
#include "standins/senshost/PowerManager.h"
#include "standins/senshost/ShimChannel.h"

namespace senshost {

// An audio serial port with sub-module A of each direction. Its FIFOs hold nothing: frames go straight between the wire
// and the shim, a millisecond's worth or less at a time, for as long as the sub-module and the shim's channel are
// enabled.
class AudioPort : public machine::Cells {
 public:
  struct Frame {
    std::int16_t channels[2];
  };
  static constexpr unsigned kReceiveRate = 16000;  // Hz
  static constexpr unsigned kTransmitRate = 48000;

  AudioPort(machine::Machine& machine, PowerManager& power, InterruptController& interrupts, unsigned instance,
            ShimChannel& shim);

  std::function<Frame()> source = [] { return Frame{}; };
  std::vector<Frame> sent;
  bool stalled = false;  // nothing is sent

  std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
  void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

 private:
  // Its flush bits clear themselves, and its level is 0.
  struct Fifo : machine::Device {
    std::uint64_t read(std::uint64_t, unsigned) override { return 0; }
    void write(std::uint64_t, unsigned, std::uint64_t) override {}
  };

  bool isEnabled(std::uint32_t control);
  void schedule();
  void receive();
  void transmit();
  void updateLine();

  machine::Clock& clock_;
  InterruptController& interrupts_;
  const std::uint32_t line_;
  ShimChannel& shim_;
  Fifo fifo_;
  std::uint32_t events_ = 0;
  bool isScheduled_ = false;
};

}  // namespace senshost
