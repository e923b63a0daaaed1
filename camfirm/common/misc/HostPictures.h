#pragma once

#include <array>
#include <cstdint>

#include "camfirm/common/misc/PixelFormats.h"

// The format of a finished picture that the host hands in, by the host's number for it; all ones if it is none.
constexpr eDMAPixelFormat HostPictureFormat(std::uint32_t number) {
  constexpr eDMAPixelFormat kFormats[] = {DMA_YCC4208_2PLANE, DMA_YCC4228_1PLANE, DMA_YCC42010_2PLANE,
                                          DMA_YCC42210_1PLANE};
  return number < std::size(kFormats) ? kFormats[number] : eDMAPixelFormat{~0u};
}
