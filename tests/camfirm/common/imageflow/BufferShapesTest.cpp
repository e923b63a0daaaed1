#include "camfirm/common/imageflow/BufferShapes.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

using Planes = std::vector<std::pair<std::uint64_t, std::uint64_t>>;  // stride and size

Planes planesOf(const sBufferShape& shape) {
  Planes planes;
  for (std::uint64_t i = 0; i < shape.blocks; ++i) planes.emplace_back(shape.strides[i], shape.sizes[i]);
  return planes;
}

eCIspOutputFormats format(std::uint32_t number) { return static_cast<eCIspOutputFormats>(number); }

TEST(BufferShapesTest, ACompressedRawImageBeginsWithItsHeader) {
  const sBufferShape plain = RawShape(5312, 4224, 100, false);
  EXPECT_EQ(planesOf(plain), (Planes{{5312, 531200}}));
  EXPECT_EQ(plain.alignments[0], 64u);
  EXPECT_EQ(plain.compression[0].type, 0u);

  const sBufferShape compressed = RawShape(5312, 4224, 100, true);
  EXPECT_EQ(planesOf(compressed), (Planes{{5312, 556800}}));
  EXPECT_EQ(compressed.alignments[0], 128u);
  EXPECT_EQ(compressed.compression[0].headerStride, 256u);
  EXPECT_EQ(compressed.compression[0].dataOffset, 25600u);
  EXPECT_EQ(compressed.compression[0].dataSize, 531200u);
  EXPECT_EQ(RawShape(5120, 4096, 1, true).compression[0].headerStride, 128u);
}

TEST(BufferShapesTest, ThumbnailsAndHueMapsPadTheirLines) {
  EXPECT_EQ(planesOf(ThumbnailShape(1000, 750)), (Planes{{2048, 2048 * 1500}}));
  EXPECT_EQ(planesOf(HueMapShape(1000, 750)), (Planes{{12032, 12032 * 187}}));
}

TEST(BufferShapesTest, PyramidsHalveEachLevelAndPackByFormat) {
  EXPECT_EQ(planesOf(PyramidShape(1920, 1080, 2, format(0), false)), (Planes{{960, 960 * 544}, {512, 512 * 272}}));
  EXPECT_EQ(planesOf(PyramidShape(1920, 1080, 2, format(25), true)), (Planes{{3840, 3840 * 544}, {1920, 1920 * 272}}));
  EXPECT_EQ(planesOf(PyramidShape(1922, 1080, 1, format(19), false)), (Planes{{1344, 1344 * 544}}));
  EXPECT_EQ(planesOf(PyramidShape(0, 1080, 1, format(0), false)), (Planes{{2112, 2112 * 1592}}));
  EXPECT_EQ(PyramidShape(1920, 1080, 1000, format(0), false).blocks, 4u);
}

TEST(BufferShapesTest, TileChromaIsHalvedOnlyForSubsampledFormats) {
  const sBufferShape halved = TileShape(1056, 794, format(0));  // 199 header lines of 256 bytes
  EXPECT_EQ(planesOf(halved), (Planes{{1152, 51200 + 914688}, {1152, 25600 + 457344}}));
  EXPECT_EQ(halved.compression[1].dataOffset, 25600u);
  EXPECT_EQ(halved.alignments[1], 512u);
  const sBufferShape full = TileShape(1056, 794, format(25));
  EXPECT_EQ(full.sizes[1], full.sizes[0]);
}

}  // namespace
