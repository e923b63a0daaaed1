#pragma once

#include <algorithm>
#include <cstdint>

#include "camfirm/bases/sAEMetaData.h"
#include "camfirm/common/math/Arithmetic.h"

namespace ic {

// The three stages of a frame's gain, each 8.8.
struct Gains {
  std::uint16_t analog;
  std::uint16_t isp;
  std::uint16_t sensorDigital;

  bool operator==(const Gains&) const = default;
};

struct GainLimits {
  std::uint32_t maxAnalog;
  std::uint32_t maxIsp;
};

// Spreads a gain over the three stages and keeps their product. Analog gain is preferred, up to its limit; what exceeds
// it goes to the ISP's gain and from there to the sensor's digital gain. An ISP gain below `minIsp` is raised at the
// expense of the analog gain. `realise` returns the analog gain that the sensor can set for a wanted one, and the ISP's
// gain makes up for the difference. Ratios are rounded to the nearest 1/256, and every stage saturates at 0xffff.
template <class Realise>
Gains GainsSplit(Gains gains, std::uint32_t minIsp, GainLimits limits, Realise realise) {
  const auto ratio = [](std::uint64_t value, std::uint64_t divisor) { return QuotientNearest(value << 8, divisor); };
  // Limits one stage and multiplies the next by the excess.
  const auto spill = [&](std::uint64_t& stage, std::uint64_t limit, std::uint64_t& next) {
    if (stage <= limit) return;
    next = next * ratio(stage, limit) >> 8;
    stage = limit;
  };

  std::uint64_t analog = std::max(gains.analog, kUnityGain);
  std::uint64_t isp = std::max(gains.isp, kUnityGain);
  std::uint64_t digital = std::max(gains.sensorDigital, kUnityGain);
  if (isp >= minIsp) {
    spill(analog, limits.maxAnalog, isp);
    spill(isp, limits.maxIsp, digital);
  } else if (const std::uint64_t shortfall = ratio(minIsp, isp); analog <= shortfall) {
    isp = analog * isp >> 8;
    analog = kUnityGain;
  } else {
    isp = minIsp;
    analog = ratio(analog, shortfall);
    spill(analog, limits.maxAnalog, digital);
  }

  const std::uint16_t realised = realise(Saturate<std::uint16_t>(analog));
  isp = isp * ratio(analog, realised) >> 8;
  spill(isp, limits.maxIsp, digital);
  return {realised, Saturate<std::uint16_t>(isp), Saturate<std::uint16_t>(digital)};
}

// Spreads one total gain over the stages in the same order, without asking the sensor.
inline Gains TotalGainSplit(std::uint16_t total, GainLimits limits) {
  if (total <= limits.maxAnalog) return {total, kUnityGain, kUnityGain};
  const std::uint32_t excess = Quotient(std::uint32_t{total} << 8, limits.maxAnalog);
  const auto analog = static_cast<std::uint16_t>(limits.maxAnalog);
  if (excess <= limits.maxIsp) return {analog, Saturate<std::uint16_t>(excess), kUnityGain};
  return {analog, Saturate<std::uint16_t>(limits.maxIsp),
          Saturate<std::uint16_t>(Quotient(std::uint64_t{excess} << 8, limits.maxIsp))};
}

}  // namespace ic
