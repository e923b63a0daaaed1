#pragma once

#include <cstdint>

// Under the address sanitizer, all of a heap is out of bounds but the bytes that were asked for. Functions that follow
// the heap's own headers are marked with TOUCHES_HEADERS.
#ifdef SANITIZED

#include <sanitizer/asan_interface.h>

#define TOUCHES_HEADERS __attribute__((no_sanitize("address")))
inline void HideFromUsers(const void* memory, std::uint64_t size) { ASAN_POISON_MEMORY_REGION(memory, size); }
inline void ShowToUser(const void* memory, std::uint64_t size) { ASAN_UNPOISON_MEMORY_REGION(memory, size); }

#else

#define TOUCHES_HEADERS
inline void HideFromUsers(const void*, std::uint64_t) {}
inline void ShowToUser(const void*, std::uint64_t) {}

#endif
