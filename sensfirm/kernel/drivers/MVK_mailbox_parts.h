#pragma once

#include "sensfirm/kernel/MVK_register.h"
#include "sensfirm/kernel/drivers/MVK_mailbox.h"

// What the parts of the mailbox driver share.

inline constexpr char _MVK_MAILBOX_FILE[] = "dev_mailbox128";

enum _mvk_mailbox_offset : std::uint32_t {  // both read as the mask of interrupt sources
  _MVK_MAILBOX_MASK_SET = 0x100,
  _MVK_MAILBOX_MASK_CLEAR = 0x104,
};
enum _mvk_mailbox_status : std::uint32_t {  // a queue's control register
  _MVK_MAILBOX_ENABLED = 1,
  _MVK_MAILBOX_FULL = 1u << 16,
  _MVK_MAILBOX_EMPTY = 1u << 17,
  _MVK_MAILBOX_ERRORS = 3u << 18,
};

inline MVK_mailbox_device* _mvk_mailbox(void* device) {
  return static_cast<MVK_mailbox_device*>(static_cast<MVK_device*>(device));
}
inline bool _mvk_mailbox_is_mapped(const MVK_mailbox_device* self) { return self->flags & MVK_DEV_MAPPED; }
inline std::uint32_t _mvk_mailbox_status_of(const MVK_mailbox_device* self) {
  return MVK_read32(self, self->control_reg);
}
inline MVK_interrupt_id _mvk_mailbox_space_line(const MVK_mailbox_device* self) {
  return self->config.fifo_index ? self->config.irq_doorbell : self->config.irq_space;
}

MVK_status _mvk_mailbox_send(MVK_device* device, const MVK_mailbox_entry* entry, std::uint32_t timeout);
MVK_status _mvk_mailbox_receive(MVK_device* device, MVK_mailbox_entry* entry);
MVK_status _mvk_mailbox_receive_batch(MVK_device* device, MVK_mailbox_entry* entries, std::uint32_t* count);
void _mvk_mailbox_drain(MVK_mailbox_device* self);
