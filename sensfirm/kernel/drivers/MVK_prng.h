#pragma once

#include "sensfirm/kernel/MVK_device.h"
#include "sensfirm/kernel/MVK_drbg.h"
#include "sensfirm/kernel/MVK_lock.h"

struct MVK_prng_seed {
  const void* entropy;
  std::size_t entropy_bytes;  // at least 32
  std::uint64_t nonce;
  std::uint64_t personalisation;  // tells this chip from others: not 0
};

// Random numbers. Opening or resetting the device starts the generator anew from its seed.
struct MVK_prng_device : MVK_device {
  const MVK_digest* digest;   // set before the device is opened
  const MVK_prng_seed* seed;  // null: what the loader gave
  MVK_lock lock;
  MVK_drbg generator;
};
extern MVK_prng_device _mvk_prng;

// It fills a buffer through MVK_dev_transfer with this in place of the direction.
inline constexpr std::uint32_t MVK_PRNG_GENERATE = 1;

// The caller holds the device's lock.
inline constexpr MVK_slot<MVK_status(MVK_device*, std::size_t entropy_length, const void* entropy,
                                     std::size_t additional_length, const void* additional)>
    MVK_PRNG_RESEED{3};
enum MVK_prng_function : std::uint32_t { MVK_PRNG_LOCK = 13, MVK_PRNG_UNLOCK = 14 };
