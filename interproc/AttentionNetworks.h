#pragma once

#include <cstdint>

// The contract between the attention, landmark and object networks and their post-processing. All three take a grey
// image of 128 x 128 bytes, and give signed bytes in rows of 64.
namespace AttentionNetworks {

inline constexpr std::uint32_t kImageSide = 128;
inline constexpr std::uint32_t kImageBytes = kImageSide * kImageSide;
inline constexpr std::uint32_t kOutputStride = 64;

// The logits that the bytes of an output stand for.
struct Range {
  float low, high;
};
inline constexpr Range kAttentionLogits{-5.515737f, 5.559168f};
inline constexpr Range kGlassesLogits{-8.03567f, 8.098944f};
inline constexpr Range kEyesClosedLogits{-127, 128};
inline constexpr Range kLandmarkLogits{-13.19111f, 13.294976f};
inline constexpr Range kObjectLogits{-10.574781f, 10.658048f};

// The attention network gives two logits for each question, in a row each: no and yes.
enum eQuestion : std::uint32_t { kIsAttentive, kHasGlasses, kHasEyesClosed };
inline constexpr std::uint32_t kAttentionBytes = 256;

// The landmark network gives a plane of 16 x 16 cells for each landmark, and one for what covers the face.
inline constexpr std::uint32_t kLandmarkGrid = 16;
inline constexpr std::uint32_t kLandmarks = 7;
inline constexpr std::uint32_t kOcclusionPlane = 7;
inline constexpr std::uint32_t kLandmarkPlanes = 8;
inline constexpr std::uint32_t kLandmarkBytes = kLandmarkPlanes * kLandmarkGrid * kOutputStride;

// The object network gives 32 x 32 cells.
inline constexpr std::uint32_t kObjectGrid = 32;
inline constexpr std::uint32_t kObjectBytes = kObjectGrid * kOutputStride;

inline constexpr std::int8_t kYes = 127;
inline constexpr std::int8_t kNo = -127;

// Points are fractions of the image, or of a face's box.
struct Point {
  float x, y;
};

// Where the landmarks are in the box of an upright face: the inner corners of the two eyes, the outer ones, the tip of
// the nose, and the corners of the mouth.
inline constexpr Point kFaceLandmarks[kLandmarks] = {{0.4f, 0.38f}, {0.6f, 0.38f},  {0.22f, 0.38f}, {0.78f, 0.38f},
                                                     {0.5f, 0.58f}, {0.36f, 0.78f}, {0.64f, 0.78f}};

constexpr void EncodeAnswer(eQuestion question, bool yes, std::uint8_t* output) {
  output[2 * question * kOutputStride] = static_cast<std::uint8_t>(yes ? kNo : kYes);
  output[(2 * question + 1) * kOutputStride] = static_cast<std::uint8_t>(yes ? kYes : kNo);
}

// Makes a landmark's heat fall off evenly over two cells, so that its centroid is the landmark. The plane must have
// been filled with kNo.
constexpr void EncodeLandmark(std::uint32_t landmark, Point point, std::uint8_t* output) {
  const auto cell = [](float coordinate) {
    const float position = coordinate * kLandmarkGrid - 0.5f;
    return position < 0 ? 0 : position > kLandmarkGrid - 1 ? kLandmarkGrid - 1 : position;
  };
  const float x = cell(point.x), y = cell(point.y);
  for (std::uint32_t row = 0; row < kLandmarkGrid; ++row) {
    for (std::uint32_t column = 0; column < kLandmarkGrid; ++column) {
      const float dx = x > column ? x - column : column - x, dy = y > row ? y - row : row - y;
      if (dx >= 2 || dy >= 2) continue;
      const float heat = (1 - dx / 2) * (1 - dy / 2);
      const double logit = heat >= 1 ? kLandmarkLogits.high : __builtin_log(heat / (1 - heat));
      const double code = logit * 255 / (kLandmarkLogits.high - kLandmarkLogits.low);
      output[(landmark * kLandmarkGrid + row) * kOutputStride + column] =
          static_cast<std::uint8_t>(static_cast<std::int8_t>(code < kNo    ? kNo
                                                             : code > kYes ? kYes
                                                                           : code));
    }
  }
}

}  // namespace AttentionNetworks
