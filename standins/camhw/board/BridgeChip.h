#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <vector>

#include "standins/camhw/isp/SpmiMaster.h"
#include "standins/machine/I2CBus.h"

namespace camhw {

// The SPMI slave with four I2C channels at 1 MHz, each with a FIFO of commands and one of read data for two priorities.
// A command that no chip answers stops its channel until it is skipped. While a channel is paused, a skip empties the
// FIFO. A command that does not fit is an error.
class BridgeChip : public SpmiSlave {
 public:
  static constexpr unsigned kSlave = 9;
  enum class Revision { A0, B0 };

  BridgeChip(machine::Machine& machine, SpmiMaster& master, Revision revision);

  std::uint8_t readRegister(std::uint16_t number) override;
  void writeRegister(std::uint16_t number, std::uint8_t value) override;
  bool isFifo(std::uint16_t number) const override;

  machine::I2CBus& bus(unsigned channel) { return channels_[channel].bus; }
  void holdClock(unsigned channel, bool held);  // While a chip holds the clock line low, no command starts.

  std::vector<std::uint8_t> commandBytes;  // all that were written

 private:
  struct Channel {
    machine::I2CBus bus;
    std::deque<std::uint8_t> commands[2];
    std::deque<std::uint8_t> data[2];
    std::optional<machine::Clock::Key> running;
    bool refused = false;
    bool clockHeld = false;
  };

  std::uint8_t& at(unsigned channel, unsigned offset);
  std::uint8_t idOf(std::uint8_t header) const;
  unsigned payloadOf(const std::deque<std::uint8_t>& fifo) const;
  std::size_t commandSize(const std::deque<std::uint8_t>& fifo) const;  // 0 while it is not whole
  void fifoControl(unsigned channel, std::uint8_t value);
  void update(unsigned channel);
  void run(unsigned channel, unsigned priority);

  machine::Clock& clock_;
  SpmiMaster& master_;
  const Revision revision_;
  Channel channels_[4];
};

}  // namespace camhw
