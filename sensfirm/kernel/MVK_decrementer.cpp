#include "sensfirm/kernel/MVK_decrementer.h"

#include <algorithm>

#include "hardware/GenericTimer.h"
#include "sensfirm/kernel/MVK_register.h"
#include "sensfirm/kernel/MVK_timebase.h"
#include "sensfirm/kernel/drivers/MVK_interrupt_controller.h"

MVK_device* MVK_decrementer = nullptr;

namespace {

constexpr char kFile[] = "armv8_decrementer";
constexpr std::uint64_t kValue = GenericTimer::Value(0) - GenericTimer::kFrame;
constexpr std::uint64_t kControl = GenericTimer::Control(0) - GenericTimer::kFrame;
constexpr std::uint64_t kMaxTicks = 0x7fffffff;
constexpr std::uint32_t kMicrosecondsPerSecond = 1'000'000;

MVK_cpu_timer_device* timer(void* device) {
  return static_cast<MVK_cpu_timer_device*>(static_cast<MVK_device*>(device));
}

void stop(const MVK_device* self) { MVK_write32(self, kControl, 0); }

void program(const MVK_device* self, std::uint32_t ticks) {
  MVK_write32(self, kValue, kMaxTicks);  // or an old value would expire at once
  MVK_write32(self, kControl, GenericTimer::kEnable);
  MVK_write32(self, kValue, ticks);
}

MVK_status set(MVK_device* device, std::uint64_t ticks) {
  MVK_cpu_timer_device* self = timer(device);
  const MVK_interrupt_guard masked;
  ticks = std::max<std::uint64_t>(ticks, 1);
  const std::uint64_t first = std::min(ticks, kMaxTicks);
  self->remaining = ticks - first;
  program(self, first);
  return MVK_ST_OK;
}

void expire(void* device) {
  MVK_cpu_timer_device* self = timer(device);
  stop(self);
  if (self->remaining)
    set(self, self->remaining);
  else if (self->handler)
    self->handler(self->handler_context);
}

void raise_expiry_line(void* device) {
  const MVK_cpu_timer_device* self = timer(device);
  stop(self);
  MVK_dev_call(MVK_interrupt_controller, MVK_ICU_TRIGGER, self->expiry_line);
}

MVK_status set_handler(MVK_device* device, MVK_interrupt_handler handler, void* context) {
  timer(device)->handler = handler;
  timer(device)->handler_context = context;
  return MVK_ST_OK;
}

MVK_status remaining(MVK_device* device, std::uint64_t* ticks) {
  const MVK_interrupt_guard masked;
  if (!(MVK_read32(device, kControl) & GenericTimer::kEnable)) return MVK_ST_NOT_READY;
  const auto counting = static_cast<std::int32_t>(MVK_read32(device, kValue));
  *ticks = timer(device)->remaining + std::max(counting, 0);
  return MVK_ST_OK;
}

std::uint64_t divide_up(std::uint64_t value, std::uint64_t divisor) { return (value + divisor - 1) / divisor; }

std::uint64_t to_us(MVK_device* device, std::uint64_t ticks) {
  const MVK_cpu_timer_device* self = timer(device);
  if (self->ticks_per_us) return divide_up(ticks, self->ticks_per_us);
  return self->frequency ? divide_up(ticks * kMicrosecondsPerSecond, self->frequency) : 0;
}

std::uint64_t from_us(MVK_device* device, std::uint64_t microseconds) {
  const MVK_cpu_timer_device* self = timer(device);
  MVK_assert(self->frequency, "instance->frequency != 0", kFile);
  if (self->ticks_per_us) return microseconds * self->ticks_per_us;
  return divide_up(microseconds * self->frequency, kMicrosecondsPerSecond);
}

void set_frequency(MVK_cpu_timer_device* self, std::uint32_t hz) {
  MVK_assert(hz, "freq", kFile);
  self->frequency = hz;
  self->ticks_per_us = hz % kMicrosecondsPerSecond ? 0 : hz / kMicrosecondsPerSecond;
}

MVK_status open(MVK_cpu_timer_device* self) {
  if (const MVK_status status = MVK_dev_map(self); status != MVK_ST_OK) return status;
  set_frequency(self, _mvk_counter_hz);
  stop(self);
  MVK_interrupt_set_handler(self->line, self->expiry_line ? raise_expiry_line : expire, self);
  if (self->expiry_line) {
    MVK_interrupt_set_handler(self->expiry_line, expire, self);
    MVK_dev_call(MVK_interrupt_controller, MVK_ICU_SET_OPTIONS, self->expiry_line, MVK_ICU_SOFTWARE_TRIGGERED);
    MVK_interrupt_enable(self->expiry_line);
  }
  MVK_interrupt_enable(self->line);
  return MVK_ST_OK;
}

void enable(MVK_cpu_timer_device* self, bool on) {
  self->remaining = 0;
  on ? program(self, kMaxTicks) : stop(self);
}

MVK_status control(MVK_device* device, std::uint32_t function, MVK_argument argument, MVK_argument out) {
  MVK_cpu_timer_device* self = timer(device);
  switch (function) {
    case MVK_DEV_INIT:
      return open(self);
    case MVK_DEV_METHOD:
      return MVK_dev_get_method(device, argument, out);
    case MVK_DECREMENTER_FREQUENCY:
      set_frequency(self, argument.as<std::uint32_t>());
      return MVK_ST_OK;
    case MVK_DECREMENTER_ENABLE:
      enable(self, argument.as<bool>());
      return MVK_ST_OK;
    default:
      return MVK_ST_BAD_FUNCTION;
  }
}

MVK_METHOD_TABLE methods[] = {
    MVK_METHOD(MVK_DEV_CONTROL, control),
    MVK_unimplemented,
    MVK_unimplemented,
    MVK_METHOD(MVK_DECREMENTER_SET_HANDLER, set_handler),
    MVK_METHOD(MVK_DECREMENTER_SET, set),
    MVK_unimplemented,
    MVK_METHOD(MVK_DECREMENTER_REMAINING, remaining),
    MVK_METHOD(MVK_DECREMENTER_TO_US, to_us),
    MVK_METHOD(MVK_DECREMENTER_FROM_US, from_us),
};

}  // namespace

MVK_cpu_timer_device _mvk_cpu_timer{{methods, GenericTimer::kFrame, GenericTimer::kFrameBytes, 0},
                                    MVK_PHYSICAL_TIMER_INTERRUPT,
                                    0,
                                    0,
                                    0,
                                    0,
                                    nullptr,
                                    nullptr};

void MVK_decrementer_set_us(MVK_device* decrementer, std::int64_t microseconds) {
  const std::uint64_t us = std::max<std::int64_t>(microseconds, 0);
  MVK_dev_call(decrementer, MVK_DECREMENTER_SET, MVK_dev_call(decrementer, MVK_DECREMENTER_FROM_US, us));
}

void MVK_decrementer_set_at(MVK_device* decrementer, std::uint64_t microseconds) {
  MVK_decrementer_set_us(decrementer, microseconds - MVK_timebase_get_us(MVK_timebase));
}
