/*
 * Relates white points, colour temperatures and colour matrices to one another, without any state
 * of its own. A CCM is built from a white point, and can then be converted to a wider output space
 * or chained with gains and a chromatic adaptation to reach CIE XYZ. The arithmetic is in floating
 * point, while CCMs go in and out as 4.12 integers. For a module's calibration, ratios become
 * factors, which are interpolated by temperature and then applied to the gains.
 */
#include "camfirm/drivers/Algorithm/3A/AWB/Colorimetry.h"

#include <algorithm>
#include <cmath>

#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/common/math/Lookup.h"

namespace awb {
namespace {

using CctEntry = sCIspCmdVorteChAWBHistogramXToCCTLutEntry;

struct LocusPoint {
  float mired, x, y;
};

// Must stay sorted by rising mired, because OnLocus takes the first segment whose end is not below
// its argument. The ends, 100 and 500, are also the limits in DaylightColour.
constexpr LocusPoint CCT2xyDaylightTable[] = {
    {100, 0.278789f, 0.291904f}, {150, 0.310159f, 0.32647f},  {175, 0.327615f, 0.343158f}, {200, 0.345756f, 0.358571f},
    {225, 0.364151f, 0.37219f},  {250, 0.382367f, 0.383683f}, {275, 0.399973f, 0.392905f}, {300, 0.416536f, 0.399887f},
    {325, 0.431624f, 0.404818f}, {350, 0.444806f, 0.408011f}, {375, 0.455651f, 0.409858f}, {400, 0.463727f, 0.410775f},
    {450, 0.469847f, 0.41121f},  {500, 0.459714f, 0.410368f}};

// The Planckian locus.
constexpr LocusPoint CCT2xyTable[] = {
    {0, 0.23987f, 0.23404f},   {10, 0.24258f, 0.23802f},  {20, 0.24560f, 0.24240f},  {30, 0.24890f, 0.24714f},
    {40, 0.25251f, 0.25222f},  {50, 0.25645f, 0.25763f},  {60, 0.26070f, 0.26333f},  {70, 0.26526f, 0.26930f},
    {80, 0.27011f, 0.27547f},  {90, 0.27524f, 0.28182f},  {100, 0.28063f, 0.28828f}, {125, 0.29518f, 0.30477f},
    {150, 0.31101f, 0.32116f}, {175, 0.32775f, 0.33690f}, {200, 0.34510f, 0.35162f}, {225, 0.36276f, 0.36496f},
    {250, 0.38045f, 0.37676f}, {275, 0.39792f, 0.38690f}, {300, 0.41502f, 0.39535f}, {325, 0.43156f, 0.40216f},
    {350, 0.44746f, 0.40742f}, {375, 0.46262f, 0.41121f}, {400, 0.47701f, 0.41368f}, {425, 0.49059f, 0.41498f},
    {450, 0.50338f, 0.41525f}, {475, 0.51541f, 0.41465f}, {500, 0.52669f, 0.41331f}, {525, 0.53723f, 0.41131f},
    {550, 0.54712f, 0.40882f}, {575, 0.55640f, 0.40593f}, {600, 0.56508f, 0.40271f}};

// clang-format off
constexpr Matrix XYZ_to_sRGB_Transform = {
    3.24097f,   -1.53738f,  -0.498611f,
    -0.969244f, 1.87597f,   0.041555f,
    0.05563f,   -0.203977f, 1.05697f};
constexpr Matrix sRGB_to_XYZ_Transform = {
    0.41238f,  0.357573f, 0.180452f,
    0.21262f,  0.715139f, 0.07215f,
    0.019343f, 0.119212f, 0.950507f};
constexpr Matrix sRGB_to_P3D65_Transform = {
    0.822462f,  0.177538f,  0,
    0.0331942f, 0.966806f,  0,
    0.0170826f, 0.0723974f, 0.91052f};
constexpr Matrix sRGB_to_Rec2020_Transform = {
    0.627404f,  0.329283f,  0.0433131f,
    0.0690973f, 0.91954f,   0.0113623f,
    0.0163914f, 0.0880133f, 0.895595f};
constexpr Matrix kBradford = {
    0.8951f,  0.2664f,  -0.1614f,
    -0.7502f, 1.7135f,  0.0367f,
    0.0389f,  -0.0685f, 1.0296f};
constexpr Matrix kBradfordInverse = {
    0.98699f,  -0.14705f, 0.15996f,
    0.43231f,  0.51836f,  0.04929f,
    -0.00853f, 0.04004f,  0.96849f};
// clang-format on

constexpr Rgb kD65 = {0.95047f, 1, 1.08883f};

// Converts between kelvin and mired, in either direction.
float Mired(float value) { return 1e6f / value; }

Point OnLocus(std::span<const LocusPoint> locus, float mired) {
  // Starting at 1 and stopping at the last point leaves a valid pair for any input; values beyond
  // an end use the outermost segment.
  std::size_t end = 1;
  while (end + 1 < locus.size() && mired > locus[end].mired) ++end;
  const LocusPoint &from = locus[end - 1], &to = locus[end];
  return {LineAt(mired, from.mired, to.mired, from.x, to.x), LineAt(mired, from.mired, to.mired, from.y, to.y)};
}

float CoordinateAt(std::uint32_t cct, CctTable table, std::uint16_t CctEntry::*coordinate) {
  if (cct <= table.front().cct) return FixedToFloat<8>(table.front().*coordinate);
  if (cct >= table.back().cct) return FixedToFloat<8>(table.back().*coordinate);
  // The front entry is ruled out above, so `to - 1` exists. In mired, 3333 K (300) is the midpoint
  // between 2500 K (400) and 5000 K (200).
  const auto to = std::ranges::find_if(table, [cct](const CctEntry& entry) { return entry.cct >= cct; });
  const auto from = to - 1;
  return LineAt<float, float>(Mired(cct), Mired(from->cct), Mired(to->cct), (*from).*coordinate, (*to).*coordinate) /
         256;
}

std::int32_t CcmElement(float value) {
  // Rounded would turn -1.6 into -1, so negative values subtract a half instead and give -2. Only
  // positive elements are held to kCcmElementMax.
  return value > 0 ? Rounded(std::min<float>(value, kCcmElementMax)) : Saturate<std::int32_t>(value - 0.5f);
}

Matrix AsMatrix(const Ccm& ccm) {
  Matrix matrix;
  std::ranges::copy(ccm, matrix.begin());
  return matrix;
}

Matrix Diagonal(const Rgb& values) { return {values[0], 0, 0, 0, values[1], 0, 0, 0, values[2]}; }

}  // namespace

Matrix Product(const Matrix& left, const Matrix& right) {
  Matrix product = {};
  for (int row = 0; row < 3; ++row)
    for (int column = 0; column < 3; ++column)
      for (int k = 0; k < 3; ++k) product[3 * row + column] += left[3 * row + k] * right[3 * k + column];
  return product;
}

Rgb Product(const Matrix& matrix, const Rgb& vector) {
  Rgb product = {};
  for (int row = 0; row < 3; ++row)
    for (int k = 0; k < 3; ++k) product[row] += matrix[3 * row + k] * vector[k];
  return product;
}

std::uint32_t GetCCTFromColorRatio(float x, CctTable table) {
  const std::int32_t position = Rounded(256 * x);
  if (position >= table.front().x) return table.front().cct;
  if (position <= table.back().x) return table.back().cct;
  // The table runs from warm to cold, so x falls along it. If x is 5120 at 2500 K and 3072 at 5000
  // K, an argument of 16 becomes position 4096, half way, hence 300 mired and 3333 K.
  const auto to = std::ranges::find_if(table, [position](const CctEntry& entry) { return entry.x <= position; });
  const auto from = to - 1;
  return Rounded<std::uint32_t>(Mired(LineAt<float>(position, from->x, to->x, Mired(from->cct), Mired(to->cct))));
}

float GetColorRatioXFromCCT(std::uint32_t cct, CctTable table) { return CoordinateAt(cct, table, &CctEntry::x); }

float GetColorRatioYFromCCT(std::uint32_t cct, CctTable table) { return CoordinateAt(cct, table, &CctEntry::y); }

Ccm CcmFromBases(Point white, float strength, const AWBMatrixBases& bases) {
  const float x = white.x / 16, y = white.y / 16;
  const float terms[] = {1, x, y, x * x, y * y, strength};
  Ccm ccm;
  for (int row = 0; row < 3; ++row) {
    Rgb elements = {};
    // The bases are stored column by column, unlike the CCM, hence the swapped index. There must
    // not be more of them than there are terms.
    for (int column = 0; column < 3; ++column)
      for (std::size_t term = 0; term < bases.size(); ++term)
        elements[column] += bases[term][3 * column + row] * terms[term];
    // Dividing by the row's sum cancels a common scale in the bases: 3, -0.6 and -0.4 sum to 2 and
    // become 6144, -1229 and -819, together 4096. The sum must not be 0.
    const float sum = elements[0] + elements[1] + elements[2];
    for (int column = 0; column < 3; ++column) ccm[3 * row + column] = CcmElement(elements[column] * kUnity / sum);
  }
  return ccm;
}

Ccm RGBColorSpaceConversion(eAWBColorspace space, const Ccm& ccm) {
  if (space != AWB_COLORSPACE_P3 && space != AWB_COLORSPACE_REC2020) return ccm;
  const Matrix& transform = space == AWB_COLORSPACE_P3 ? sRGB_to_P3D65_Transform : sRGB_to_Rec2020_Transform;
  Ccm converted;
  // The transform stands on the left because it acts on what the CCM puts out.
  std::ranges::transform(Product(transform, AsMatrix(ccm)), converted.begin(), CcmElement);
  return converted;
}

std::array<std::uint16_t, 3> DaylightColour(float cct) {
  constexpr float kGamma = 0.4545f;
  // The floor of 1 K keeps the reciprocal defined for 0 and positive for negative input. The
  // limits in mired stand for 10000 K and 2000 K.
  const float mired = Clamp(Mired(std::max(cct, 1.0f)), 100, 500);
  const Rgb linear = Product(XYZ_to_sRGB_Transform, XyzOf(OnLocus(CCT2xyDaylightTable, mired)));
  const float largest = std::ranges::max(linear);
  std::array<std::uint16_t, 3> colour;
  std::ranges::transform(linear, colour.begin(), [largest](float value) {
    // Clamping removes the negative components of colours outside sRGB, for which the power would
    // be no number. The largest component reaches 65536 and saturates to 65535.
    return Rounded<std::uint16_t>(std::pow(Clamp(value / largest, 0, 1), kGamma) * 65536);
  });
  return colour;
}

Matrix GetAdaptationMatrix(const Rgb& source, const Rgb& destination) {
  const Rgb from = Product(kBradford, source), to = Product(kBradford, destination);
  Rgb ratios;
  // The limit of 10 keeps a tiny response in the source white from dominating the matrix.
  for (int cone = 0; cone < 3; ++cone) ratios[cone] = Clamp(to[cone] / from[cone], 0, 10);
  return Product(Product(kBradfordInverse, Diagonal(ratios)), kBradford);
}

Ccm RawToXyz(std::uint32_t cct, RelativeGains gains, const Ccm& ccm) {
  const Matrix adaptation = GetAdaptationMatrix(kD65, XyzOf(OnLocus(CCT2xyTable, Mired(cct))));
  // Read from right to left, with the gains below acting first: gains, CCM, sRGB to XYZ, then D65
  // to the radiator's white. The other factors are plain numbers, so the CCM's 4.12 scale carries
  // over to the result.
  const Matrix balanced = Product(Product(adaptation, sRGB_to_XYZ_Transform), AsMatrix(ccm));
  Ccm result;
  std::ranges::transform(Product(balanced, Diagonal({gains.red, 1, gains.blue})), result.begin(),
                         RoundAway<std::int32_t, float>);
  return result;
}

Gains CalibrationGains::Apply(const Gains& gains) const {
  const auto scaled = [](std::uint64_t gain, std::uint32_t factor) {
    // The product is formed in 64 bits so that it cannot overflow. A factor of 18022, about 1.1,
    // takes a gain of 8192 to 9011.
    return Saturate<std::uint16_t>(gain * factor / kCalibrationOne);
  };
  return {scaled(gains[kRed], red), gains[kGreen], scaled(gains[kBlue], blue)};
}

CalibrationGains GetNewCSensorCalGains(std::uint32_t cct, const AWBCalibration& pairs) {
  constexpr std::uint32_t kWarm = 2800, kCold = 5000;
  // The differences below are unsigned and would wrap outside this range. The interpolation is
  // linear in kelvin, unlike that of the tables: 3900 K gives the mean of both pairs.
  cct = Clamp(cct, kWarm, kCold);
  const auto between = [cct](std::uint32_t warm, std::uint32_t cold) {
    return static_cast<std::uint16_t>(((kCold - cct) * warm + (cct - kWarm) * cold) / (kCold - kWarm));
  };
  return {between(pairs[kWarmRed], pairs[kColdRed]), between(pairs[kWarmBlue], pairs[kColdBlue])};
}

AWBCalibration CalibrationFactors(const AWBCalibration& ratios, std::uint16_t least, std::uint16_t most) {
  AWBCalibration factors = kNeutralCalibration;
  for (const int red : {kWarmRed, kColdRed}) {
    const auto [smaller, larger] = std::minmax(ratios[red], ratios[red + 1]);
    // Red and blue are accepted or left neutral together. A ratio of 13107 (0.8) gives the factor
    // 20480 (1.25); ratios above 4096 are needed for the reciprocal to fit 16 bits.
    if (smaller < least || larger > most) continue;
    factors[red] = Reciprocal(ratios[red]);
    factors[red + 1] = Reciprocal(ratios[red + 1]);
  }
  return factors;
}

}  // namespace awb
