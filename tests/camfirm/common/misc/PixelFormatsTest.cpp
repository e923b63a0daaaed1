/*
 * Checks buffer sizes of raw images, where each row is rounded up to whole lines of 64 bytes
 * before multiplying by the height.
 */
#include "camfirm/common/misc/PixelFormats.h"

#include <gtest/gtest.h>

namespace {

TEST(PixelFormatsTest, SizesRawImagesByLinesOf64Bytes) {
  const struct {
    std::uint32_t width, height;
    eFEPixelFormat format;
    eFEPixelPackType packing;
    std::uint64_t bytes;
  } cases[] = {
      {1000, 10, FE_RAW10, FE_PACKED, 12'800},
      {1000, 10, FE_RAW10, FE_UNPACKED, 20'480},
      {65, 2, FE_RAW8, FE_PACKED, 256},
      {64, 3, FE_RAW8, FE_UNPACKED, 192},
      {129, 1, FE_RAW12, FE_PACKED, 256},
      {100, 1, FE_RAW14, FE_UNPACKED, 256},
      {32, 1, FE_RAW16, FE_PACKED, 64},
      {100, 100, static_cast<eFEPixelFormat>(4), FE_PACKED, 0},
      {65'535, 65'535, FE_RAW16, FE_PACKED, 131'072ull * 65'535},
  };
  // 1000 pixels of RAW10 take 1250 bytes packed, so 1280 a row. An unknown format gives 0, and the
  // largest image needs 64 bits.
  for (const auto& c : cases) {
    EXPECT_EQ(RawImageBufferSizeGet(c.width, c.height, c.format, c.packing), c.bytes) << c.width << " " << c.format;
  }
}

}  // namespace
