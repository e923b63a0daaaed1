#include "sensfirm/kernel/drivers/MVK_shim.h"

#include <bit>
#include <initializer_list>

#include "sensfirm/kernel/MVK_heap.h"
#include "sensfirm/kernel/drivers/MVK_shim_parts.h"

namespace {

constexpr MVK_shim_direction kDirections[] = {MVK_SHIM_TX, MVK_SHIM_RX};

MVK_shim_controller* shim(MVK_device* device) { return static_cast<MVK_shim_controller*>(device); }

// Serves the channels of one direction whose bits are set. Returns false when there are none.
bool serve(const MVK_shim_controller* self, _mvk_shim_register pending, MVK_shim_direction direction,
           void (*serve_one)(MVK_shim_channel*)) {
  const std::uint32_t channels = _mvk_shim_read(self, pending, direction);
  for (std::uint32_t left = channels; left; left &= left - 1) {
    const std::uint32_t index = std::countr_zero(left);
    MVK_shim_channel* channel = index < self->n_channels ? self->channels[direction][index] : nullptr;
    MVK_assert(channel, "channel != NULL", "dev_shim_v2");
    serve_one(channel);
  }
  return channels;
}

void report_ready(MVK_shim_channel* channel) {
  _mvk_shim_write(channel, _MVK_SHIM_READY_OFF);
  MVK_assert(channel->ready.function, "channel->callback != NULL", "dev_shim_v2");
  channel->ready.function(channel->ready.context);
}

void report_timeout(MVK_shim_channel* channel) {
  _mvk_shim_write(channel, _MVK_SHIM_TIMEOUT_OFF);
  MVK_assert(channel->timeout.function, "channel->timeout_callback != NULL", "dev_shim_v2");
  channel->timeout.function(channel->timeout.context);
}

void serve_all(const MVK_shim_controller* self, _mvk_shim_register pending, void (*serve_one)(MVK_shim_channel*)) {
  while (serve(self, pending, MVK_SHIM_RX, serve_one) | serve(self, pending, MVK_SHIM_TX, serve_one)) {
  }
}

void on_ready(void* self) { serve_all(static_cast<MVK_shim_controller*>(self), _MVK_SHIM_READY_PENDING, report_ready); }
void on_timeout(void* self) {
  serve_all(static_cast<MVK_shim_controller*>(self), _MVK_SHIM_TIMEOUT_PENDING, report_timeout);
}

// A FIFO ran empty or over: data is lost.
[[noreturn]] void on_unavailable(void* device) {
  const auto* self = static_cast<const MVK_shim_controller*>(device);
  constexpr const char* kNames[] = {"tx", "rx"};
  const char* name = "unknown";
  int channel = -1;
  for (const MVK_shim_direction direction : kDirections) {
    const std::uint32_t channels = _mvk_shim_read(self, _MVK_SHIM_UNAVAILABLE_PENDING, direction);
    if (!channels) continue;
    name = kNames[direction];
    channel = std::bit_width(channels) - 1;
    break;
  }
  MVK_panic("ShimUnavl:%d,%s,%d", self->shim_id, name, channel);
}

void clear_group(const MVK_shim_controller* self, std::uint32_t group) {
  constexpr std::uint32_t kAll = 0x1ffff;
  for (const _mvk_shim_register which : {_MVK_SHIM_READY_OFF, _MVK_SHIM_UNAVAILABLE_CLEAR, _MVK_SHIM_TIMEOUT_OFF})
    for (const MVK_shim_direction direction : kDirections)
      MVK_write32(self, _mvk_shim_offset(group, which, direction), kAll);
}

void tell_channels(const MVK_shim_controller* self, std::uint32_t function) {
  for (const MVK_shim_direction direction : kDirections)
    for (std::uint32_t i = 0; i < self->n_channels; ++i)
      if (MVK_shim_channel* channel = self->channels[direction][i]) MVK_dev_control(channel, function);
}

MVK_status resume(const MVK_shim_controller* self) {
  clear_group(self, self->cpu_group);
  for (std::uint32_t left = self->extra_groups; left; left &= left - 1) clear_group(self, std::countr_zero(left));
  for (const MVK_interrupt_id irq : {self->irq_ready, self->irq_timeout, self->irq_unavailable})
    MVK_interrupt_enable(irq);
  tell_channels(self, MVK_DEV_RESUME);
  return MVK_ST_OK;
}

MVK_status suspend(const MVK_shim_controller* self) {
  for (const MVK_interrupt_id irq : {self->irq_ready, self->irq_timeout, self->irq_unavailable})
    MVK_interrupt_disable(irq);
  tell_channels(self, MVK_DEV_SUSPEND);
  return MVK_ST_OK;
}

MVK_status open(MVK_shim_controller* self) {
  const MVK_status status = MVK_dev_map(self);
  if (status != MVK_ST_OK) return status;
  for (MVK_shim_channel**& channels : self->channels) {
    if (!channels) channels = static_cast<MVK_shim_channel**>(MVK_calloc(self->n_channels, sizeof *channels));
    if (!channels) return MVK_ST_NO_MEMORY;
  }
  MVK_interrupt_set_handler(self->irq_ready, on_ready, self);
  MVK_interrupt_set_handler(self->irq_timeout, on_timeout, self);
  MVK_interrupt_set_handler(self->irq_unavailable, on_unavailable, self);
  return resume(self);
}

MVK_status control(MVK_device* self, std::uint32_t function, MVK_argument argument, MVK_argument out) {
  switch (function) {
    case MVK_DEV_INIT:
      return open(shim(self));
    case MVK_DEV_SUSPEND:
      return suspend(shim(self));
    case MVK_DEV_RESUME:
      return resume(shim(self));
    default:
      return MVK_dev_default_control(self, function, argument, out);
  }
}

MVK_METHOD_TABLE methods[] = {MVK_METHOD(MVK_DEV_CONTROL, control), MVK_unimplemented, MVK_unimplemented};

std::uint32_t tx_pool = 0x2000;
std::uint32_t rx_pool = 0x4000;

}  // namespace

MVK_shim_controller _mvk_shim{{methods, 0x2'4AAF'C000, 0x3000, 0},
                              0,
                              8,
                              0,
                              0x6,
                              MVK_peripheral_interrupt(25),
                              MVK_peripheral_interrupt(26),
                              MVK_peripheral_interrupt(27),
                              1,
                              {&tx_pool, &rx_pool}};
