#pragma once

#include <cstdint>

// For the power thread: transient buffers are device memory while the host sleeps.
void MVK_mc_power_hook(void* context, std::uint32_t from, std::uint32_t to);

bool _mvk_mc_is_transient_open();
