#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "camfirm/drivers/Algorithm/3A/AWB/Chroma.h"

// Colour temperatures, colour-correction matrices (CCM) and colour spaces. Matrices are stored row by row.
namespace awb {

using Matrix = std::array<float, 9>;
using Ccm = std::array<std::int32_t, 9>;  // 4.12

inline constexpr std::uint32_t kCctMin = 2500;  // Kelvin
inline constexpr std::uint32_t kCctMax = 6500;
inline constexpr std::int32_t kCcmElementMax = 16383;

Matrix Product(const Matrix& left, const Matrix& right);
Rgb Product(const Matrix& matrix, const Rgb& vector);

// CIE 1931 chromaticities, as points.
inline Point ChromaticityOf(const Rgb& xyz) {
  const float sum = xyz[0] + xyz[1] + xyz[2];
  return {xyz[0] / sum, xyz[1] / sum};
}
inline Rgb XyzOf(Point chromaticity, float luminance = 1) {
  const auto [x, y] = chromaticity;
  return {x * luminance / y, luminance, (1 - x - y) * luminance / y};
}

// The white points of at least one illuminant, from warm to cold. Between them, look-ups are linear in reciprocal
// temperature; beyond them they are level.
using CctTable = std::span<const sCIspCmdVorteChAWBHistogramXToCCTLutEntry>;
std::uint32_t GetCCTFromColorRatio(float x, CctTable table);
float GetColorRatioXFromCCT(std::uint32_t cct, CctTable table);
float GetColorRatioYFromCCT(std::uint32_t cct, CctTable table);

// Evaluates the CCM as a quadratic function of the white point, plus a saturation term weighted by `strength`. Rows
// are normalised to a sum of 1, so that grey stays grey.
Ccm CcmFromBases(Point white, float strength, const AWBMatrixBases& bases);

// Makes a CCM that renders into sRGB render into another space. Unknown spaces leave it as it is.
Ccm RGBColorSpaceConversion(eAWBColorspace space, const Ccm& ccm);

// The colour of daylight of that temperature in gamma-encoded sRGB, with the largest component at 65535.
std::array<std::uint16_t, 3> DaylightColour(float cct);

// The Bradford chromatic adaptation from one white to another, both in CIE XYZ.
Matrix GetAdaptationMatrix(const Rgb& source, const Rgb& destination);

// The matrix from raw colours to CIE XYZ under a Planckian radiator, given the gains and the CCM for that light.
Ccm RawToXyz(std::uint32_t cct, RelativeGains gains, const Ccm& ccm);

// A module's colour calibration: factors for the red and blue gains, 2.14.
inline constexpr std::uint16_t kCalibrationOne = 16384;
inline constexpr AWBCalibration kNeutralCalibration = {kCalibrationOne, kCalibrationOne, kCalibrationOne,
                                                       kCalibrationOne};
enum CalibrationIndex { kWarmRed, kWarmBlue, kColdRed, kColdBlue };

// The reciprocal of a 2.14 number; 0 for 0.
constexpr std::uint16_t Reciprocal(std::uint16_t value) {
  return static_cast<std::uint16_t>(Quotient<std::uint32_t>(kCalibrationOne * kCalibrationOne, value));
}

struct CalibrationGains {
  Gains Apply(const Gains& gains) const;

  std::uint16_t red = kCalibrationOne;
  std::uint16_t blue = kCalibrationOne;
};

// Interpolates between the warm and the cold pair.
CalibrationGains GetNewCSensorCalGains(std::uint32_t cct, const AWBCalibration& pairs);

// Turns a module's colour ratios into factors for the gains. A pair with a ratio outside `least`..`most` gives 1.
AWBCalibration CalibrationFactors(const AWBCalibration& ratios, std::uint16_t least, std::uint16_t most);

}  // namespace awb
