#pragma once

#include <algorithm>
#include <cstdint>

#include "camfirm/common/math/FixedPoint.h"

// A tone-mapping grid is computed from one frame and applied to later ones, which may be exposed differently. The block
// therefore scales its input to the exposure of the grid's frame, the reference, and the statistics undo that scaling.
namespace algoctl {

struct LtmExposure {
  std::uint64_t product = 0;  // of the sensor's integration time and gains
  float digitalGain = 1.0f;   // of the ISP
  float ratio = 1.0f;         // of the scene's exposure to the highlights'
};

struct LtmCompensation {
  float gain = 1.0f;           // brings the frame to the reference's exposure
  float referenceGain = 1.0f;  // the digital gain that the next grid is computed for
  float gainRatio = 1.0f;      // by how much the frame's digital gain exceeds that, at least 1

  float HistogramScale() const { return Quotient(gainRatio, gain); }
};

// With `smooth`, the reference gain moves towards the frame's by at most a quarter of itself. A frame or a reference
// without exposure is left as it is.
inline LtmCompensation LtmCompensationOf(const LtmExposure& reference, const LtmExposure& frame, bool smooth) {
  const float from = reference.digitalGain;
  const float referenceGain = smooth ? Clamp(frame.digitalGain, 0.75f * from, 1.25f * from) : from;
  const bool exposed = reference.product && frame.product;
  return {exposed ? static_cast<float>(reference.product) / frame.product : 1.0f, referenceGain,
          std::max(Quotient(frame.digitalGain, referenceGain), 1.0f)};
}

// The linear filter's coefficient is below 8. The powers of two beyond that go to the gain stage after tone mapping.
struct LinearFilterGain {
  constexpr explicit LinearFilterGain(float gain) {
    constexpr float kLimit = 8.0f;
    for (; gain >= kLimit && afterwards <= UINT16_MAX / 2; afterwards *= 2) gain /= 2;
    coefficient = FloatToFixed<12, std::int16_t>(gain);
  }

  std::int16_t coefficient = 0;    // 4.12
  std::uint16_t afterwards = 256;  // 8.8
};

}  // namespace algoctl
