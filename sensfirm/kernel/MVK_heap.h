#pragma once

#include <cstddef>
#include <cstdint>

// The one heap of the firmware, for threads only. Null when memory is short. Memory is aligned to 8 bytes.
void* MVK_malloc(std::size_t size);
void* MVK_calloc(std::size_t count, std::size_t size);
void* MVK_realloc(void* pointer, std::size_t size);
void* MVK_memalign(std::size_t alignment, std::size_t size);
void MVK_free(void* pointer);

void MVK_heap_init();  // comes by itself with the first call
std::size_t MVK_heap_size();
std::size_t MVK_heap_free_bytes();

inline constexpr std::size_t MVK_HEAP_BYTES = 0x29000;
extern std::uint8_t _mvk_heap[MVK_HEAP_BYTES];
