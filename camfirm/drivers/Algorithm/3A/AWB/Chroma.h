#pragma once

#include <array>
#include <cstdint>

#include "camfirm/bases/WhiteBalanceTuning.h"
#include "camfirm/common/math/Arithmetic.h"

struct sFEStatCSCConfig;
struct sFEStatColorHistConfig;

// How far a colour has already been converted on its way into the chroma plane.
enum eAWBStatState : std::uint32_t {
  AWB_STAT_GAINS = 0,       // The gains that make it grey.
  AWB_STAT_LINEAR = 1,      // Linear red, green and blue, from 0 to 255.
  AWB_STAT_LUMA = 2,        // The same with luma in place of green.
  AWB_STAT_LOGARITHMS = 3,  // 32 log2 of red, luma and blue.
  AWB_STAT_ROTATED = 4,     // The two rotated chroma components.
};

// The chroma plane in which white balance works. A colour's coordinates are the logarithms of red and blue over luma,
// rotated so that x follows the colour temperature (warm light lies to the right) and y the tint. They are scaled to
// the bins of a 32 x 32 histogram; bin k covers [k, k + 1).
namespace awb {

inline constexpr int kSide = 32;
inline constexpr int kBins = kSide * kSide;
using Histogram = std::array<std::uint32_t, kBins>;  // Row by row.
using WeightMap = std::array<std::uint8_t, kBins>;   // A bin other than 0 is a plausible white point.

// Calls `visit(index, column, row)` for every bin.
template <typename Visit>
constexpr void ForEachBin(Visit visit) {
  for (int row = 0; row < kSide; ++row)
    for (int column = 0; column < kSide; ++column) visit(row * kSide + column, column, row);
}

// The same for the bins that are not empty. They are few in most scenes, so empty ones are skipped in groups.
template <typename Visit>
constexpr void ForEachFilledBin(const Histogram& histogram, Visit visit) {
  constexpr int kGroup = 8;
  for (int first = 0; first < kBins; first += kGroup) {
    std::uint32_t any = 0;
    for (int i = first; i < first + kGroup; ++i) any |= histogram[i];
    for (int i = first; any != 0 && i < first + kGroup; ++i)
      if (histogram[i] != 0) visit(i, i % kSide, i / kSide);
  }
}

struct Point {
  float x = 0;
  float y = 0;
};

// Weights `to` by `share` and `from` by the rest.
constexpr float Mix(float from, float to, float share) { return (1 - share) * from + share * to; }
constexpr Point Mix(Point from, Point to, float share) { return {Mix(from.x, to.x, share), Mix(from.y, to.y, share)}; }

// Adds a half and truncates towards zero; saturates.
template <typename To = std::int32_t>
constexpr To Rounded(float value) {
  return Saturate<To>(value + 0.5f);
}

// Sums counts by bin for their centre of mass.
struct Centroid {
  void Add(std::uint64_t count, int column, int row) {
    mass += count;
    doubleX += count * (2 * column + 1);
    doubleY += count * (2 * row + 1);
  }
  // The mass must not be 0.
  Point Get() const { return {static_cast<float>(doubleX >> 1) / mass, static_cast<float>(doubleY >> 1) / mass}; }

  std::uint64_t mass = 0;
  std::uint64_t doubleX = 0;
  std::uint64_t doubleY = 0;
};

enum Colour { kRed, kGreen, kBlue };
using Rgb = std::array<float, 3>;
using Gains = std::array<std::uint32_t, 3>;  // 4.12

inline constexpr std::uint32_t kUnity = 4096;
inline constexpr std::uint32_t kGainMin = 2048;
inline constexpr std::uint32_t kGainMax = 65535;
inline constexpr Gains kUnityGains = {kUnity, kUnity, kUnity};
inline constexpr float kFullScale = 255;

// Converts a gain to 4.12 and limits it.
constexpr std::uint32_t FixedGain(float gain, std::uint32_t least = kGainMin) {
  return Clamp(Rounded<std::uint32_t>(gain * kUnity), least, kGainMax);
}

// The gains of red and blue relative to green.
struct RelativeGains {
  Gains Fixed(std::uint32_t least = kGainMin) const { return {FixedGain(red, least), kUnity, FixedGain(blue, least)}; }

  float red = 1;
  float blue = 1;
};

// 32 log2 of a level, from the table `log2Lut`. The level is limited to 0..255.
float TableLog(float level);

// The mapping between colours and the chroma plane, as the statistics hardware is set up to do it.
struct ChromaPlane {
  enum Logarithm { kFromTable, kExact };

  void Configure(const sFEStatCSCConfig& config);
  void Configure(const sFEStatColorHistConfig& config);
  // Another camera's plane, on the same hardware.
  ChromaPlane For(const sSlaveCameraColorConfig& config) const;
  // Converts a set-up for logarithms in whole steps to those of this plane.
  sSlaveCameraColorConfig Fitted(sSlaveCameraColorConfig config) const;

  float Luma(const Rgb& colour) const;
  // Recovers green from a colour that has luma in its place.
  float Green(const Rgb& colour) const;

  // `state` must be a member of its enumeration. The result may lie outside the histogram, or be no number.
  Point Locate(Rgb colour, eAWBStatState state, Logarithm logarithm = kFromTable) const;
  // The gains that turn the colour at a point into grey.
  RelativeGains GainsAt(Point white) const;

  std::array<std::int16_t, 3> lumaWeights = {};
  std::int16_t cosine = 0;  // Of the rotation, 4.12.
  std::int16_t sine = 0;
  std::int16_t offsetX = 0;
  std::int16_t offsetY = 0;
  std::uint32_t scaleX = 64;  // 16.16
  std::uint32_t scaleY = 256;
  float divisor = 1;  // 256 if the hardware's logarithms have eight fraction bits.
};

}  // namespace awb
