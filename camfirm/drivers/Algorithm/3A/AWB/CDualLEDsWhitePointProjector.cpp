/*
 * Estimates the white balance under flash from the one measured before it, by pulling the ambient
 * white point towards the range of colours the LEDs can give. ParamInit() comes first: it picks
 * the model for the flash type and evaluates it for the LED ratio, which leaves an ellipse in
 * chromaticity space. WhitePointProject() then turns gains into a chromaticity, finds the nearest
 * point of that ellipse, and moves part of the way there. How far depends on the strength, the
 * distance and the share of ambient light in the lit scene. The same mix, capped, blends the CCM.
 */
#include "camfirm/drivers/Algorithm/3A/AWB/CDualLEDsWhitePointProjector.h"

#include <algorithm>
#include <cmath>

#include "camfirm/common/math/FixedPoint.h"

using namespace awb;

namespace {

using Config = sDualLEDsWhitePointProjectionConfig;
using HostEntry = sCIspCmdVorteChAWBFlashProjectionConfigSetEntry;

// The adjugate divided by the determinant. Indices wrap modulo 3, which gives each cofactor its
// sign without a separate factor.
constexpr Matrix Inverse(const Matrix& m) {
  const auto at = [&m](int row, int column) { return m[row % 3 * 3 + column % 3]; };
  Matrix inverse = {};
  for (int row = 0; row < 3; ++row)
    for (int column = 0; column < 3; ++column)
      inverse[3 * column + row] =
          at(row + 1, column + 1) * at(row + 2, column + 2) - at(row + 1, column + 2) * at(row + 2, column + 1);
  // Expands along the first row of m. Its cofactors lie in the first column of the result, because
  // the loop stores them transposed. This must precede the division.
  const float determinant = m[0] * inverse[0] + m[1] * inverse[3] + m[2] * inverse[6];
  for (float& element : inverse) element /= determinant;
  return inverse;
}

// Row by row, as Inverse() indexes it. The second row gives Y, which WhitePointProject() uses as
// luminance.
constexpr Matrix kRgbToXyz = {1.3478f, 0.13116f, 0.16873f, 0.45938f, 0.82868f, -0.2721f, 0.10485f, -0.44114f, 2.019f};

// A flash whose colour runs in a straight line from `cool` to `warm`. Its ellipse lies along the Planckian locus, and
// its CCM is that of daylight. The mix is halved at the squared distance `halfMix`.
constexpr Config FlashModel(Point cool, Point warm, float halfMix, bool dualLed) {
  // Polynomials run from the fifth power down to the constant, so the LED colour is cool + share *
  // (warm - cool). The CCM models have only their constant set and so do not vary with the white
  // point. The last two polynomials are the cosine and sine of -30 degrees.
  return {.rgbToXyz = kRgbToXyz,
          .xyzToRgb = Inverse(kRgbToXyz),
          .ccmModels = {{1.64f}, {-0.58f}, {-0.23f}, {-0.37f}, {-0.46f}, {1.43f}},
          .polynomials = {{0, 0, 0, 0, warm.x - cool.x, cool.x},
                          {0, 0, 0, 0, warm.y - cool.y, cool.y},
                          {0, 0, 0, 0, 0, 0.06f},
                          {0, 0, 0, 0, 0, 0.03f},
                          {0, 0, 0, 0, 0, 0.866f},
                          {0, 0, 0, 0, 0, -0.5f}},
          .shareWeight = {{{0.2f, 1}, {0.5f, 0.5f}, {1, 0.25f}}},
          .distanceWeight = {{{0, 1}, {halfMix, 0.5f}, {2 * halfMix, 0.3f}}},
          .distanceExponent = {{{0, 1}, {1, 1}, {1, 1}}},
          .ratioCurve = {{{0, 0}, {0.5f, 0.5f}, {1, 1}}},
          .dualLed = dualLed,
          .blendsCcm = dualLed};
}

constexpr Point k5500K = {0.337f, 0.365f}, k3200K = {0.432f, 0.414f}, k2800K = {0.462f, 0.423f},
                k2500K = {0.488f, 0.425f};
constexpr Config ledWhitePointProjectionConfigDeepRed = FlashModel(k5500K, k2800K, 0.0018f, true);
constexpr Config ledWhitePointProjectionConfigOstivDualFlash = FlashModel(k5500K, k3200K, 0.0018f, true);
// Twice the squared distance of the others, so the pull fades more slowly: it is halved at a
// distance of 0.06 instead of about 0.042.
constexpr Config ledWhitePointProjectionConfigDisplay = FlashModel(k5500K, k3200K, 0.0036f, true);
constexpr Config ledWhitePointProjectionConfigRabek = FlashModel(k5500K, k2800K, 0.0018f, true);

// Half the unit circle's radius, in steps of 30 degrees.
constexpr Point kCircle[] = {{-0.5f, 0},         {-0.43301f, -0.25f}, {-0.25f, -0.43301f}, {0, -0.5f},
                             {0.25f, -0.43301f}, {0.43301f, -0.25f},  {0.5f, 0},           {0.43301f, 0.25f},
                             {0.25f, 0.43301f},  {0, 0.5f},           {-0.25f, 0.43301f},  {-0.43301f, 0.25f},
                             {-0.5f, 0}};

float Square(float value) { return value * value; }
// Left squared because comparisons need no root and the distance curve is indexed by the square.
float SquaredDistance(Point a, Point b) { return Square(a.x - b.x) + Square(a.y - b.y); }

Point NearestOnEdge(Point from, Point to, Point point) {
  // The clamp below keeps the foot of the perpendicular on the edge. From (0, 0) to (2, 0), the
  // point (3, 1) gives 6 / 4 = 1.5, which becomes 1, the far end.
  const float along = (point.x - from.x) * (to.x - from.x) + (point.y - from.y) * (to.y - from.y);
  return Mix(from, to, Clamp(Quotient(along, SquaredDistance(from, to)), 0, 1));
}

// Curves arrive in 2.14, unlike the 16.16 of the other values. A count beyond the curve's size is
// cut, and a smaller one leaves the later points as they were.
void CurveLoad(ThreePointCurve& curve, const HostEntry::Curve host) {
  for (std::size_t i = 0; i < std::min<std::size_t>(host.count, std::size(curve.points)); ++i)
    curve.points[i] = {FixedToFloat<14>(host.x[i]), FixedToFloat<14>(host.y[i])};
}

}  // namespace

