#pragma once

#include <cstdint>

// How local tone mapping divides one direction of an image. Lengths are in pixels.
struct sLTMBlockAxis {
  std::uint32_t blocks = 0;
  std::uint32_t blockSize = 0;
  std::uint32_t margin = 0;         // before the first block
  std::uint32_t halfGridStart = 0;  // of the histogram blocks, which overlap their neighbours by half a block
  std::int32_t phase = 0;           // of the grid's origin, in blocks, 16.16

  std::uint32_t AreaSize() const { return blocks * blockSize; }
  std::uint32_t HalfGridSize() const { return AreaSize() + blockSize / 2; }
  std::uint32_t HistogramBlockSize() const { return blockSize + blockSize / 2; }
  // The thumbnail has four pixels for each block.
  std::uint32_t ThumbnailStep() const { return blockSize / 4; }
  std::uint32_t ThumbnailSize() const { return 4 * blocks; }
};

struct sLTMBlockGeometry {
  sLTMBlockAxis x;
  sLTMBlockAxis y;
  std::uint8_t shift = 0;  // brings the pixels of a histogram block below 2^17
};

// The core of local tone mapping. UNBUILT: everything but the block grid.
class CLTMCoreLTM51 {
 public:
  // Centres at most 8 x 6 blocks in the image. An image below 48 pixels in a direction has no blocks in it.
  static sLTMBlockGeometry GetLTMBlockSize(std::uint32_t width, std::uint32_t height);
};
