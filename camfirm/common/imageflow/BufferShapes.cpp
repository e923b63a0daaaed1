/*
 * Computes the sizes, strides and alignments from which buffer pools are made, and allocates
 * nothing itself. Plain planes go through AppendPlane(), which pads their lines, while raw images
 * keep the caller's stride. Compressed shapes put header and data into one block and describe both
 * parts in the compression entry of the same index. Products are formed in 64 bits, so that 32-bit
 * arguments cannot wrap them.
 */
#include "camfirm/common/imageflow/BufferShapes.h"

#include <algorithm>

#include "camfirm/common/imageflow/CImageFlow.h"
#include "camfirm/common/math/Arithmetic.h"

namespace {

constexpr std::uint64_t kLineAlignment = 64;
constexpr std::uint64_t kCompressedLineAlignment = 128;
constexpr std::uint64_t kTileAlignment = 512;

// The header has 4 bytes for each tile of a line of tiles.
std::uint64_t HeaderStride(std::uint64_t width, std::uint64_t tileWidth) {
  // A width of 4224 with tiles of 128 gives 33 tiles and 132 bytes, hence a stride of 256.
  return RoundUp(4 * QuotientUp(width, tileWidth), kCompressedLineAlignment);
}

sCompressBufferConfig HeaderFirst(std::uint64_t headerStride, std::uint64_t headerBytes, std::uint64_t dataBytes) {
  // The data starts right behind the header, so its offset is only as well aligned as headerBytes.
  return {.headerStride = headerStride,
          .headerSize = headerBytes,
          .dataOffset = headerBytes,
          .dataSize = dataBytes,
          .type = sCompressBufferConfig::kCompressed};
}

std::uint64_t PackedBytes(std::uint64_t samples, eCIspOutputFormats format) {
  switch (static_cast<std::uint32_t>(format)) {
    case 18:  // 10 bits in 16
    case 25:
      return 2 * samples;
    case 19:  // three times 10 bits in 32
    case 26:
      // 100 samples take 34 words, or 136 bytes: the last word is only partly filled.
      return 4 * QuotientUp<std::uint64_t>(samples, 3);
    default:
      return samples;
  }
}

bool HasHalfHeightChroma(eCIspOutputFormats format) { return format == 0 || format == 18 || format == 19; }

}  // namespace

sBufferShape sBufferShape::Single(std::uint64_t size, std::uint64_t alignment, std::uint64_t stride) {
  sBufferShape shape;
  shape.Append(size, alignment, stride);
  return shape;
}

void sBufferShape::Append(std::uint64_t size, std::uint64_t alignment, std::uint64_t stride) {
  // The arrays share one index, which must be below kPlanesMax on entry.
  sizes[blocks] = size;
  alignments[blocks] = alignment;
  strides[blocks++] = stride;
}

void sBufferShape::AppendPlane(std::uint64_t lineBytes, std::uint64_t lines) {
  const std::uint64_t stride = RoundUp(lineBytes, kLineAlignment);
  Append(stride * lines, kLineAlignment, stride);
}

sBufferShape RawShape(std::uint32_t stride, std::uint32_t width, std::uint32_t lines, bool compressed) {
  constexpr std::uint64_t kTileWidth = 128;
  const std::uint64_t dataBytes = std::uint64_t{lines} * stride;
  if (!compressed) return sBufferShape::Single(dataBytes, CImageFlow::rawAlignment, stride);
  const std::uint64_t headerStride = HeaderStride(width, kTileWidth);
  // The block's stride is that of the data; the header's own is found only in the compression
  // entry.
  sBufferShape shape = sBufferShape::Single(lines * headerStride + dataBytes, CImageFlow::rawCompAlignment, stride);
  shape.compression[0] = HeaderFirst(headerStride, lines * headerStride, dataBytes);
  return shape;
}

sBufferShape ThumbnailShape(std::uint32_t width, std::uint32_t height) {
  sBufferShape shape;
  shape.AppendPlane(std::uint64_t{2} * width, std::uint64_t{2} * height);
  return shape;
}

sBufferShape HueMapShape(std::uint32_t width, std::uint32_t height) {
  sBufferShape shape;
  shape.AppendPlane(std::uint64_t{12} * width, height / 4);
  return shape;
}

sBufferShape PyramidShape(std::uint32_t width, std::uint32_t height, std::uint32_t levels, eCIspOutputFormats format,
                          bool chroma) {
  constexpr std::uint64_t kMaxWidth = 4224, kMaxHeight = 3184, kHeightStep = 16;
  const bool given = width != 0 && height != 0;
  const std::uint64_t fullWidth = given ? width : kMaxWidth;
  // If either size is 0, both maxima apply. A height of 1080 becomes 1088, which can be halved
  // four times without a remainder.
  const std::uint64_t fullHeight = given ? RoundUp<std::uint64_t>(height, kHeightStep) : kMaxHeight;
  sBufferShape shape;
  for (std::uint64_t level = 0; level < std::min<std::uint64_t>(levels, CBuffer::kPlanesMax); ++level) {
    // At 4224 pixels, level 0 has 2112 luma or 4224 chroma samples in a line.
    const std::uint64_t samples =
        fullWidth >> (chroma ? level : level + 1);  // a chroma line has two samples for each pixel
    shape.AppendPlane(PackedBytes(samples, format), fullHeight >> (level + 1));
  }
  return shape;
}

sBufferShape TileShape(std::uint32_t width, std::uint32_t height, eCIspOutputFormats format) {
  constexpr std::uint64_t kTileWidth = 32, kTileHeight = 4;
  const std::uint64_t headerStride = HeaderStride(width, kTileWidth);
  const std::uint64_t lumaHeader =
      RoundUp(headerStride * QuotientUp<std::uint64_t>(height, kTileHeight), kTileAlignment);
  const std::uint64_t stride =
      RoundUp(RoundUp<std::uint64_t>(width, kTileWidth) * PixelBitCountGet(format) / 8, kCompressedLineAlignment);
  sBufferShape shape;
  for (const bool halved : {false, HasHalfHeightChroma(format)}) {
    // Half of a 512-byte header is 256, rounded to 512 again so that the data behind it stays
    // aligned.
    const std::uint64_t header = RoundUp(lumaHeader >> halved, kTileAlignment);
    const std::uint64_t data = stride * height >> halved;
    // Must come before Append(), which advances blocks.
    shape.compression[shape.blocks] = HeaderFirst(headerStride, header, RoundUp(data, kCompressedLineAlignment));
    shape.Append(header + data, kTileAlignment, stride);
  }
  return shape;
}
