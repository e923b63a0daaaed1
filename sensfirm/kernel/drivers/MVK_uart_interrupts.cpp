// Passes a port's interrupts on to the callbacks that its user has set. Those without a callback are off.

#include "sensfirm/kernel/drivers/MVK_uart_parts.h"

namespace {

constexpr std::uint64_t kErrors = 0x14;
constexpr std::uint32_t kErrorKinds[] = {1, 2, 4};
constexpr std::uint32_t kBreak = 1u << 3;

// The status register.
constexpr std::uint32_t kSource3 = 1u << 3;
constexpr std::uint32_t kSource4 = 1u << 4;
constexpr std::uint32_t kSource5 = 1u << 5;
constexpr std::uint32_t kError = 1u << 6;

// The control register.
constexpr std::uint32_t kEnable3 = 1u << 7 | 1u << 9 | 1u << 11;
constexpr std::uint32_t kEnable4 = 1u << 12;
constexpr std::uint32_t kEnable5 = 1u << 13;
constexpr std::uint32_t kEnableErrors = 1u << 14;

void call(const MVK_uart_callback<MVK_uart_handler>& callback) {
  if (callback.function) callback.function(callback.context);
}

// One read of the register serves break and errors. A value of 13 calls line_break for bit 3, then
// the error handler twice, with 1 and with 4.
void report_errors(const MVK_uart_device* self) {
  const std::uint32_t errors = MVK_read32(self, kErrors);
  if (errors & kBreak) call(self->line_break);
  for (const std::uint32_t kind : kErrorKinds)
    if (errors & kind && self->error.function) self->error.function(self->error.context, kind);
}

// Looks at the pointer again after the callback has run, so one that has just taken itself away is
// not enabled anew.
void rearm_source_3(const MVK_uart_device* self) {
  if (!self->source_3.function) return;
  _mvk_uart_change(self, _MVK_UART_CONTROL, kEnable3, 0);
  _mvk_uart_change(self, _MVK_UART_CONTROL, 0, kEnable3);
}

// Break and errors share kEnableErrors, so that bit goes off only when neither has a callback; the
// other sources follow their own pointer. The callback is stored before its source is enabled.
template <typename Callback>
MVK_status set(MVK_uart_device* self, Callback MVK_uart_device::*callback, MVK_argument handler, MVK_argument context,
               std::uint32_t enable) {
  self->*callback = {handler.as<decltype(Callback::function)>(), context.as<void*>()};
  const bool errors = self->error.function || self->line_break.function;
  const bool wanted = enable == kEnableErrors ? errors : (self->*callback).function != nullptr;
  _mvk_uart_change(self, _MVK_UART_CONTROL, enable, wanted ? enable : 0);
  return MVK_ST_OK;
}

}  // namespace

void _mvk_uart_on_interrupt(void* device) {
  const auto* self = static_cast<const MVK_uart_device*>(device);
  const std::uint32_t status = MVK_read32(self, _MVK_UART_STATUS);
  // Acknowledged before the callbacks run, so that an event which comes during one of them is not
  // wiped out with those being handled.
  MVK_write32(self, _MVK_UART_STATUS, status);
  if (status & kError) report_errors(self);
  if (status & kSource5) call(self->transmit);
  if (status & kSource4) call(self->source_4);
  if (!(status & kSource3)) return;
  call(self->source_3);
  rearm_source_3(self);
}

MVK_status _mvk_uart_set_callback(MVK_uart_device* self, std::uint32_t function, MVK_argument handler,
                                  MVK_argument context) {
  // Without a line nothing would call the handler.
  if (!self->irq) return MVK_ST_NOT_SUPPORTED;
  // Keeps the interrupt handler from seeing a new function with an old context. Within empty_fifo
  // the line is off already, and this guard then leaves it off.
  const _mvk_uart_line_guard masked(self->irq);
  switch (function) {
    case MVK_UART_TRANSMIT_CALLBACK:
      // Acknowledges an earlier event, or the new callback could be called for something that
      // happened before it was set.
      MVK_write32(self, _MVK_UART_STATUS, kSource5);
      return set(self, &MVK_uart_device::transmit, handler, context, kEnable5);
    case MVK_UART_SOURCE_4_CALLBACK:
      return set(self, &MVK_uart_device::source_4, handler, context, kEnable4);
    case MVK_UART_SOURCE_3_CALLBACK:
      return set(self, &MVK_uart_device::source_3, handler, context, kEnable3);
    case MVK_UART_BREAK_CALLBACK:
      return set(self, &MVK_uart_device::line_break, handler, context, kEnableErrors);
    case MVK_UART_ERROR_CALLBACK:
      return set(self, &MVK_uart_device::error, handler, context, kEnableErrors);
    default:
      return MVK_ST_BAD_FUNCTION;
  }
}
