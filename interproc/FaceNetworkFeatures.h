#pragma once

#include <cstdint>

// The contract between the IR face network and the weights of its post-processing. The network lays a grid over its
// input and gives 128 bytes for each cell. These stand-in weights are not trained: they read the first ten of those
// bytes as the linear codes below, and ignore the rest.
namespace FaceNetwork {

inline constexpr std::uint32_t kInputWidth = 216;
inline constexpr std::uint32_t kInputHeight = 256;
inline constexpr std::uint32_t kInputStride = 256;
inline constexpr std::uint32_t kGridWidth = 7;
inline constexpr std::uint32_t kGridHeight = 8;
inline constexpr std::uint32_t kCellWidth = 30;
inline constexpr std::uint32_t kCellHeight = 32;
inline constexpr std::uint32_t kFeatures = 128;
inline constexpr std::uint32_t kOutputStride = 64;
inline constexpr std::uint32_t kTensorBytes = 65536;  // Of the input, and of the output.

enum eFeature : std::uint32_t { kDx, kDy, kWidth, kHeight, kLogit, kPose0, kPose1, kCosine, kSine, kDistance, kCoded };

// A byte q stands for minimum + step * q.
struct Code {
  float minimum;
  float step;
};
inline constexpr Code kCodes[kCoded] = {{-32, 0.25f}, {-32, 0.25f}, {0, 1},           {0, 1},           {-8, 0.0625f},
                                        {-128, 1},    {-128, 1},    {-1, 1 / 127.0f}, {-1, 1 / 127.0f}, {0, 4}};

// The box is in pixels of the network's input; the angles of the pose are in degrees.
struct Face {
  float x, y, width, height;
  float logit = 4;
  float pose[2] = {};
  float cosine = 1;  // Of the rotation within the image.
  float sine = 0;
  float distance = 300;
};

// Writes a face into the output cell that holds its centre.
constexpr void Encode(const Face& face, std::uint8_t* output) {
  const auto limit = [](float value, float most) {
    return static_cast<std::uint32_t>(value < 0 ? 0 : value > most ? most : value);
  };
  const float x = face.x + face.width / 2;
  const float y = face.y + face.height / 2;
  const std::uint32_t column = limit(x / kCellWidth, kGridWidth - 1);
  const std::uint32_t row = limit(y / kCellHeight, kGridHeight - 1);
  const float values[kCoded] = {x - (column + 0.5f) * kCellWidth,
                                y - (row + 0.5f) * kCellHeight,
                                face.width,
                                face.height,
                                face.logit,
                                face.pose[0],
                                face.pose[1],
                                face.cosine,
                                face.sine,
                                face.distance};
  for (std::uint32_t f = 0; f < kCoded; ++f) {
    output[(f * kGridHeight + row) * kOutputStride + column] =
        static_cast<std::uint8_t>(limit((values[f] - kCodes[f].minimum) / kCodes[f].step + 0.5f, 255));
  }
}

}  // namespace FaceNetwork
