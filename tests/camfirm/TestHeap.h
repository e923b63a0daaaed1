#pragma once

#include <cstdlib>

#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"

// For tests of objects that need memory but not the firmware's own heap. The firmware's wins where both are linked.
[[gnu::weak]] void* _ffwMalloc(std::size_t size) { return std::malloc(size); }
[[gnu::weak]] void* _ffwCalloc(std::size_t count, std::size_t size) { return std::calloc(count, size); }
[[gnu::weak]] void _ffwFree(void* memory) { std::free(memory); }
