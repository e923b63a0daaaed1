#pragma once

#include <algorithm>
#include <cstdint>

#include "camfirm/bases/sAWBMetaData.h"
#include "camfirm/common/math/FixedPoint.h"

namespace awb {

// Stores gains for red, green and blue as red, green, green and blue.
template <typename Rgb>
void BayerGainsStore(const Rgb& gains, std::uint16_t (&bayer)[4]) {
  bayer[0] = gains[0];
  bayer[1] = bayer[2] = gains[1];
  bayer[3] = gains[2];
}

// Derives the gain ratio and the normalised gains from the calibrated gains. A gain of 0 makes them all 0.
inline void GainsNormalise(sAWBSettings& settings) {
  const auto [least, greatest] = std::ranges::minmax(settings.calibratedGains);
  settings.gainRatio = Saturate<std::uint16_t>(FixedRatio<12>(greatest, least));
  std::ranges::transform(settings.calibratedGains, settings.normalizedGains, [&](std::uint16_t gain) {
    return static_cast<std::uint16_t>(FixedRatio<12>(gain, settings.gainRatio));
  });
}

}  // namespace awb
