#pragma once

#include "sensfirm/kernel/MVK_digest.h"

// FIPS 180-4. The port adds a block with what its processor has for it.
extern const std::uint32_t _mvk_sha256_constants[64];
void _mvk_sha256_compress(MVK_digest::State& state, const std::uint8_t* block);
