#include "camfirm/common/misc/PixelFormats.h"

#include <iterator>

#include "camfirm/ffw64_rtxc/ffw/Rounding.h"

namespace {

constexpr std::uint64_t kLineAlignment = 64;

}  // namespace

std::uint32_t RawPixelCountGet(eFEPixelFormat format) {
  switch (format) {
    case FE_RAW8:
      return 8;
    case FE_RAW10:
      return 10;
    case FE_RAW12:
      return 12;
    case FE_RAW14:
      return 14;
    case FE_RAW16:
      return 16;
  }
  return 0;
}

std::uint32_t PixelBitCountGet(eCIspOutputFormats format) {
  switch (static_cast<std::uint32_t>(format)) {
    case 0:
    case 1:
      return 8;
    case 18:
    case 19:
    case 25:
    case 26:
      return 10;
  }
  return 0;
}

std::uint32_t DMAPixelCountGet(eDMAPixelFormat format) {
  switch (format) {
    case DMA_RAW8:
    case DMA_YCC4228_1PLANE:
    case DMA_YCC4228_2PLANE:
    case DMA_YCC4208_2PLANE:
      return 8;
    case DMA_RAW10:
    case DMA_YCC42210_1PLANE:
    case DMA_YCC42210_2PLANE:
    case DMA_YCC42010_2PLANE:
      return 10;
    case DMA_RAW12:
      return 12;
    case DMA_RAW14:
      return 14;
    case DMA_RAW16:
      return 16;
    default:
      return 0;
  }
}

eDMAPixelFormat DmaFormatOf(std::uint32_t pixelFormat) {
  constexpr int kFormats[] = {0, 1, 2, 3, 9, -1, -1, 18, -1, -1, -1, 16, -1, -1, 10, 4};
  return static_cast<eDMAPixelFormat>(pixelFormat < std::size(kFormats) ? kFormats[pixelFormat] : -1);
}

std::uint32_t BayerFirstPixelConvert(eFEFirstPixelType type) {
  switch (static_cast<std::uint32_t>(type)) {
    case 1:
      return 0;
    case 2:
      return 3;
    case 3:
      return 2;
  }
  return 1;
}

std::uint64_t RawImageBufferSizeGet(std::uint32_t width, std::uint32_t height, eFEPixelFormat format,
                                    eFEPixelPackType packing) {
  const std::uint64_t bits = RawPixelCountGet(format);
  const std::uint64_t line = packing == FE_PACKED ? (bits * width + 7) / 8 : (bits + 7) / 8 * width;
  return RoundUp(line, kLineAlignment) * height;
}
