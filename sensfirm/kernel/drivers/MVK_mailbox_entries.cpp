// Moves entries into and out of the hardware's queues. A sender may wait for room.

#include "hardware/HwPair.h"
#include "sensfirm/kernel/MVK_timeout.h"
#include "sensfirm/kernel/drivers/MVK_mailbox_parts.h"

namespace {

bool try_send(MVK_mailbox_device* self, const MVK_mailbox_entry& entry) {
  const MVK_interrupt_guard masked;
  self->active = true;
  if (_mvk_mailbox_status_of(self) & _MVK_MAILBOX_FULL) return false;
  HwWritePair(MVK_register_address(self, self->send_reg), {entry.payload, entry.endpoint});
  return true;
}

MVK_status wait_for_space(MVK_mailbox_device* self, const MVK_timeout& limit) {
  if (!(_mvk_mailbox_status_of(self) & _MVK_MAILBOX_FULL)) return MVK_ST_OK;
  MVK_write32(self, _MVK_MAILBOX_MASK_CLEAR, self->space_bit);
  MVK_interrupt_enable(_mvk_mailbox_space_line(self));
  const MVK_status status = limit.wait_for(&self->space_sema);
  MVK_assert(status == MVK_ST_OK || status == MVK_ST_TIMED_OUT, "MVK_ST_OK == status", _MVK_MAILBOX_FILE);
  return status;
}

// Tells whether more entries follow.
bool read_entry(const MVK_mailbox_device* self, MVK_mailbox_entry* entry) {
  constexpr std::uint64_t kFollowing = std::uint64_t{7} << 53;
  const auto [payload, second] = HwReadPair(MVK_register_address(self, self->receive_reg));
  entry->payload = payload;
  entry->endpoint = static_cast<std::uint32_t>(second);
  entry->reserved = 0;
  return second & kFollowing;
}

void ask_for_more(const MVK_mailbox_device* self) {
  if (!self->config.fifo_index || self->config.irq_doorbell) return;
  MVK_write32(&self->remote_doorbell_reg, 0, 1u << self->config.doorbell_bit);
}

}  // namespace

MVK_status _mvk_mailbox_send(MVK_device* device, const MVK_mailbox_entry* entry, std::uint32_t timeout) {
  MVK_mailbox_device* self = _mvk_mailbox(device);
  MVK_assert(!self->config.rcv_only, "!instance->rcv_only", _MVK_MAILBOX_FILE);
  if (!_mvk_mailbox_is_mapped(self)) return MVK_ST_NO_DEVICE;
  const MVK_timeout limit(timeout);
  while (!try_send(self, *entry)) {
    if (!timeout) return MVK_ST_FULL;
    if (!limit.left() || wait_for_space(self, limit) == MVK_ST_TIMED_OUT) return MVK_ST_TIMED_OUT;
  }
  MVK_semaphore_signal(&self->space_sema);  // another sender may wait
  return MVK_ST_OK;
}

MVK_status _mvk_mailbox_receive(MVK_device* device, MVK_mailbox_entry* entry) {
  MVK_mailbox_device* self = _mvk_mailbox(device);
  MVK_assert(!self->config.xmt_only, "!instance->xmt_only", _MVK_MAILBOX_FILE);
  if (!_mvk_mailbox_is_mapped(self)) return MVK_ST_NO_DEVICE;
  const MVK_interrupt_guard masked;
  self->active = true;
  if (!(_mvk_mailbox_status_of(self) & _MVK_MAILBOX_EMPTY)) {
    read_entry(self, entry);
    return MVK_ST_OK;
  }
  *entry = {};
  ask_for_more(self);
  return MVK_ST_NO_MEMORY;
}

MVK_status _mvk_mailbox_receive_batch(MVK_device* device, MVK_mailbox_entry* entries, std::uint32_t* count) {
  MVK_mailbox_device* self = _mvk_mailbox(device);
  MVK_assert(!self->config.xmt_only, "!instance->xmt_only", _MVK_MAILBOX_FILE);
  if (!_mvk_mailbox_is_mapped(self)) return MVK_ST_NO_DEVICE;
  const MVK_interrupt_guard masked;
  if (_mvk_mailbox_status_of(self) & _MVK_MAILBOX_EMPTY) {
    *count = 0;
    return MVK_ST_NO_MEMORY;
  }
  if (!*count) return MVK_ST_FULL;
  self->active = true;
  std::uint32_t filled = 0;
  bool more = true;
  while (more && filled < *count) more = read_entry(self, &entries[filled++]);
  *count = filled;
  return more ? MVK_MAILBOX_MORE : MVK_ST_OK;
}

// Entries leave only an enabled queue.
void _mvk_mailbox_drain(MVK_mailbox_device* self) {
  const MVK_interrupt_guard masked;
  const std::uint32_t status = _mvk_mailbox_status_of(self);
  if (self->config.separate_windows || status & _MVK_MAILBOX_EMPTY) return;
  if (!(status & _MVK_MAILBOX_ENABLED)) MVK_write32(self, self->control_reg, _MVK_MAILBOX_ENABLED);
  MVK_mailbox_entry unwanted;
  while (_mvk_mailbox_receive(self, &unwanted) == MVK_ST_OK) {
  }
  if (!(status & _MVK_MAILBOX_ENABLED)) MVK_write32(self, self->control_reg, 0);
}
