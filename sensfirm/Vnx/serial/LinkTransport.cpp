#include "sensfirm/Vnx/serial/LinkTransport.h"

#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/drivers/MVK_gpio.h"
#include "sensfirm/kernel/drivers/MVK_pmgr.h"

namespace {
void ignoreEdges(std::uint16_t pin) { MVK_dev_call(MVK_gpio, MVK_GPIO_INTERRUPT_OFF, pin, 1); }
}  // namespace

void LinkTransport::registerCallback(CallbackKind kind, CallbackFunction function, void* context) {
  callbacks_[kind] = {function, context};
}

void LinkTransport::configureLine(Line line, LineKind kind, Pull pull) {
  const std::uint16_t pin = line == kAttentionLine ? wiring_.attentionPin : wiring_.secondPin;
  if (line == kAttentionLine && armed_) {
    ignoreEdges(pin);
    armed_ = false;
  }
  const std::uint32_t configuration = std::uint32_t{kind} | std::uint32_t{pull};
  if (kind != kLineRisingEdge && kind != kLineFallingEdge) {
    MVK_dev_call(MVK_gpio, MVK_GPIO_CONFIGURE, pin, configuration, nullptr);
    return;
  }
  if (line != kAttentionLine) MVK_panic("unsupported");
  armed_ = true;
  MVK_gpio_interrupt interrupt{.tag = 0, .sema = nullptr, .callback = onAttention, .context = this, .debounce_us = 0};
  MVK_dev_call(MVK_gpio, MVK_GPIO_CONFIGURE, pin, configuration, &interrupt);
}

void LinkTransport::onAttention(void* transport) {
  const auto* self = static_cast<const LinkTransport*>(transport);
  ignoreEdges(self->wiring_.attentionPin);
  if (self->statistics_) {
    ++self->statistics_->words[kAttentions];
    ++self->statistics_->words[kAttentions + 1];
  }
  self->call(kAttention);
}

void LinkTransport::setClock(std::uint32_t baud, std::uint32_t stopBits) {
  control(MVK_UART_BAUD, baud);
  control(MVK_UART_STOP_BITS, stopBits);
}

void LinkTransport::power(bool on) {
  const MVK_interrupt_id line = port()->irq;
  if (!on) MVK_interrupt_disable(line);
  MVK_dev_call(&_mvk_pmgr, MVK_PMGR_SET_STATE, wiring_.powerDomain, on ? MVK_PMGR_ON : MVK_PMGR_OFF);
  if (on) MVK_interrupt_enable(line);
}

void LinkTransport::deviceControl36(MVK_device* port, std::int64_t timeout) {
  MVK_dev_control(port, MVK_UART_DRAIN, &timeout);
}

MVK_status LinkTransport::control(std::uint32_t function, MVK_argument first, MVK_argument second) const {
  return MVK_dev_control(port(), function, first, second);
}

void LinkTransport::call(CallbackKind kind) const {
  if (callbacks_[kind].function) callbacks_[kind].function(callbacks_[kind].context);
}
