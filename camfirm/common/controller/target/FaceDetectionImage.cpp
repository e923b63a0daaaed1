/*
 * Works out which part of a frame the face detector sees and how large its image is. PixelPitch()
 * tells how coarse the frame's pixels are, and FaceDetectionImageSize() uses that to choose an
 * image for a crop. As limits and rounding can change the image's aspect, Widened() then adapts
 * the crop to it, and MovedInside() brings the result back within the frame.
 */
#include "camfirm/common/controller/target/FaceDetectionImage.h"

#include <algorithm>

#include "camfirm/common/controller/target/ChannelConfiguration.h"
#include "camfirm/common/controller/target/ChannelOutputs.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/Rounding.h"

namespace {

constexpr std::uint32_t kQuarters = 4;
constexpr std::uint32_t kMaxWidth = 640;  // where a pixel of the frame is one of the sensor's
constexpr std::uint32_t kMaxHeight = 480;
constexpr std::uint32_t kMinSide = 128;
constexpr std::uint32_t kAreaUnit = 32;

std::uint32_t Scaled(std::uint32_t value, std::uint32_t factor, std::uint32_t divisor) {
  // The product is made in 64 bits, since two 32-bit factors can overflow 32.
  return static_cast<std::uint32_t>(Quotient(std::uint64_t{value} * factor, divisor));
}

}  // namespace

std::uint32_t PixelPitch(const sDSCConfiguration& configuration, const sDSCFrontEndScaler& fes) {
  std::uint32_t pitch = kQuarters << std::min<std::uint32_t>(configuration.binningPattern, 2);
  if (configuration.hdr) pitch /= 2;  // averaged, which keeps detail
  if (configuration.nonQuadra) pitch /= 4;
  if (fes.sideBySideShift) pitch *= 2;
  if (fes.cropActive && fes.width) pitch = Scaled(pitch, fes.crop.width, fes.width);
  // The divisions above can reach 0: without binning, hdr and nonQuadra take 4 to 2 and then to 0.
  return std::max(pitch, 1u);
}

sRectSize FaceDetectionImageSize(const sBTRect& crop, std::uint32_t pitch) {
  // A pitch finer than one sensor pixel doesn't enlarge the image. Pitch 4 allows 640 by 480, and
  // pitch 8 allows 320 by 240.
  const std::uint32_t coarseness = std::max(pitch, kQuarters);
  const std::uint32_t maxWidth = std::max(kMaxWidth * kQuarters / coarseness, kMinSide);
  const std::uint32_t maxHeight = std::max(kMaxHeight * kQuarters / coarseness, kMinSide);

  std::uint32_t width = maxWidth;
  std::uint32_t height = Scaled(maxWidth, crop.height, crop.width);
  if (height > maxHeight) {
    height = maxHeight;
    width = Scaled(maxHeight, crop.width, crop.height);
  }
  // The area must be a multiple of 32, so the loop below narrows the image: 426 by 238 becomes 416
  // by 238. It ends at a width divisible by 32 at the latest, so the width never falls below 128.
  width = RoundDown(std::max(width, kMinSide), 2);
  height = RoundDown(std::max(height, kMinSide), 2);
  while (width * height % kAreaUnit != 0) width -= 2;
  return {width, height};
}

sBTRect Widened(const sBTRect& crop, const sRectSize& image) {
  const std::uint32_t width = std::max(crop.width, Scaled(crop.height, image.width, image.height));
  const std::uint32_t height = std::max(crop.height, Scaled(crop.width, image.height, image.width));
  // The crop grows evenly to both sides, but no further than the frame's left edge, where the
  // unsigned x would wrap. A crop of 900 by 900 at x = 100 for an image of 640 by 480 becomes 1200
  // wide, and left is 100 instead of 150.
  const std::uint32_t left = std::min(crop.x, (width - crop.width) / 2);
  const std::uint32_t above = std::min(crop.y, (height - crop.height) / 2);
  return {crop.x - left, crop.y - above, width, height};
}

sBTRect MovedInside(const sBTRect& crop, std::uint32_t width, std::uint32_t height) {
  // The size is limited first, so that the subtractions for the position can't wrap.
  const std::uint32_t w = std::min(crop.width, width);
  const std::uint32_t h = std::min(crop.height, height);
  return {std::min(crop.x, width - w), std::min(crop.y, height - h), w, h};
}
