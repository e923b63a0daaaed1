/*
 * Turns a pin's interrupt into a signal for a run loop. The pin, its trigger and its debounce time
 * are set first, since enable hands them to the driver; edge then runs for each interrupt and
 * signals the source.
 */
#include "sensfirm/Vnx/runloop/GpioRunLoopEventSource.h"

#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

namespace {

constexpr std::uint32_t kTriggerHigh = MVK_GPIO_KEEP_PULL | MVK_GPIO_RISING_EDGE;
constexpr std::uint32_t kTriggerLow = MVK_GPIO_KEEP_PULL | MVK_GPIO_FALLING_EDGE;

}  // namespace

void GpioRunLoopEventSource::setPin(std::uint16_t newPin) {
  pin = newPin;
  filter = nullptr;
  debounce = 0;
  registered = false;
}

void GpioRunLoopEventSource::setArgument(std::uint32_t value) {
  tag = static_cast<std::uint8_t>(value);
  // Any value but 0 selects the rising edge, even 256, whose tag is cut to 0.
  triggerMode = value ? kTriggerHigh : kTriggerLow;
}

void GpioRunLoopEventSource::enable() {
  RunLoopEventSource::enable();
  // A pin that is already registered keeps its configuration, so a new trigger or debounce time
  // needs a disable first.
  if (registered) return;
  registered = true;
  MVK_gpio_interrupt interrupt{.tag = tag, .sema = nullptr, .callback = edge, .context = this, .debounce_us = debounce};
  const MVK_status status = MVK_dev_call(MVK_gpio, MVK_GPIO_CONFIGURE, pin, triggerMode, &interrupt);
  if (MVK_ST_IS_ERROR(status)) Vnx_panic_assert("GpioRunLoopEventSource", 68, status);
}

void GpioRunLoopEventSource::disable() {
  if (!registered) return;
  MVK_dev_call(MVK_gpio, MVK_GPIO_INTERRUPT_OFF, pin, 1);
  registered = false;
}

void GpioRunLoopEventSource::edge(void* source) {
  auto* self = static_cast<GpioRunLoopEventSource*>(source);
  self->lastEdge = Vnx_get_current_timestamp();
  // Comes before the filter, so an edge that the filter rejects also uses up the one shot.
  if (self->oneShot) self->disable();
  if (self->filter && !self->filter(self->filterContext)) return;
  self->signal();
}