// Of modules whose host gives them no other.
constinit const Config ledWhitePointProjectionConfigClassic = FlashModel(k5500K, k2500K, 0.0018f, false);

void Config::Load(const HostEntry& entry) {
  for (std::size_t i = 0; i < rgbToXyz.size(); ++i) {
    rgbToXyz[i] = FixedToFloat<16>(entry.rgbToXyz[i]);
    // Taken from the host rather than derived, so the two matrices must be inverses of each other,
    // or the way to XYZ and back would shift the gains.
    xyzToRgb[i] = FixedToFloat<16>(entry.xyzToRgb[i]);
  }
  for (std::size_t element = 0; element < std::size(ccmModels); ++element)
    for (std::size_t k = 0; k < std::size(ccmModels[0]); ++k)
      ccmModels[element][k] = FixedToFloat<16>(entry.ccmModels[element][k]);
  // The host stores these by coefficient first, so the indices are swapped.
  for (std::size_t polynomial = 0; polynomial < kPolynomials; ++polynomial)
    for (std::size_t k = 0; k < std::size(polynomials[0]); ++k)
      polynomials[polynomial][k] = FixedToFloat<16>(entry.polynomials[k][polynomial]);
  CurveLoad(shareWeight, entry.shareWeight);
  CurveLoad(distanceWeight, entry.distanceWeight);
  CurveLoad(distanceExponent, entry.distanceExponent);
  CurveLoad(ratioCurve, entry.ratioCurve);
  dualLed = entry.dualLed;
  blendsCcm = entry.blendsCcm;
}

