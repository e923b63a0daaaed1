#pragma once

#include <cstdint>

#include "camfirm/common/misc/PixelFormats.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"

// The blocks of one buffer, in the form that pools take. Sizes, strides and alignments are in bytes.
struct sBufferShape {
  static sBufferShape Single(std::uint64_t size, std::uint64_t alignment, std::uint64_t stride = 0);
  void Append(std::uint64_t size, std::uint64_t alignment, std::uint64_t stride);
  void AppendPlane(std::uint64_t lineBytes, std::uint64_t lines);  // with its lines padded to 64 bytes

  std::uint64_t blocks = 0;
  unsigned long sizes[CBuffer::kPlanesMax] = {};
  unsigned long alignments[CBuffer::kPlanesMax] = {};
  unsigned long strides[CBuffer::kPlanesMax] = {};
  sCompressBufferConfig compression[CBuffer::kPlanesMax] = {};
};

// The shapes of the buffers that the image flow allocates on request. Widths and heights are in pixels.

// A compressed raw image begins with a header line for each of its lines.
sBufferShape RawShape(std::uint32_t stride, std::uint32_t width, std::uint32_t lines, bool compressed);
sBufferShape ThumbnailShape(std::uint32_t width, std::uint32_t height);
sBufferShape HueMapShape(std::uint32_t width, std::uint32_t height);

// One block for each level, the first at half the size. A width or height of 0 selects the largest image.
sBufferShape PyramidShape(std::uint32_t width, std::uint32_t height, std::uint32_t levels, eCIspOutputFormats format,
                          bool chroma);

// Two compressed planes, luma and chroma, each with a header line for every four lines.
sBufferShape TileShape(std::uint32_t width, std::uint32_t height, eCIspOutputFormats format);
