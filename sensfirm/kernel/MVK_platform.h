#pragma once

#include <cstdint>

#include "sensfirm/kernel/MVK_device.h"

// The wrapper around the processor. Its device opens, suspends and resumes those in it, and opens the host's mailbox.
extern MVK_device _mvk_platform;

// Suspend and resume of the platform devices, with the time spent awake and asleep.
std::uint32_t MVK_platform_suspend(std::uint32_t power_state);
std::uint32_t MVK_platform_resume(std::uint32_t power_state);
std::uint32_t MVK_platform_awake_percent();
std::uint64_t MVK_platform_awake_us();
std::uint64_t MVK_platform_asleep_us();
