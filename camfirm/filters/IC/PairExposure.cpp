#include "camfirm/filters/IC/PairExposure.h"

#include <algorithm>
#include <cmath>

#include "camfirm/common/math/Arithmetic.h"

namespace ic {
namespace {

std::uint32_t WholePeriods(std::uint32_t exposure, std::uint32_t flicker) {
  return flicker == 0 || exposure < flicker ? exposure : exposure / flicker * flicker;
}

std::uint32_t GainFor(ExposureGain settings, std::uint32_t exposure) {
  return Saturate<std::uint32_t>(Quotient<std::uint64_t>(std::uint64_t{settings.exposure} * settings.gain, exposure));
}

}  // namespace

ExposureGain ExposureReduce(ExposureGain leader, float ratio) {
  const auto gain = Saturate<std::uint32_t>(static_cast<float>(leader.gain) * ratio);
  if (gain >= kUnityGain) return {leader.exposure, gain};
  const std::uint64_t light = std::uint64_t{leader.exposure >> 8} * leader.gain;
  return {Saturate<std::uint32_t>(static_cast<float>(light) * ratio), kUnityGain};
}

ExposureGain ExposureRaise(ExposureGain leader, const RatioPolicy& policy) {
  const auto given = static_cast<float>(leader.exposure);
  const float factor = leader.exposure > policy.longestScaled ? 1 : std::min(policy.exposureShare, policy.ratio);
  const std::uint32_t exposure = std::min(Saturate<std::uint32_t>(factor * given), policy.frameLimit);
  const float rest = Quotient(policy.ratio * given, static_cast<float>(exposure));
  return {exposure, Saturate<std::uint32_t>(rest * static_cast<float>(leader.gain))};
}

ExposureGain ExposureShorten(ExposureGain settings, std::uint32_t limit, std::uint32_t flicker, double tolerance) {
  std::uint64_t wanted = std::min(limit, settings.exposure);
  if (flicker != 0 && wanted > flicker)
    wanted = Saturate<std::uint64_t>(static_cast<double>(wanted) / flicker + tolerance) * flicker;
  const auto exposure = static_cast<std::uint32_t>(std::min<std::uint64_t>(wanted, settings.exposure));
  return exposure == 0 ? settings : ExposureGain{exposure, GainFor(settings, exposure)};
}

void SetSifrParam(sAEMetaData& ae, float share, std::uint32_t limit, std::uint32_t flicker) {
  const std::uint64_t light = std::uint64_t{ae.analogGain} * ae.exposure >> 8;
  const auto target = Saturate<std::uint64_t>(static_cast<float>(light) * share);
  ExposureGain second = {Saturate<std::uint32_t>(target), kUnityGain};
  if (target >= flicker) {
    const float root = std::sqrt(share);
    const float gain = share / root * ae.analogGain;
    const float factor = gain < kUnityGain ? root * gain / kUnityGain : root;
    second.exposure = Saturate<std::uint32_t>(factor * static_cast<float>(ae.exposure));
    if (flicker != 0) second.exposure = QuotientUp(second.exposure, flicker) * flicker;
    if (second.exposure > target) second.exposure -= flicker;
    second.gain = Saturate<std::uint16_t>(Quotient<std::uint64_t>(target << 8, second.exposure));
  } else if (light >= flicker) {
    second.exposure = flicker;
  } else if (const std::uint32_t half = flicker / 2; light >= half) {
    const float weight = static_cast<float>(light - half) / static_cast<float>(flicker - half);
    second.exposure =
        Saturate<std::uint32_t>(weight * static_cast<float>(light) + (1 - weight) * static_cast<float>(target));
  }
  if (second.exposure > limit) second = {WholePeriods(limit, flicker), GainFor(second, WholePeriods(limit, flicker))};

  ae.sifrExposure = second.exposure;
  ae.sifrAnalogGain = Saturate<std::uint16_t>(second.gain);
  ae.sifrIspGain = ae.ispGain;
}

}  // namespace ic
