/*
 * Drives the pin to its active level, lets a timer end the pulse, and keeps the counter's time of
 * both edges. initGlobal comes first, and level and length must be set before pulse.
 */
#include "sensfirm/Vnx/bus/SPISCMDevice.h"

#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_power.h"
#include "sensfirm/kernel/MVK_register.h"
#include "sensfirm/kernel/MVK_timebase.h"

SPISCMDevice SPISCMDevice::global;

void SPISCMDevice::initGlobal(std::uint32_t chipSelect) {
  constexpr std::uint32_t kSystemCounterHz = 24'002'560;
  global.pins_ = &_mvk_gpio;
  global.clockHz_ = kSystemCounterHz;
  global.chipSelect_ = chipSelect;
  global.timer_.callback = end;
  global.timer_.context = &global;
}

void SPISCMDevice::pulse() {
  MVK_power_keep_awake(true);
  asserted = setChipSelect(activeLevel);
  MVK_timer_start(&timer_, pulseLength);
}

std::uint64_t SPISCMDevice::setChipSelect(bool level) {
  // Keeps an interrupt from splitting the read and the write, or from delaying the time taken
  // after them.
  const MVK_interrupt_guard masked;
  const std::uint32_t offset = chipSelect_ * sizeof(std::uint32_t);
  MVK_write32(pins_, offset, (MVK_read32(pins_, offset) & ~1u) | level);
  return MVK_now();
}

void SPISCMDevice::end(void* context) {
  auto* device = static_cast<SPISCMDevice*>(context);
  device->released = device->setChipSelect(!device->activeLevel);
  MVK_power_keep_awake(false);
  // Cleared after `released` is stored, so whoever sees it false finds both times complete.
  device->busy = false;
  if (device->finished) device->finished->signal();
}
