/*
 * Checks how many planes an output has, and the size and stride of each, as they follow from its
 * pixel format, heights and strides.
 */
#include "camfirm/common/controller/target/OutputPlanes.h"

#include <gtest/gtest.h>

#include "camfirm/common/controller/target/ChannelOutputs.h"

namespace {

// An image of 100 lines in the middle of 108, with 2 lines of padding.
TEST(OutputPlanesTest, FollowThePixelFormat) {
  struct Case {
    std::uint32_t format;
    std::uint64_t count;
    unsigned long size[3];
    unsigned long stride[3];
  };
  // A full plane spans 4 lines above the image, its 100 and 2 of padding: 106. The second plane of
  // formats 0 and 19 has half of that, 53. Format 27 has no plane of stride 640, so the other two
  // strides move up a place.
  constexpr Case kCases[] = {
      {0, 2, {106 * 640, 53 * 320}, {640, 320}},
      {19, 2, {106 * 640, 53 * 320}, {640, 320}},
      {1, 1, {106 * 640}, {640}},
      {28, 1, {106 * 640}, {640}},
      {2, 3, {106 * 640, 106 * 320, 106 * 64}, {640, 320, 64}},
      {27, 2, {106 * 320, 106 * 64}, {320, 64}},
      {3, 0, {}, {}},
      {~0u, 0, {}, {}},
  };
  for (const Case& expected : kCases) {
    sDSCOutput output;
    output.pixelFormat = expected.format;
    output.height = 100;
    output.bufferHeight = 108;
    output.paddingRows = 2;
    output.stride[0] = 640;
    output.stride[1] = 320;
    output.stride[2] = 64;
    const sOutputPlanes planes = OutputPlanesGet(output);
    EXPECT_EQ(planes.count, expected.count) << expected.format;
    for (int i = 0; i < 3; ++i) {
      EXPECT_EQ(planes.size[i], expected.size[i]) << expected.format << " plane " << i;
      EXPECT_EQ(planes.stride[i], expected.stride[i]) << expected.format << " plane " << i;
    }
  }
}

TEST(OutputPlanesTest, BufferLowerThanTheImage) {
  sDSCOutput output;
  output.height = 100;
  output.bufferHeight = 50;
  output.stride[0] = output.stride[1] = 10;
  // The margin above the image counts as 0 and not as a wrapped negative number: 100 lines of 10.
  EXPECT_EQ(OutputPlanesGet(output).size[0], 1000u);
}

}  // namespace
