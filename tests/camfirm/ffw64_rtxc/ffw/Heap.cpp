#include <cstdlib>

#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"
#include "standins/rtxc/Rtxc.h"

void* _ffwMalloc(std::size_t size) { return std::malloc(size); }
void _ffwFree(void* memory) { std::free(memory); }
std::uint8_t isrcnt = 0;
