#pragma once

#include <array>

#include "sensfirm/Vnx/board/SensorWiring.h"
#include "sensfirm/Vnx/bus/QuarnSMBDevice.h"
#include "sensfirm/Vnx/runloop/RunLoopEventSource.h"

class RunLoop;

// Has the sequencer write a register of a slave again and again, without the processor.
class PeriodicWrite {
 public:
  PeriodicWrite(MVK_device* bus, const SensorWiring::I2CSensor& wiring, QuarnSMBDevice* slave);

  void attach(RunLoop* runLoop);
  // The interval is in microseconds. On a board that has no sequence for it the system stops.
  void start(std::uint8_t address, std::uint8_t value, std::uint32_t interval);
  void stop();

 private:
  void takeResults();

  SCMController* const controller_;
  QuarnSMBSequence sequence_;
  std::array<QuarnSMBOperation, 2> operations_;
  RunLoopEventSource source_;
};
