// Works out the target brightness, and the EIT that leads to it: at once for a bracket, in damped steps for the stream.

#include <algorithm>

#include "camfirm/drivers/Algorithm/3A/CAEAFE.h"
#include "camfirm/drivers/Algorithm/3A/ExposureArithmetic.h"
#include "camfirm/drivers/Algorithm/3A/Q8Curve.h"

using namespace AE;

namespace {

constexpr std::uint32_t kBrightnessFloor = 5;  // Darker measurements are mostly noise.

}  // namespace

// Returns this frame's target. While the exposure is kept, a change of the bias waits in `exposureBiasStep`.
std::uint32_t CAEAFE::BiasedTarget() {
  std::uint64_t brightness = target.inputTargetBrightness;
  if (target.luxTargetEnable) {
    const std::size_t points = Clamp<std::size_t>(target.luxTargetCount, 1, std::size(target.luxTargetLux));
    brightness = WithGain(brightness, OnQ8Curve({target.luxTargetLux, points}, target.luxTargetGain,
                                                static_cast<std::uint16_t>(metering.luxMean)));
  }
  if (!convergence.keepExposureFlag && target.exposureBiasStep != kUnityGain) {
    target.exposureBiasStep = kUnityGain;
    target.exposureBiasRef = target.exposureBias;
  }
  const std::uint32_t bias = convergence.keepExposureFlag ? target.exposureBiasRef : target.exposureBias;
  return std::max(Saturate<std::uint32_t>(WithGain(brightness, bias)), 1u);
}

std::uint64_t CAEAFE::Usable(std::uint64_t eit) const {
  const std::uint64_t most = WithGain(limits.maxHighEIT, limits.maxEITScale);
  return eit > most ? most : std::max(eit, limits.minEIT);
}

// Damps the ratio of target to brightness, alike in both directions. The speed is the share of the error that one step
// removes. Normalising halves it for errors up to 20%, and raises it up to four times for large ones. What a step has
// beyond a factor of 3 is compressed, since a clipped or black frame says little about the scene.
std::uint32_t CAEAFE::CalculateTargetGain(std::uint32_t current, std::uint32_t aim, std::uint8_t speedL2S,
                                          std::uint8_t speedS2L, bool normalise) const {
  const auto raw = Saturate<std::uint32_t>(GainFor(aim, std::max(current, kBrightnessFloor)));
  if (convergence.oneStepConvergence || convergence.firstFrame) return raw;

  const bool rises = raw >= kUnityGain;
  const float ratio = static_cast<float>(std::max(raw, 1u)) / kUnityGain;
  const float error = rises ? ratio : 1 / ratio;
  float speed = rises ? speedS2L : speedL2S;
  if (normalise) {
    const float urgency = error <= 1.2f ? 0.5f : std::min(4.f, (error - 1.2f) * (error - 1.2f) + 1);
    const bool byFrameTime = convergence.frameTimeGainNorm && limits.frameLines30fps != 0;
    const float frames = byFrameTime ? static_cast<float>(eitUpdate.vFrameSize) / limits.frameLines30fps : 1;
    speed = frames * urgency * speed;
  }
  const float share = std::min(1.f, speed / 256);
  float step = error * share + (1 - share);
  if (step > 3) step = 3 + std::min(step - 3, std::sqrt(step - 3));

  const float factor = rises ? step : 1 / step;
  const auto gain = Saturate<std::uint32_t>(factor * kUnityGain);
  // A step that rounding would swallow is pushed on.
  if (AbsoluteDifference(gain, kUnityGain) > 1 || factor == 1) return gain;
  return factor > 1 ? std::min(gain + 2, raw) : std::max(gain - 2, raw);
}

std::uint64_t CAEAFE::EVMinuAdjustment(std::uint64_t eit, std::uint32_t& gain, bool fast) {
  if (!evMinus.evMinusEnable) {
    evMinus.evMinusConverging = false;
    gain = kUnityGain;
    return eit;
  }
  const std::int64_t lower = evMinus.evMinusLimits.lowerUs, upper = evMinus.evMinusLimits.upperUs;
  const std::int64_t ratio = evMinus.evMinusRatio;
  const std::int64_t time = std::min<std::uint64_t>(Quotient(eit * kMicrosecondsPerSecond, limits.eitClock), upper);
  const std::int64_t aim =
      time <= lower ? ratio : ratio + ((kUnityGain - ratio) * ((time - lower) * 256 / (upper - lower)) >> 8);

  const std::int64_t distance = aim - gain;
  const std::int64_t step = fast ? std::abs(distance) : std::max<std::int64_t>((ratio - kUnityGain) >> 5, 3);
  gain = static_cast<std::uint32_t>(gain + Clamp(distance, -step, step));
  evMinus.evMinusConverging = std::abs(distance) > step;
  return WithoutGain(eit, gain);
}

// Returns the EIT that meets the target in one step, if `baseEIT` gave the measured brightness.
std::uint64_t CAEAFE::MeteredEIT(std::uint64_t baseEIT, bool withBiasStep) {
  const std::uint64_t gain = GainFor(BiasedTarget(), std::max(metering.curSceneBrightnessEstimate, kBrightnessFloor));
  return gain * baseEIT * (withBiasStep ? target.exposureBiasStep : kUnityGain) >> 16;
}

std::uint64_t CAEAFE::UBTargetEIT(std::uint8_t channel, std::int16_t ev, std::uint8_t mode, std::uint64_t baseEIT) {
  std::uint64_t eit =
      mode == kBracketKindMeteredOnCurve ? MeteredEIT(baseEIT, true) : Scaled(baseEIT, StopsToFactor(ev));
  if (mode == kBracketKindOnCurve || mode == kBracketKindMeteredOnCurve) {
    const ExposureGainTable& curve = tables.byType[AE_TABLE_BRACKET_TARGET + std::min<std::uint32_t>(channel, 2)];
    eit = Scaled(eit, GainOnLogCurve(eit, curve.Used()) / kUnityGain);
  }
  return WithoutGain(Usable(eit), evMinus.evMinusGain);
}
