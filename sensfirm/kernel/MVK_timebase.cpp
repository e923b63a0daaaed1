#include "sensfirm/kernel/MVK_timebase.h"

#include "hardware/GenericTimer.h"
#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_register.h"

MVK_device* MVK_timebase = nullptr;
std::uint32_t _mvk_counter_hz = GenericTimer::kHz;

namespace {

constexpr std::uint32_t kMicrosecondsPerSecond = 1'000'000;

MVK_counter_device* counter(MVK_device* device) { return static_cast<MVK_counter_device*>(device); }

std::uint64_t read_counter(const MVK_counter_device* self) {
  return MVK_read64(self, GenericTimer::kCounter - GenericTimer::kFrame);
}

std::uint64_t read(MVK_device* device) {
  const MVK_counter_device* self = counter(device);
  const std::uint64_t ticks = read_counter(self);
  return self->offset_negative ? ticks - self->offset : ticks + self->offset;
}

std::uint64_t set(MVK_device* device, std::uint64_t ticks) {
  MVK_counter_device* self = counter(device);
  const MVK_interrupt_guard masked;
  const std::uint64_t raw = read_counter(self);
  self->offset_negative = ticks < raw;
  self->offset = self->offset_negative ? raw - ticks : ticks - raw;
  return 1;
}

// Whole seconds by themselves: the product of some days would overflow.
std::uint64_t convert(std::uint64_t time, std::uint64_t from_hz, std::uint64_t to_hz) {
  return time / from_hz * to_hz + time % from_hz * to_hz / from_hz;
}

std::uint64_t to_us(MVK_device* device, std::uint64_t ticks) {
  const MVK_counter_device* self = counter(device);
  if (self->ticks_per_us) return ticks / self->ticks_per_us;
  return self->freq_hz ? convert(ticks, self->freq_hz, kMicrosecondsPerSecond) : 0;
}

std::uint64_t from_us(MVK_device* device, std::uint64_t microseconds) {
  const MVK_counter_device* self = counter(device);
  if (self->ticks_per_us) return microseconds * self->ticks_per_us;
  return convert(microseconds, kMicrosecondsPerSecond, self->freq_hz);
}

void set_frequency(MVK_counter_device* self, std::uint32_t hz) {
  MVK_assert(hz, "argument1", "generic_timebase");
  self->freq_hz = hz;
  self->ticks_per_us = hz % kMicrosecondsPerSecond ? 0 : hz / kMicrosecondsPerSecond;
}

void clear_offset(MVK_counter_device* self) {
  self->offset = 0;
  self->offset_negative = false;
}

MVK_status control(MVK_device* device, std::uint32_t function, MVK_argument argument, MVK_argument out) {
  MVK_counter_device* self = counter(device);
  switch (function) {
    case MVK_DEV_INIT:
      if (const MVK_status status = MVK_dev_map(self); status != MVK_ST_OK) return status;
      set_frequency(self, _mvk_counter_hz);
      clear_offset(self);
      return MVK_ST_OK;
    case MVK_DEV_RESET:
      clear_offset(self);
      return MVK_ST_OK;
    case MVK_DEV_SUSPEND:
      self->saved_ticks = read(self);
      return MVK_ST_OK;
    case MVK_DEV_RESUME:
      set(self, self->saved_ticks);
      return MVK_ST_OK;
    case MVK_TIMEBASE_FREQUENCY:
      set_frequency(self, argument.as<std::uint32_t>());
      return MVK_ST_OK;
    default:
      return MVK_dev_default_control(device, function, argument, out);
  }
}

MVK_METHOD_TABLE methods[] = {
    MVK_METHOD(MVK_DEV_CONTROL, control),
    MVK_unimplemented,
    MVK_unimplemented,
    MVK_METHOD(MVK_TIMEBASE_READ, read),
    MVK_METHOD(MVK_TIMEBASE_SET, set),
    MVK_METHOD(MVK_TIMEBASE_TO_US, to_us),
    MVK_METHOD(MVK_TIMEBASE_FROM_US, from_us),
};

}  // namespace

MVK_counter_device _mvk_counter{{methods, GenericTimer::kFrame, GenericTimer::kFrameBytes, 0}, 0, 0, 0, false, 0};

std::uint64_t MVK_timebase_get_us(MVK_device* timebase) {
  return MVK_dev_call(timebase, MVK_TIMEBASE_TO_US, MVK_dev_call(timebase, MVK_TIMEBASE_READ));
}

void MVK_timebase_apply_us(MVK_device* timebase, std::int64_t microseconds) {
  if (microseconds < 0) return;
  MVK_dev_call(timebase, MVK_TIMEBASE_SET, MVK_dev_call(timebase, MVK_TIMEBASE_FROM_US, microseconds));
}
