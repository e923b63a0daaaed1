#include "camfirm/filters/DCN/modules/fd/FwDetectorGeometry.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>

namespace {

constexpr std::uint32_t kLandmarks = 7;
constexpr float kTiny = 1e-7f;

// Predicts the left, top, right and bottom edge from the landmarks' spread and their offsets from their mean. These
// stand-in coefficients use the spread alone, which gives an upright box.
constexpr float kBoxRegression[4][1 + 2 * kLandmarks] = {{-0.7f}, {-0.85f}, {0.7f}, {0.75f}};

// The area of the unit disc within [0, a] x [0, b].
float QuarterArea(float a, float b) {
  constexpr float kHalfPi = 1.5707964f;
  if (a * a + b * b < 1) return a * b;
  const auto cut = [](float t) { return t < 1 ? t * std::sqrt(1 - t * t) - std::acos(t) : 0; };
  return (kHalfPi + cut(a) + cut(b)) / 2;
}

template <typename Pick>
void Box3x3(const FwDetectorBuffer& input, FwDetectorBuffer& output, Pick pick) {
  const std::uint32_t columns = input.cols;
  for (std::uint32_t row = 1; row + 1 < output.rows; ++row) {
    float* out = output.Row(row);
    for (std::uint32_t i = 0; i < columns; ++i)
      out[i] = pick(pick(input.Row(row - 1)[i], input.Row(row)[i]), input.Row(row + 1)[i]);
    float left = out[0];
    for (std::uint32_t i = 1; i + 1 < columns; ++i) left = std::exchange(out[i], pick(pick(left, out[i]), out[i + 1]));
    out[0] = out[1];
    out[columns - 1] = out[columns - 2];
  }
  std::copy_n(output.Row(1), columns, output.Row(0));
  std::copy_n(output.Row(output.rows - 2), columns, output.Row(output.rows - 1));
}

}  // namespace

bool fwDetectorBoxesOverlap(const sFwDetectorBox& a, const sFwDetectorBox& b) {
  return std::abs((a.x + a.width / 2) - (b.x + b.width / 2)) <= (a.width + b.width) / 1.5f &&
         std::abs((a.y + a.height / 2) - (b.y + b.height / 2)) <= (a.height + b.height) * 0.5f;
}

// The signed area between the disc's centre and a corner is odd in both coordinates, so the box is the alternating sum
// over its four corners.
float fwDetectorRectCircleIntersectArea(float x, float y, float width, float height, float centerX, float centerY,
                                        float radius) {
  const auto corner = [&](float cornerX, float cornerY) {
    const float a = (cornerX - centerX) / radius;
    const float b = (cornerY - centerY) / radius;
    return std::copysign(QuarterArea(std::abs(a), std::abs(b)), a * b);
  };
  const float sum = corner(x, y) - corner(x + width, y) - corner(x, y + height) + corner(x + width, y + height);
  return std::abs(sum) * radius * radius;
}

bool fwDetectorFaceBBoxRegress(const float* landmarks, std::uint32_t bytes, float score, float threshold, float& x,
                               float& y, float& width, float& height) {
  constexpr float kChinMargin = 0.15f;  // Of the box's height.
  constexpr float kBrowMargin = 0.25f;
  if (bytes != 2 * kLandmarks * sizeof(float) || !(threshold > 0 && threshold < 1)) return false;

  // Summed from the first landmark on, so that landmarks that coincide have no spread at all.
  float mean[2] = {landmarks[0], landmarks[1]};
  for (std::uint32_t i = 2; i < 2 * kLandmarks; ++i) mean[i % 2] += (landmarks[i] - landmarks[i % 2]) / kLandmarks;
  float terms[1 + 2 * kLandmarks] = {};
  for (std::uint32_t i = 0; i < 2 * kLandmarks; ++i) {
    terms[1 + i] = landmarks[i] - mean[i % 2];
    terms[0] += terms[1 + i] * terms[1 + i];
  }
  terms[0] = std::sqrt(terms[0]);
  if (terms[0] < kTiny) return false;
  float edges[4] = {};
  for (std::uint32_t edge = 0; edge < 4; ++edge)
    for (std::uint32_t i = 0; i < std::size(terms); ++i) edges[edge] += kBoxRegression[edge][i] * terms[i];

  float fit = 0;
  if (height >= kTiny) {
    float top = landmarks[1], bottom = landmarks[1];
    for (std::uint32_t i = 1; i < kLandmarks; ++i) {
      top = std::min(top, landmarks[2 * i + 1]);
      bottom = std::max(bottom, landmarks[2 * i + 1]);
    }
    const float margin = std::min((y + height - bottom) / (kChinMargin * height), (top - y) / (kBrowMargin * height));
    const float lack = 1 - std::clamp(margin, 0.0f, 1.0f);
    fit = 1 - lack * lack;
  }
  const float kept = std::min(std::clamp((score - threshold) / (1 - threshold), 0.0f, 1.0f), fit);
  if (kept >= 1) return false;
  x = (1 - kept) * (mean[0] + edges[0]) + kept * x;
  y = (1 - kept) * (mean[1] + edges[1]) + kept * y;
  width = (1 - kept) * (edges[2] - edges[0]) + kept * width;
  height = (1 - kept) * (edges[3] - edges[1]) + kept * height;
  return true;
}

void fwDetectorDilateBox3x3(const FwDetectorBuffer& input, FwDetectorBuffer& output) {
  Box3x3(input, output, [](float a, float b) { return std::max(a, b); });
}

void fwDetectorErodeBox3x3(const FwDetectorBuffer& input, FwDetectorBuffer& output) {
  Box3x3(input, output, [](float a, float b) { return std::min(a, b); });
}

float fwDetectorSampleBilinear(const void* grid, std::uint32_t columnBytes, std::uint32_t rowBytes, std::uint32_t n,
                               float u, float v) {
  const auto split = [n](float coordinate) {
    const float position = std::fmin(std::fmax(n * coordinate - 0.5f, 0.0f), n - 1.0f);
    const std::uint32_t index = std::min(static_cast<std::uint32_t>(position), n - 2);
    return std::pair{index, position - index};
  };
  const auto at = [&](std::uint32_t column, std::uint32_t row) {
    return *reinterpret_cast<const float*>(static_cast<const std::uint8_t*>(grid) + row * rowBytes +
                                           column * columnBytes);
  };
  const auto [i, a] = split(u);
  const auto [j, b] = split(v);
  return (1 - a) * (1 - b) * at(i, j) + a * (1 - b) * at(i + 1, j) + (1 - a) * b * at(i, j + 1) +
         a * b * at(i + 1, j + 1);
}
