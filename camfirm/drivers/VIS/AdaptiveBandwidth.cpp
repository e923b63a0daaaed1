/*
 * Splits a camera attitude into a slowly moving part and the rest. Each step expresses the
 * rotation from the filtered to the measured attitude as three Euler angles, passes each through
 * its own low-pass, and turns the filtered attitude by the result. The bandwidths live in the
 * workers between calls, so the same workers must come back at the next step.
 */
#include "camfirm/drivers/VIS/AdaptiveBandwidth.h"

#include <cmath>
#include <numbers>

#include "camfirm/common/math/Arithmetic.h"

namespace {

using std::numbers::pi;

_sQuaternion QuaternionOf(const sEulerAngles& angles) {
  const double sh = std::sin(angles.heading / 2), ch = std::cos(angles.heading / 2);
  const double sa = std::sin(angles.attitude / 2), ca = std::cos(angles.attitude / 2);
  const double sb = std::sin(angles.bank / 2), cb = std::cos(angles.bank / 2);
  return {ch * ca * cb - sh * sa * sb, sh * sa * cb + ch * ca * sb, sh * ca * cb + ch * sa * sb,
          ch * sa * cb - sh * ca * sb};
}

// Adapts the bandwidth to the error, and returns the part of the error that the filter makes up in this step.
double Advance(ABWC_Worker& axis, float error, double seconds) {
  // With the default gain of 1.5 and threshold of 0.026, a lag of 0.1 rad raises the bandwidth by
  // 11 % in this step, and no lag at all lowers it by 4 %.
  const float adapted = axis.bandwidth - axis.bandwidth * axis.gain * (axis.threshold - std::fabs(error));
  axis.bandwidth = Clamp(adapted, axis.minBandwidth, axis.maxBandwidth);
  return error * seconds / (seconds + 1 / (2 * pi * axis.bandwidth));
}

}  // namespace

sEulerAngles QuaternionToEulerAngle(_sQuaternion q) {
  constexpr double kGimbalLock = 0.499;
  const auto [w, x, y, z] = q;
  const double test = x * y + z * w;
  // Beyond about 86 degrees heading and bank turn about nearly the same axis and can't be told
  // apart, so heading takes the whole turn and bank is 0.
  if (test > kGimbalLock) return {pi / 2, 0, 2 * std::atan2(x, w)};
  if (test < -kGimbalLock) return {-pi / 2, 0, -2 * std::atan2(x, w)};
  return {std::asin(2 * test), std::atan2(2 * w * x - 2 * z * y, 1 - 2 * x * x - 2 * z * z),
          std::atan2(2 * w * y - 2 * z * x, 1 - 2 * y * y - 2 * z * z)};
}

void initAdaptiveBandwidthControllerWorkers(ABWC_WorkerStruct* workers, const ABWC_Worker_Parameters* parameters) {
  for (int i = 0; i < 3; ++i) {
    workers->axes[i] = parameters ? parameters->axes[i] : ABWC_Worker{};
    // Replaces whatever bandwidth the parameters carry, so that the filter starts at its slowest.
    workers->axes[i].bandwidth = workers->axes[i].minBandwidth;
  }
}

void cleanAdaptiveBandwidthControllerWorkers(ABWC_WorkerStruct* workers) {
  if (workers) *workers = {};
}

void perAxisAdaptiveBandwidthController(const _sQuaternion* attitude, _sQuaternion* filtered, double seconds,
                                        ABWC_WorkerStruct* workers, _sQuaternion* residual) {
  const sEulerAngles error = QuaternionToEulerAngle(GVSMultiplyByInverseOfQuaternion(attitude, filtered));
  const _sQuaternion step =
      QuaternionOf({Advance(workers->axes[0], error.attitude, seconds), Advance(workers->axes[1], error.bank, seconds),
                    Advance(workers->axes[2], error.heading, seconds)});
  *filtered = GVSMultiplyQuaternions(filtered, &step);
  *residual = GVSMultiplyByInverseOfQuaternion(attitude, filtered);
}
