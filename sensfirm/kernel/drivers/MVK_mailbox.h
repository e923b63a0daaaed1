#pragma once

#include "sensfirm/kernel/MVK_device.h"
#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_semaphore.h"

struct MVK_mailbox_entry {
  std::uint64_t payload;
  std::uint32_t endpoint;
  std::uint32_t reserved;
};
static_assert(sizeof(MVK_mailbox_entry) == 16);

inline constexpr MVK_slot<MVK_status(MVK_device*, MVK_interrupt_handler, void* context)> MVK_MAILBOX_SET_HANDLER{3};
// Time-out in microseconds. MVK_ST_FULL or MVK_ST_TIMED_OUT when there was no room.
inline constexpr MVK_slot<MVK_status(MVK_device*, const MVK_mailbox_entry*, std::uint32_t timeout)> MVK_MAILBOX_SEND{4};
inline constexpr MVK_slot<MVK_status(MVK_device*, MVK_mailbox_entry*)> MVK_MAILBOX_RECEIVE{5};
// `count` is the room, then the number of entries. MVK_MAILBOX_MORE when others are left.
inline constexpr MVK_slot<MVK_status(MVK_device*, MVK_mailbox_entry*, std::uint32_t* count)> MVK_MAILBOX_RECEIVE_BATCH{
    6};
inline constexpr MVK_status MVK_MAILBOX_MORE{1};

enum MVK_mailbox_function : std::uint32_t {
  MVK_MAILBOX_READ_REGISTER = 10,
  MVK_MAILBOX_ENABLE = 20,
  MVK_MAILBOX_DATA_INTERRUPT = 21,
  MVK_MAILBOX_DRAIN = 22,
  MVK_MAILBOX_KIND = 23,
  MVK_MAILBOX_NOTIFY_HOST = 24,
};

enum MVK_mailbox_register : std::uint32_t {  // of MVK_MAILBOX_READ_REGISTER
  MVK_MAILBOX_CONTROL = 1,
  MVK_MAILBOX_MASK = 2,
  MVK_MAILBOX_HOST_MASK = 3,
};

inline constexpr std::uint32_t MVK_MAILBOX_128 = 256;  // the kind whose entries carry the endpoint beside the payload

// One direction of a mailbox. Most have one queue each way; some have more towards the processor, with an index from 1.
struct MVK_mailbox_configuration {
  bool inbound = false;
  MVK_interrupt_id irq_data = 0;
  MVK_interrupt_id irq_space = 0;
  MVK_interrupt_id irq_overflow = 0;
  MVK_interrupt_id irq_underflow = 0;
  std::uint64_t ap_window = 0;  // the same mailbox as the host sees it; 0 when that is out of reach
  bool skip_idle_save = false;  // the host's registers survive the idle sleep
  bool xmt_only = false;
  bool rcv_only = false;
  std::uint32_t mbox_kind = MVK_MAILBOX_128;

  std::uint32_t fifo_index = 0;
  bool separate_windows = false;      // each queue has its own; its masks and enable bit are somebody else's
  MVK_interrupt_id irq_doorbell = 0;  // in place of irq_space
  std::uint64_t remote_doorbell = 0;  // without irq_doorbell: the register that asks for more entries
  std::uint32_t doorbell_bit = 0;
};

struct MVK_mailbox_device : MVK_device {
  MVK_mailbox_configuration config;

  // The rest belongs to the driver.
  MVK_device ap_instance{};
  MVK_device remote_doorbell_reg{};
  std::uint32_t control_reg = 0;  // offsets
  std::uint32_t send_reg = 0;
  std::uint32_t receive_reg = 0;
  std::uint32_t space_bit = 0;  // interrupt sources
  std::uint32_t data_bit = 0;
  _mvk_semaphore space_sema{};
  bool active = false;              // something was sent or received
  std::uint32_t listened_bits = 0;  // when the processor went to sleep
  std::uint32_t saved_ap_control = 0;
  std::uint32_t saved_ap_mask = 0;
};

extern MVK_mailbox_device _mvk_inbox;   // from the host
extern MVK_mailbox_device _mvk_outbox;  // to the host
