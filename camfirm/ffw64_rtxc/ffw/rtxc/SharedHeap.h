#pragma once

#include <cstdint>

// Allocations in the host-shared window, for a firmware that plays the host's side of its channels as well.
void sm_init();
void sm_info(std::uint64_t* base, std::uint64_t* size);
void* sm_malloc(std::uint64_t size);
void sm_free(void* memory);
