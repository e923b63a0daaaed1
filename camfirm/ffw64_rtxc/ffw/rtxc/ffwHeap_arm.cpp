#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"

#include <new>

// The image has one heap, also for the C library and for classes that don't derive from ffwAllocated.
extern "C" {
void* malloc(std::size_t size) { return _ffwMalloc(size); }
void* calloc(std::size_t count, std::size_t size) { return _ffwCalloc(count, size); }
void free(void* memory) { _ffwFree(memory); }
}

void* operator new(std::size_t size) { return _ffwMalloc(size); }
void* operator new[](std::size_t size) { return _ffwMalloc(size); }
void operator delete(void* memory) noexcept { _ffwFree(memory); }
void operator delete[](void* memory) noexcept { _ffwFree(memory); }
void operator delete(void* memory, std::size_t) noexcept { _ffwFree(memory); }
void operator delete[](void* memory, std::size_t) noexcept { _ffwFree(memory); }
