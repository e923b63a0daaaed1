#pragma once

#include "sensfirm/kernel/MVK_device.h"

// The random generator fills a buffer through MVK_dev_transfer with this in place of the direction.
inline constexpr std::uint32_t MVK_PRNG_GENERATE = 1;
inline constexpr MVK_slot<MVK_status(MVK_device*, std::size_t length, const void* entropy,
                                     std::size_t additional_length, const void* additional)>
    MVK_PRNG_RESEED{3};
inline constexpr std::uint32_t MVK_PRNG_LOCK = 13;  // control functions
inline constexpr std::uint32_t MVK_PRNG_UNLOCK = 14;
