#pragma once

#include <cstdint>

#include "sensfirm/kernel/MVK_mbi.h"
#include "sensfirm/kernel/MVK_status.h"

// The link to the host: its start, the endpoints that the host serves, and the power states of both sides. Whatever the
// host sends against this protocol stops the kernel.
MVK_status MVK_mgmt_open(MVK_mbi_endpoint_id endpoint);

// What the power thread tells the host.
MVK_status MVK_mgmt_send_power_report(std::uint32_t state);
MVK_status MVK_mgmt_send_power_ack(std::uint32_t state);
void MVK_mgmt_wait_started();  // until the host has been told that the system is awake

bool MVK_mgmt_is_up();  // the link, with a host that is awake; from any context
