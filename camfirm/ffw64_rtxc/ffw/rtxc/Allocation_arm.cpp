// In the image, everything that allocates does so on the framework heap.

#include <cstdlib>
#include <new>

#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"

extern "C" void* malloc(std::size_t size) { return _ffwMalloc(size); }
extern "C" void free(void* memory) { _ffwFree(memory); }

void* operator new(std::size_t size) { return _ffwMalloc(size); }
void* operator new[](std::size_t size) { return _ffwMalloc(size); }
void operator delete(void* memory) noexcept { _ffwFree(memory); }
void operator delete[](void* memory) noexcept { _ffwFree(memory); }
void operator delete(void* memory, std::size_t) noexcept { _ffwFree(memory); }
void operator delete[](void* memory, std::size_t) noexcept { _ffwFree(memory); }