// Gives ParamInit() a model to keep if the first flash type has none of its own.
CDualLEDsWhitePointProjector::CDualLEDsWhitePointProjector() : config_(&ledWhitePointProjectionConfigDeepRed) {}

void CDualLEDsWhitePointProjector::ParamInit(float strength, float ratio, eFlashLEDType type,
                                             const sPerModuleLEDCalibData& calibration, const Config& hostConfig) {
  // Indexed by the flash type's value. The host's model is kept by address, so it must outlive its
  // use here.
  const Config* const byType[] = {&ledWhitePointProjectionConfigClassic,
                                  &ledWhitePointProjectionConfigClassic,
                                  &ledWhitePointProjectionConfigDeepRed,
                                  &ledWhitePointProjectionConfigOstivDualFlash,
                                  nullptr,
                                  nullptr,
                                  &ledWhitePointProjectionConfigDisplay,
                                  &ledWhitePointProjectionConfigRabek,
                                  nullptr,
                                  &hostConfig,
                                  &hostConfig,
                                  &hostConfig};
  // A type with a null entry or beyond the table keeps the model chosen before.
  if (type < std::size(byType) && byType[type]) config_ = byType[type];
  strength_ = strength;
  ratio_ = ratio;

  const float warmShare = std::min(ratio, 1.0f);
  const auto evaluate = [&](Config::ePolynomial polynomial) {
    float value = 0;
    // Horner's scheme, highest power first. For an LED x with slope 0.125 and constant 0.337, a
    // share of 0.4 gives 0.387.
    for (const float coefficient : config_->polynomials[polynomial]) value = value * warmShare + coefficient;
    return value;
  };
  led_ = {evaluate(Config::kLedX), evaluate(Config::kLedY)};
  axisA_ = evaluate(Config::kAxisA);
  axisB_ = evaluate(Config::kAxisB);
  cosine_ = evaluate(Config::kCosine);
  sine_ = evaluate(Config::kSine);
  if (!calibration.valid) return;

  // The module's own LEDs are known better than their kind, so the ellipse shrinks.
  constexpr float kAxisMin = 0.01f;
  // Ratios are relative to green, hence the 1. The chosen model's matrix is used, so the model
  // must be set by now.
  const auto whiteOf = [this](sPerModuleLEDCalibData::Ratios led) {
    return ChromaticityOf(Product(config_->rgbToXyz, Rgb{led.rg, 1, led.bg}));
  };
  // Replaces the model's LED colour: share 0 gives the first LED and share 1 the second. The
  // ellipse keeps its angle.
  led_ = Mix(whiteOf(calibration.led[0]), whiteOf(calibration.led[1]), warmShare);
  // An axis of 0.06 shrinks to 0.015, while 0.03 would become 0.0075 and is held at 0.01.
  axisA_ = std::max(kAxisMin, axisA_ / 4);
  axisB_ = std::max(kAxisMin, axisB_ / 4);
}

// The ellipse is approximated by a polygon of twelve sides.
Point CDualLEDsWhitePointProjector::OntoEllipse(Point white) const {
  const float dx = white.x - led_.x, dy = white.y - led_.y;
  // Rotated into the ellipse's own axes, where the test and the polygon are simple.
  const Point local = {cosine_ * dx - sine_ * dy, sine_ * dx + cosine_ * dy};
  Point nearest = local;
  // The axes are full lengths, so the boundary lies at half of each, where the sum is 0.25. A
  // point inside is its own nearest point.
  if (Square(local.x / axisA_) + Square(local.y / axisB_) > 0.25f) {
    const auto vertex = [this](std::size_t i) { return Point{axisA_ * kCircle[i].x, axisB_ * kCircle[i].y}; };
    for (std::size_t edge = 0; edge + 1 < std::size(kCircle); ++edge) {
      const Point candidate = NearestOnEdge(vertex(edge), vertex(edge + 1), local);
      // The first edge is taken unconditionally, because the search starts from the point itself,
      // at distance 0, which no candidate could beat.
      if (edge == 0 || SquaredDistance(candidate, local) < SquaredDistance(nearest, local)) nearest = candidate;
    }
  }
  // The transposed rotation undoes the first one, which holds only while cosine and sine describe
  // a true angle.
  return {led_.x + cosine_ * nearest.x + sine_ * nearest.y, led_.y + cosine_ * nearest.y - sine_ * nearest.x};
}

