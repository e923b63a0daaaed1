/*
 * Times one pulse by the tick stamps of its edges; the exchange on busy keeps a second start out.
 */
#include "sensfirm/Vnx/bus/IntervalMeter.h"

VnxStatus IntervalMeter::start() {
  constexpr std::uint64_t kPulseLength = 1000;  // microseconds
  if (device_->busy.exchange(true)) return VNX_ST_BUSY;
  device_->activeLevel = true;
  device_->pulseLength = kPulseLength;
  device_->pulse();
  return VNX_ST_OK;
}

std::uint64_t IntervalMeter::elapsed() const { return device_->busy ? 0 : device_->released - device_->asserted; }
