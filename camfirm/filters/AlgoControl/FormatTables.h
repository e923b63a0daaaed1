/*
 * Maps three numberings of pixel formats to the DMA formats that algorithm control gives its
 * buffers: the capture's pixel type, the back-end output's format and the host's colour output
 * format. The functions are constexpr and stateless, so they can run in any order. A number
 * without an entry yields kNoDmaFormat, which the caller has to test for.
 */
#pragma once

#include <array>
#include <cstdint>

#include "camfirm/common/misc/PixelFormats.h"

// The DMA formats of algorithm control's inputs and outputs.
namespace algoctl {

constexpr eDMAPixelFormat kNoDmaFormat{~0u};

struct DmaFormat {
  eDMAPixelFormat format;
  eFEPixelPackType pack;
};

// By the pixel type of the capture.
constexpr eDMAPixelFormat rawFormatOfPixelType(std::uint32_t type) {
  constexpr eDMAPixelFormat kArgb8888{9}, kArgb16{10};
  switch (type) {
    case FE_RAW8:
      return DMA_RAW8;
    case FE_RAW10:
      return DMA_RAW10;
    case FE_RAW12:
      return DMA_RAW12;
    case FE_RAW14:
      return DMA_RAW14;
    case 4:
      return kArgb8888;
    case 7:
      return DMA_YCC4228_2PLANE;
    case 11:
      return DMA_YCC4228_1PLANE;
    case 14:
      return kArgb16;
    case FE_RAW16:
      return DMA_RAW16;
    default:
      return kNoDmaFormat;
  }
}

// By the format of a back-end output.
constexpr eDMAPixelFormat besFormatOfOutFormat(std::uint32_t format) {
  // The position in the list is the input value, so the order must not change: 0 gives
  // DMA_YCC4228_1PLANE, 5 gives DMA_YCC42010_2PLANE, and 7 is past the end and gives kNoDmaFormat.
  constexpr eDMAPixelFormat kFormats[] = {DMA_YCC4228_1PLANE,  DMA_YCC4228_2PLANE, DMA_YCC42210_1PLANE,
                                          DMA_YCC42210_2PLANE, DMA_YCC4208_2PLANE, DMA_YCC42010_2PLANE,
                                          eDMAPixelFormat{5}};
  return format < std::size(kFormats) ? kFormats[format] : kNoDmaFormat;
}

// By the host's format of the colour-processing output.
constexpr DmaFormat clrFormatOfOutFormat(std::uint32_t format) {
  switch (format) {
    case 0:
      return {DMA_YCC4208_2PLANE, FE_UNPACKED};
    case 1:
      return {DMA_YCC4228_1PLANE, FE_UNPACKED};
    case 18:
      return {DMA_YCC42010_2PLANE, FE_UNPACKED};
    case 19:
      return {DMA_YCC42010_2PLANE, FE_PACKED};
    case 25:
      return {DMA_YCC42210_2PLANE, FE_UNPACKED};
    case 26:
      return {DMA_YCC42210_1PLANE, FE_PACKED};
    case 27:
      return {DMA_YCC4228_2PLANE, FE_UNPACKED};
    // The pack of an unknown format looks like a valid one, so a failure shows in the format
    // alone.
    default:
      return {kNoDmaFormat, FE_UNPACKED};
  }
}

}  // namespace algoctl
