#pragma once

#include "standins/machine/I2CBus.h"
#include "standins/senshost/InterruptController.h"
#include "standins/senshost/PowerManager.h"

namespace senshost {

// An I2C controller of the sensor processor. It takes command words from the firmware or from its sequencer.
class I2CController : public machine::Cells {
 public:
  I2CController(PowerManager& power, PowerManager::Domain domain, InterruptController& interrupts, std::uint64_t base,
                std::uint32_t line);

  machine::I2CBus bus;
  bool stuck = false;  // no transaction ends any more

  // For the sequencer. False when the bus fails, of which the firmware is told.
  bool run(std::uint32_t command, std::deque<std::uint8_t>& received);

  std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
  void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

 private:
  void execute(std::uint32_t command);
  void report(std::uint32_t added);
  std::uint32_t status();

  InterruptController& interrupts_;
  const std::uint32_t line_;
  std::deque<std::uint8_t> received_;
  std::uint32_t status_ = 0;
  bool failed_ = false;  // commands are lost until the queues are flushed
};

}  // namespace senshost