float CDualLEDsWhitePointProjector::AmbientShare(const LuxLevels& ambient, const LuxLevels& lit) const {
  // The 1 prevents a division by zero in darkness. Ambient 50 against lit 200 gives 0.25.
  const auto share = [&](int level, float part) { return part / std::max<int>({ambient[level], lit[level], 1}); };
  const float mean = share(0, std::max<int>(ambient[0], 1));
  if (!config_->dualLed) return mean;
  // Ambient counts of 0 and 1 stand for 0.2 and 0.4, so against a lit count of 10 the shares are
  // 0.02 and 0.04.
  const float bright = ambient[2] == 0 ? 0.2f : ambient[2] == 1 ? 0.4f : ambient[2];
  // The lowest share decides. With the built-in curves a lower share means a stronger pull towards
  // the flash.
  return std::min({mean, share(1, std::max<int>(ambient[1], 1)), share(2, bright)});
}

RelativeGains CDualLEDsWhitePointProjector::GainsFor(Point white, float luminance) const {
  const Rgb raw = Product(config_->xyzToRgb, XyzOf(white, luminance));
  // Only ratios to green are returned, so a common scale of the raw colour cancels out.
  return {raw[kGreen] / raw[kRed], raw[kGreen] / raw[kBlue]};
}

// The element of each row that has no model makes the row's sum 1.
Matrix CDualLEDsWhitePointProjector::FlashCcm(Point white) const {
  float e[6];
  std::ranges::transform(config_->ccmModels, e, [white](const float(&k)[5]) {
    return k[0] + k[1] / white.x + k[2] * white.x + k[3] / white.y + k[4] * white.y;
  });
  // Rows that sum to 1 keep grey unchanged. With the built-in models the first row is 1.64, -0.58
  // and -0.06.
  return {e[0], e[1], 1 - e[0] - e[1], e[2], 1 - e[2] - e[3], e[3], 1 - e[4] - e[5], e[4], e[5]};
}

auto CDualLEDsWhitePointProjector::WhitePointProject(const LuxLevels& ambient, const LuxLevels& lit,
                                                     RelativeGains gains, const Matrix& ccm) const -> Result {
  // A neutral surface has the reciprocal of its gains as raw colour: a red gain of 2 means raw red
  // at half of green.
  const Rgb xyz = Product(config_->rgbToXyz, Rgb{1 / gains.red, 1, 1 / gains.blue});
  const float luminance = xyz[1];
  const Point measured = ChromaticityOf(xyz), projected = OntoEllipse(measured);

  const float share = AmbientShare(ambient, lit);
  const float nearness = config_->distanceWeight.At(SquaredDistance(measured, projected));
  // With a built-in model whose mix halves at 0.0018, that squared distance gives nearness 0.5. At
  // share 0.5 the exponent is 1 and the weight 0.5, so full strength 1 yields a mix of 0.25.
  const float mix =
      strength_ * std::pow(nearness, config_->distanceExponent.At(share)) * config_->shareWeight.At(share);

  Result result = {GainsFor(Mix(measured, projected, mix), luminance), GainsFor(projected, luminance), ccm, mix};
  if (config_->blendsCcm) {
    constexpr float kCcmMixMax = 0.4f;
    const Matrix flash = FlashCcm(projected);
    // The flash CCM belongs to the fully projected white point, but its part is capped: a mix of
    // 0.25 is used as it is, 0.8 counts as 0.4.
    for (std::size_t i = 0; i < ccm.size(); ++i) result.ccm[i] = Mix(ccm[i], flash[i], std::min(mix, kCcmMixMax));
  }
  return result;
}
