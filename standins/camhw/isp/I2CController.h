#pragma once

#include <cstdint>
#include <deque>
#include <optional>

#include "standins/camhw/isp/InterruptLines.h"
#include "standins/machine/I2CBus.h"
#include "standins/machine/Machine.h"

namespace camhw {

// One of the ISP's four I2C masters, with its bus at 1 MHz. A transaction starts when its stop is in the command FIFO
// and the end of the last one has been acknowledged. The chip sees all of it at the moment that it ends.
class I2CController : public machine::Cells {
 public:
  static constexpr unsigned kCount = 4;
  static constexpr std::uint64_t kFirstBase = 0x2'2BAB'0000;
  static constexpr std::uint64_t kBytes = 0x1000;

  I2CController(machine::Machine& machine, unsigned index, InterruptLines lines);

  // While a chip holds the clock line low, no transaction ends.
  void holdClock(bool held);

  std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
  void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

  machine::I2CBus bus;

 private:
  void flush();
  void update();
  void endTransaction();

  machine::Clock& clock_;
  const unsigned index_;
  const InterruptLines lines_;
  std::deque<std::uint32_t> commands_;
  std::deque<std::uint8_t> received_;
  std::optional<machine::Clock::Key> running_;
  std::uint32_t events_ = 0;
  std::uint32_t enabled_ = 0;
  bool clockHeld_ = false;
};

}  // namespace camhw
