#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"

#include <cstdlib>

void* _ffwMalloc(std::size_t size) { return std::malloc(size); }
void* _ffwCalloc(std::size_t count, std::size_t size) { return std::calloc(count, size); }
void _ffwFree(void* memory) { std::free(memory); }
