#pragma once

#include "sensfirm/kernel/MVK_device.h"
#include "sensfirm/kernel/MVK_interrupt.h"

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
inline constexpr MVK_slot<MVK_status(MVK_device*, MVK_mailbox_entry*, std::uint32_t* count)> MVK_MAILBOX_RECEIVE_BATCH{
    6};

enum MVK_mailbox_function : std::uint32_t {
  MVK_MAILBOX_READ_REGISTER = 10,
  MVK_MAILBOX_ENABLE = 20,
  MVK_MAILBOX_DATA_INTERRUPT = 21,
  MVK_MAILBOX_DRAIN = 22,
  MVK_MAILBOX_KIND = 23,
  MVK_MAILBOX_NOTIFY_HOST = 24,
};
