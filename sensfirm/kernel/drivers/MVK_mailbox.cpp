#include "sensfirm/kernel/drivers/MVK_mailbox.h"

#include "sensfirm/kernel/MVK_power.h"
#include "sensfirm/kernel/MVK_wrapper.h"
#include "sensfirm/kernel/drivers/MVK_interrupt_controller.h"
#include "sensfirm/kernel/drivers/MVK_mailbox_parts.h"

namespace {

constexpr std::uint64_t kWindowBytes = 0x4000;
constexpr std::uint32_t kMainSources = 0x1111;  // of the first queue each way

bool has_host_view(const MVK_mailbox_device* self) { return self->config.ap_window; }
std::uint32_t all_bits(const MVK_mailbox_device* self) { return self->space_bit | self->data_bit; }

void on_space(void* device) {
  MVK_mailbox_device* self = _mvk_mailbox(device);
  MVK_write32(self, _MVK_MAILBOX_MASK_SET, self->space_bit);
  MVK_interrupt_disable(self->config.irq_space);
  MVK_semaphore_signal(&self->space_sema);
}

void on_doorbell(void* device) {
  MVK_interrupt_disable(_mvk_mailbox(device)->config.irq_doorbell);
  MVK_semaphore_signal(&_mvk_mailbox(device)->space_sema);
}

void check_errors(MVK_mailbox_device* self, const char* name) {
  const std::uint32_t status = _mvk_mailbox_status_of(self);
  if (!(status & _MVK_MAILBOX_ERRORS)) return;
  self->flags &= ~MVK_DEV_MAPPED;
  MVK_panic("Mbox:%s (h=%p %x=%x)", name, static_cast<void*>(self), self->control_reg, status);
}
void on_overflow(void* device) { check_errors(_mvk_mailbox(device), "overflow"); }
void on_underflow(void* device) { check_errors(_mvk_mailbox(device), "underflow"); }

void attach(MVK_mailbox_device* self, MVK_interrupt_id line, MVK_interrupt_handler handler) {
  if (line) MVK_interrupt_set_handler(line, handler, self);
}

void attach_interrupts(MVK_mailbox_device* self) {
  const MVK_mailbox_configuration& config = self->config;
  attach(self, config.irq_space, on_space);
  attach(self, config.irq_overflow, on_overflow);
  attach(self, config.irq_underflow, on_underflow);
  if (config.irq_overflow) MVK_interrupt_enable(config.irq_overflow);
  if (config.irq_underflow) MVK_interrupt_enable(config.irq_underflow);
  if (!config.irq_doorbell) return;
  attach(self, config.irq_doorbell, on_doorbell);
  MVK_dev_call(MVK_interrupt_controller, MVK_ICU_SET_OPTIONS, config.irq_doorbell, MVK_ICU_SOFTWARE_TRIGGERED);
}

MVK_status set_handler(MVK_device* device, MVK_interrupt_handler handler, void* context) {
  const MVK_interrupt_id line = _mvk_mailbox(device)->config.irq_data;
  MVK_interrupt_set_handler(line, handler, context);
  handler ? MVK_interrupt_enable(line) : MVK_interrupt_disable(line);
  return MVK_ST_OK;
}

// The host's registers lose their content in these states, while the host may sleep through them.
void on_power_change(void* device, std::uint32_t from, std::uint32_t to) {
  MVK_mailbox_device* self = _mvk_mailbox(device);
  const auto loses = [self](std::uint32_t state) {
    return state == MVK_POWER_RETENTION_7 || state == MVK_POWER_RETENTION_8 ||
           (state == MVK_POWER_IDLE && !self->config.skip_idle_save);
  };
  const MVK_device* host = &self->ap_instance;
  if (from == MVK_POWER_ON && loses(to)) {
    self->saved_ap_control = MVK_read32(host, self->control_reg);
    self->saved_ap_mask = MVK_read32(host, _MVK_MAILBOX_MASK_SET);
  }
  if (to == MVK_POWER_ON && loses(from) && self->saved_ap_control) {
    const std::uint32_t sources = kMainSources | all_bits(self);
    MVK_write32(host, self->control_reg, self->saved_ap_control);
    MVK_write32(host, _MVK_MAILBOX_MASK_SET, sources & self->saved_ap_mask);
    MVK_write32(host, _MVK_MAILBOX_MASK_CLEAR, sources & ~self->saved_ap_mask);
  }
}

void choose_registers(MVK_mailbox_device* self) {
  const MVK_mailbox_configuration& config = self->config;
  const std::uint32_t n = config.fifo_index;
  const bool first = config.inbound && (!n || config.separate_windows);
  self->control_reg = first ? 0x108 : 0x10c + 4 * n;
  self->send_reg = first ? 0x800 : 0x820 + 32 * n;
  self->receive_reg = self->send_reg + 16;
  self->space_bit = 1u << (config.inbound ? 4 * n + (n ? 12 : 0) : 8);
  self->data_bit = 1u << (config.inbound ? 4 * n + (n ? 14 : 4) : 12);
}

MVK_status map(MVK_mailbox_device* self) {
  const MVK_mailbox_configuration& config = self->config;
  if (config.separate_windows && config.fifo_index) self->window += (config.fifo_index + 1) * kWindowBytes;
  self->window_size = kWindowBytes;
  self->remote_doorbell_reg = {nullptr, config.remote_doorbell, sizeof(std::uint32_t), 0};
  self->ap_instance = {nullptr, config.ap_window, kWindowBytes, 0};
  MVK_status status = MVK_dev_map(self);
  if (status == MVK_ST_OK) status = MVK_dev_map(&self->remote_doorbell_reg);
  if (status == MVK_ST_OK) status = MVK_dev_map(&self->ap_instance);
  return status;
}

MVK_status prepare(MVK_mailbox_device* self) {
  MVK_status status = map(self);
  if (status == MVK_ST_OK) status = MVK_semaphore_init(&self->space_sema);
  if (status != MVK_ST_OK) return status;
  choose_registers(self);
  self->active = false;
  if (!has_host_view(self) || self->config.separate_windows) return MVK_ST_OK;
  return MVK_power_register_handler(on_power_change, self);
}

MVK_status open(MVK_mailbox_device* self) {
  if (self->config.fifo_index && !self->config.inbound) return MVK_ST_BAD_ARGUMENT;
  const MVK_status status = _mvk_mailbox_is_mapped(self) ? MVK_ST_OK : prepare(self);
  if (status != MVK_ST_OK) return status;
  if (!self->config.separate_windows) MVK_write32(self, _MVK_MAILBOX_MASK_SET, all_bits(self));
  attach_interrupts(self);
  MVK_semaphore_signal(&self->space_sema);
  return MVK_ST_OK;
}

MVK_status stop(MVK_mailbox_device* self) {
  if (!_mvk_mailbox_is_mapped(self)) return MVK_ST_NO_DEVICE;
  if (!self->config.separate_windows) MVK_write32(self, _MVK_MAILBOX_MASK_SET, all_bits(self));
  set_handler(self, nullptr, nullptr);
  if (_mvk_mailbox_space_line(self)) MVK_interrupt_disable(_mvk_mailbox_space_line(self));
  return MVK_ST_OK;
}

MVK_status reset(MVK_mailbox_device* self) {
  const MVK_status status = stop(self);
  if (status != MVK_ST_OK) return status;
  MVK_write32(self, self->control_reg, 0);
  return open(self);
}

// Interrupts that come while the processor goes to sleep are taken and reach nobody, which leaves their sources masked.
MVK_status suspend(MVK_mailbox_device* self) {
  if (!self->config.separate_windows) self->listened_bits = all_bits(self) & ~MVK_read32(self, _MVK_MAILBOX_MASK_SET);
  return MVK_ST_OK;
}

MVK_status resume(const MVK_mailbox_device* self) {
  if (!self->config.separate_windows) MVK_write32(self, _MVK_MAILBOX_MASK_CLEAR, self->listened_bits);
  return MVK_ST_OK;
}

MVK_status read_register(const MVK_mailbox_device* self, std::uint32_t which, std::uint32_t* value) {
  *value = 0;
  if (self->config.separate_windows && !self->active) return MVK_ST_NOT_READY;
  if (!_mvk_mailbox_is_mapped(self)) return MVK_ST_NO_DEVICE;  // a crash record asks, too
  switch (which) {
    case MVK_MAILBOX_CONTROL:
      *value = _mvk_mailbox_status_of(self);
      return MVK_ST_OK;
    case MVK_MAILBOX_MASK:
      *value = MVK_read32(self, _MVK_MAILBOX_MASK_SET);
      return MVK_ST_OK;
    case MVK_MAILBOX_HOST_MASK:
      if (!has_host_view(self)) return MVK_ST_NO_DEVICE;
      *value = MVK_read32(&self->ap_instance, _MVK_MAILBOX_MASK_SET);
      return MVK_ST_OK;
    default:
      return MVK_ST_BAD_ARGUMENT;
  }
}

MVK_status notify_host(const MVK_mailbox_device* self, bool on) {
  if (!has_host_view(self)) return MVK_ST_BAD_ARGUMENT;
  const MVK_device* host = &self->ap_instance;
  if (on) MVK_write32(host, self->control_reg, _MVK_MAILBOX_ENABLED);
  MVK_write32(host, on ? _MVK_MAILBOX_MASK_CLEAR : _MVK_MAILBOX_MASK_SET, self->data_bit);
  if (!on) MVK_write32(host, self->control_reg, 0);
  return MVK_ST_OK;
}

MVK_status control(MVK_device* device, std::uint32_t function, MVK_argument argument, MVK_argument out) {
  MVK_mailbox_device* self = _mvk_mailbox(device);
  const bool shared_registers = self->config.separate_windows;
  switch (function) {
    case MVK_DEV_INIT:
      return open(self);
    case MVK_DEV_STOP:
      return stop(self);
    case MVK_DEV_RESET:
      return reset(self);
    case MVK_DEV_SUSPEND:
      return suspend(self);
    case MVK_DEV_RESUME:
      return resume(self);
    case MVK_MAILBOX_READ_REGISTER:
      return read_register(self, argument.as<std::uint32_t>(), out.as<std::uint32_t*>());
    case MVK_MAILBOX_ENABLE:
      if (!shared_registers) MVK_write32(self, self->control_reg, argument.as<bool>());
      return MVK_ST_OK;
    case MVK_MAILBOX_DATA_INTERRUPT:
      if (!shared_registers)
        MVK_write32(self, argument.as<bool>() ? _MVK_MAILBOX_MASK_CLEAR : _MVK_MAILBOX_MASK_SET, self->data_bit);
      return MVK_ST_OK;
    case MVK_MAILBOX_DRAIN:
      _mvk_mailbox_drain(self);
      return MVK_ST_OK;
    case MVK_MAILBOX_KIND:
      *out.as<std::uint32_t*>() = self->config.mbox_kind;
      return MVK_ST_OK;
    case MVK_MAILBOX_NOTIFY_HOST:
      return notify_host(self, argument.as<bool>());
    default:
      return MVK_dev_default_control(device, function, argument, out);
  }
}

MVK_status transfer(MVK_device*, std::uint32_t, void*, std::size_t*) { return MVK_ST_BAD_FUNCTION; }

MVK_METHOD_TABLE methods[] = {
    MVK_METHOD(MVK_DEV_CONTROL, control),
    MVK_METHOD(MVK_DEV_TRANSFER, transfer),
    MVK_unimplemented,
    MVK_METHOD(MVK_MAILBOX_SET_HANDLER, set_handler),
    MVK_METHOD(MVK_MAILBOX_SEND, _mvk_mailbox_send),
    MVK_METHOD(MVK_MAILBOX_RECEIVE, _mvk_mailbox_receive),
    MVK_METHOD(MVK_MAILBOX_RECEIVE_BATCH, _mvk_mailbox_receive_batch),
};

}  // namespace

MVK_mailbox_device _mvk_inbox{{methods, MVK_WRAPPER_MAILBOX, kWindowBytes, 0},
                              {.inbound = true,
                               .irq_data = MVK_local_interrupt(0),
                               .irq_space = MVK_local_interrupt(1),
                               .irq_overflow = MVK_peripheral_interrupt(101),
                               .irq_underflow = MVK_peripheral_interrupt(102),
                               .skip_idle_save = true}};

MVK_mailbox_device _mvk_outbox{{methods, MVK_WRAPPER_MAILBOX, kWindowBytes, 0},
                               {.irq_data = MVK_local_interrupt(2),
                                .irq_space = MVK_local_interrupt(3),
                                .irq_overflow = MVK_peripheral_interrupt(103),
                                .irq_underflow = MVK_peripheral_interrupt(104),
                                .ap_window = MVK_WRAPPER_HOST_MAILBOX,
                                .skip_idle_save = true}};
