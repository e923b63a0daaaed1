#pragma once

#include <cstddef>

// The one heap of the firmware, for threads only. Null when memory is short.
void* MVK_malloc(std::size_t size);
void* MVK_calloc(std::size_t count, std::size_t size);
void* MVK_realloc(void* pointer, std::size_t size);
void* MVK_memalign(std::size_t alignment, std::size_t size);
void MVK_free(void* pointer);

void MVK_heap_init();
std::size_t MVK_heap_size();
std::size_t MVK_heap_free_bytes();
