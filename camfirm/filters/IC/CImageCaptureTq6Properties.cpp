// Properties.
// UNBUILT: everything in this file.

#include "camfirm/filters/IC/CImageCaptureTq6.h"

std::uint32_t CImageCaptureTq6::PropertyAccess(std::uint32_t, std::uint32_t, bool) { return 0; }
