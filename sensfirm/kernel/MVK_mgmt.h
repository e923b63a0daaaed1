#pragma once

#include <cstdint>

#include "sensfirm/kernel/MVK_status.h"

// What the power thread tells the host.
MVK_status MVK_mgmt_send_power_report(std::uint32_t state);
MVK_status MVK_mgmt_send_power_ack(std::uint32_t state);
void MVK_mgmt_wait_started();  // until the host has been told that the system is awake
