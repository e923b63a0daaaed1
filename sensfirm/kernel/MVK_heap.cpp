#include "sensfirm/kernel/MVK_heap.h"

#include <cstdlib>

void* MVK_malloc(std::size_t size) { return std::malloc(size); }
void* MVK_calloc(std::size_t count, std::size_t size) { return std::calloc(count, size); }
void* MVK_realloc(void* pointer, std::size_t size) { return std::realloc(pointer, size); }
void* MVK_memalign(std::size_t alignment, std::size_t size) {
  return std::aligned_alloc(alignment, (size + alignment - 1) / alignment * alignment);
}
void MVK_free(void* pointer) { std::free(pointer); }
