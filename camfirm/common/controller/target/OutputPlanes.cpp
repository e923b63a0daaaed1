/*
 * Computes how large the planes of an output's buffer must be, and chooses a size and format for
 * buffers that cameras share. For the latter, sSharedFrames::Add() collects the largest raw size,
 * the widest format and whether another camera takes part, which is what SharedFormat() needs to
 * know.
 */
#include "camfirm/common/controller/target/OutputPlanes.h"

#include <algorithm>

#include "camfirm/common/controller/target/ChannelOutputs.h"
#include "camfirm/common/controller/target/sDSCChannelInfo.h"

// The image stands in the middle of its buffer. Padding rows are below it.
sOutputPlanes OutputPlanesGet(const sDSCOutput& output) {
  // Only the rows above the image are counted, not those below its padding. For a height of 1080
  // in a buffer of 1100 with 8 padding rows, above is 10 and rows is 1098.
  const std::uint64_t above = output.bufferHeight > output.height ? (output.bufferHeight - output.height) / 2 : 0;
  const std::uint64_t image = std::uint64_t{output.height} + output.paddingRows;
  const std::uint64_t rows = above + image;
  const std::uint32_t(&stride)[3] = output.stride;

  switch (output.pixelFormat) {
    case 0:
    case 18:
    case 19:
      // The second plane has half the rows: 1088 / 2 + 10 / 2 = 549 in that example.
      return {2, {rows * stride[0], (image / 2 + above / 2) * stride[1]}, {stride[0], stride[1]}};
    case 1:
    case 25:
    case 26:
    case 28:
      return {1, {rows * stride[0]}, {stride[0]}};
    case 2:
      return {3, {rows * stride[0], rows * stride[1], rows * stride[2]}, {stride[0], stride[1], stride[2]}};
    case 27:
      // The two planes take their strides from entries 1 and 2; entry 0 isn't used.
      return {2, {rows * stride[1], rows * stride[2]}, {stride[1], stride[2]}};
  }
  return {};
}

std::uint32_t WiderFormat(std::uint32_t first, std::uint32_t second) {
  const auto sampleBits = [](std::uint32_t format) -> std::uint32_t {
    switch (format) {
      case 18:
      case 25:
        return 16;
      case 19:
      case 26:
        return 11;  // three samples in 32 bits
    }
    return 8;
  };
  // On a tie the first format stays, so 25 isn't replaced by 18.
  return sampleBits(second) > sampleBits(first) ? second : first;
}

std::uint32_t SharedFormat(std::uint32_t format, bool withOthers) {
  constexpr std::uint32_t kOutputOf10Bits = 18;
  return withOthers ? WiderFormat(format, kOutputOf10Bits) : format;
}

void sSharedFrames::Add(const sDSCChannelInfo& camera, std::uint32_t cameraFormat) {
  // A camera without a configuration adds nothing and doesn't count as another one.
  if (!camera.IsConfigured()) return;
  width = std::max(width, camera.maxRawWidth);
  height = std::max(height, camera.maxRawHeight);
  format = WiderFormat(format, cameraFormat);
  withOthers |= camera.channel != channel;
}
