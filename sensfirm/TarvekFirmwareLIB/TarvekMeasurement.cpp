#include "sensfirm/TarvekFirmwareLIB/TarvekMeasurement.h"

#include <algorithm>
#include <cmath>

#include "sensfirm/TarvekFirmwareLIB/TarvekSettings.h"

std::uint32_t toUnsigned(float value, std::uint32_t highest) {
  if (!(value > 0)) return 0;
  return value < static_cast<float>(highest) ? static_cast<std::uint32_t>(value) : highest;
}

TarvekMeasurement TarvekMeasurement::from(const VL62L0& chip) {
  constexpr float kHalfLightSpeed = 299704.66f * 0.5f;  // millimetres in a microsecond
  constexpr float kThousand = 1000;
  const VL62L0::Result& result = chip.result();
  const auto& [first, second, third] = result.sums;
  const float scale = chip.channelScale(chip.channel());
  const auto count = static_cast<float>(result.counts[0]);
  const float samples = static_cast<float>(chip.samples()) * count;
  const float referenceSamples = static_cast<float>(chip.referenceSamples()) * count;
  const float difference = static_cast<float>(static_cast<std::int64_t>(first.a) - first.b);
  const float signal = static_cast<float>(second.a) / (scale * 6 * samples) * kThousand;
  const float reference = static_cast<float>(third.a) / (scale * 4 * referenceSamples) * kThousand;
  const float temperature = result.temperatureValue();
  return {.range = scale * difference / samples * kHalfLightSpeed,
          .distance = 0,
          .signals = {signal / temperature, reference / temperature, signal, reference},
          .sum = signal + reference,
          .rate = static_cast<float>(second.b) / (scale * 6 * samples) * kThousand,
          .temperature = temperature,
          .duration = static_cast<std::uint16_t>(toUnsigned(scale * 6 * (samples + referenceSamples), 0xffff)),
          .phase = static_cast<std::int8_t>(std::llround(static_cast<float>(first.b) / samples))};
}

void TarvekMeasurement::compensateGain(std::uint8_t gainCode, const TarvekCalibration& calibration) {
  constexpr float kStep = 0.0207f;
  const float factor = static_cast<float>(gainCode - calibration.referenceGain()) * kStep + 1;
  if (factor <= 0) return;
  for (float& each : signals) each /= factor;
  sum /= factor;
}

// Crosstalk pulls the distance towards its own, in proportion to its share of the signal.
void TarvekMeasurement::setDistance(float offset, float gainFactor, std::uint8_t options,
                                    const TarvekCalibration& calibration) {
  distance = std::max(range + offset, 0.0f);
  const bool hasDistance = options & TarvekSettings::kTakeOutDistantCrosstalk;
  const float all = signal() * gainFactor;
  const float own = calibration.crosstalk[hasDistance] * gainFactor;
  if ((options & (TarvekSettings::kTakeOutCrosstalk | TarvekSettings::kTakeOutDistantCrosstalk)) && all != own)
    distance = (all * distance - (hasDistance ? own * calibration.crosstalkDistance : 0)) / (all - own);
  distance = std::clamp(distance, 0.0f, kFarthest);
}
