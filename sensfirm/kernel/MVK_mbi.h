#pragma once

#include <cstdint>

#include "sensfirm/kernel/MVK_status.h"

struct MVK_workloop;

// Messages of 64 bits between the host and an endpoint of the firmware.
using MVK_mbi_endpoint_id = std::uint16_t;
constexpr MVK_mbi_endpoint_id MVK_mbi_endpoint(unsigned mailbox, unsigned number) { return mailbox << 8 | number; }

inline constexpr std::uint32_t MVK_MBI_FOREVER = 0xffffffff;

enum MVK_kernel_endpoint : std::uint32_t {
  MVK_ENDPOINT_MANAGEMENT = 0,
  MVK_ENDPOINT_CRASHLOG = 1,
  MVK_ENDPOINT_SYSLOG = 2,
  MVK_ENDPOINT_QUARNREPORTING = 4,
};

// Runs in interrupt context; true: the message is consumed, false: it goes into the endpoint's queue.
using MVK_mbi_handler = bool (*)(void* context, std::uint64_t payload);
MVK_status MVK_mbi_set_handler(MVK_mbi_endpoint_id endpoint, MVK_mbi_handler handler, void* context);

// Time-outs are microseconds; 0 never waits. Sending waits for the host to open the endpoint and for room.
MVK_status MVK_mbi_send(MVK_mbi_endpoint_id endpoint, std::uint64_t payload, std::uint32_t timeout);
MVK_status MVK_mbi_receive(MVK_mbi_endpoint_id endpoint, std::uint64_t* payload, std::uint32_t timeout);

MVK_status MVK_mbi_endpoint_ready(MVK_mbi_endpoint_id endpoint);  // the host has opened it
MVK_status MVK_mbi_start(unsigned mailbox, bool on);

MVK_workloop* MVK_mbi_workloop();  // "mvk_ep_work", which serves the kernel's endpoints
