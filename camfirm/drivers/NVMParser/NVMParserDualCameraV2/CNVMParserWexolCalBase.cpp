#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/CNVMParserWexolCalBase.h"

#include <numbers>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/NVMParser/SharedSections.h"

namespace {

float Radians(float degrees) { return static_cast<float>(degrees * (std::numbers::pi / 180)); }
std::int8_t Direction(float degrees) { return std::cos(Radians(degrees)) > 0 ? 1 : -1; }

float LimitedChange(float change, float gain, float limit) {
  const float relative = change / gain;
  return relative > limit ? limit * gain : relative < -limit ? -limit * gain : change;
}

}  // namespace

// The sensors count as aligned with the coils while the first is within 20 degrees of the X coil's line.
void CNVMParserWexolCalBase::DetectHxBxAlignment(const AlignmentDetectParams& params) {
  constexpr float kTolerance = 0.34906584f;  // radians
  hallSwap = !(std::abs(std::sin(Radians(params.hallAngle[0] - params.coilAngle[0]))) < std::sin(kTolerance));
  selectedGain = hallSwap ? params.swappedPair : params.alignedPair;
  const Pair hallAngle = CheckHxSignFlip(params.hallAngle[0], params.hallAngle[1], kWithoutSign);
  signX = Direction(hallAngle[0] - params.coilAngle[0]);
  signY = Direction(hallAngle[1] - params.coilAngle[1]);
}

void CNVMParserWexolCalBase::NeutralPositionSet(sOisCalData* ois, float first, float second) const {
  const Pair position = CheckHxSignFlip(first, second, kWithSign);
  std::ranges::transform(position, ois->neutralHallPosition, Nvm::ToQ8);
}

// A reading, less the coil's field and the neutral reading, times the sensor's gain along the stop's axis, is that
// sensor's share of the position. The gains themselves change with the position, so the estimate is refined by
// fixed-point iteration. A calibration that yields NaN ends at the limit.
CNVMParserWexolCalBase::QuadParams CNVMParserWexolCalBase::ComputeHardStop(const sOisCalData& cal,
                                                                           StopRefinement refinement, int limit,
                                                                           const Pair& neutral,
                                                                           const StopReadings& readings) const {
  QuadParams stops;
  for (int stop = 0; stop < kStops; ++stop) {
    const bool alongX = stop == kPX || stop == kNX;
    const sOisQuadratic corrections[] = {alongX ? cal.vkf_H1_quad_x : cal.vkf_H1_quad_y,
                                         alongX ? cal.vkf_H2_quad_x : cal.vkf_H2_quad_y};
    const float largestChange = alongX ? 0.1f : 0.02f;
    const auto outsideLimit = [&](float position) {
      const auto least = static_cast<float>(limit);
      return stop == kPX || stop == kPY ? std::fmax(position, least) : std::fmin(position, -least);
    };

    const Pair hall = CheckHxSignFlip(readings.hall[0][stop], readings.hall[1][stop], kWithSign);
    Pair gain, deviation;
    for (int i = 0; i < 2; ++i) {
      const float angle = cal.radiansFromXtoH[i];
      gain[i] = (alongX ? std::cos(angle) : std::sin(angle)) * (static_cast<float>(cal.hToMicrons[i]) / 256);
      const double coupled = readings.drive[i][stop] * static_cast<float>(cal.emCoupling[i]);
      deviation[i] = static_cast<float>(hall[i] - (coupled / 65536 + neutral[i]));
    }

    float position = gain[0] * deviation[0] + gain[1] * deviation[1];
    for (int pass = 0; pass < refinement.iterations; ++pass) {
      const float t = Quotient(position / 256, cal.calFudgeFactor);
      const auto share = [&](int i) {
        const float linear = t * corrections[i].linear;
        const float change = refinement.linear ? LimitedChange(linear, gain[i], largestChange)
                                               : linear + t * (t * corrections[i].quadratic);
        return (gain[i] + change) * deviation[i];
      };
      position = outsideLimit(share(0) + share(1));
    }
    stops[stop] = std::trunc(outsideLimit(position));
  }
  return stops;
}
