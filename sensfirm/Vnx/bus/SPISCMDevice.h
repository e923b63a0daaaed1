#pragma once

#include <atomic>
#include <cstdint>

#include "sensfirm/Vnx/runloop/RunLoopEventSource.h"
#include "sensfirm/Vnx/service/Vnx_status.h"
#include "sensfirm/kernel/MVK_timer.h"
#include "sensfirm/kernel/drivers/MVK_gpio.h"

// Drives a chip-select pin for a while and knows exactly for how long: the reference by which other clocks are
// measured.
class SPISCMDevice {
 public:
  static SPISCMDevice global;  // after initGlobal
  static void initGlobal(std::uint32_t chipSelect);

  std::uint32_t clock() const { return clockHz_; }  // of the system counter, in which times are given
  void pulse();
  std::uint64_t setChipSelect(bool level);  // returns when that was

  // Of the next pulse.
  bool activeLevel = true;
  std::uint64_t pulseLength = 0;           // microseconds
  RunLoopEventSource* finished = nullptr;  // signalled at the end

  std::atomic<bool> busy = false;  // set by whoever wants a pulse, cleared at its end
  std::uint64_t asserted = 0;
  std::uint64_t released = 0;

 private:
  static void end(void* device);

  MVK_device* pins_ = nullptr;
  std::uint32_t clockHz_ = 0;
  std::uint32_t chipSelect_ = 0;
  MVK_timer timer_;
};
