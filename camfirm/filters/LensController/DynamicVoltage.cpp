#include "camfirm/filters/LensController/DynamicVoltage.h"

#include <numeric>

#include "camfirm/drivers/LensCtrlDrv/CLensCtrlDrv.h"

namespace {

constexpr float kAmperesPerStep = 0.6f / 4096;
constexpr float kCopperDrift = 0.00404f;  // for each degree above 25 °C
constexpr float kDriverHeadroom = 0.1f, kRegulatorHeadroom = 0.2f;
constexpr float kVoltsMin = 1.8f, kVoltsMax = 3.0f;  // what both cameras allow
constexpr double kVoltsAtCodeZero = 1.8, kVoltsPerCode = 0.00625;

float Amperes(std::int16_t steps) { return std::abs(steps) * kAmperesPerStep; }

float TotalAmperes(const sDynamicVoltageCurrent& current) {
  return Amperes(current.coil[0]) + Amperes(current.coil[1]) + Amperes(current.coil[2]);
}

// The voltage along a camera's own path and across its most demanding coil, at 25 °C.
float Drop(const sDynamicVoltageConfig::Camera& camera, const sDynamicVoltageCurrent& current) {
  float coil = 0;
  for (int i = 0; i < 3; ++i) coil = std::max(coil, Amperes(current.coil[i]) * camera.coilR[i]);
  return coil + TotalAmperes(current) * std::accumulate(std::begin(camera.pathR), std::end(camera.pathR), 0.0f);
}

}  // namespace

std::uint32_t DynamicVoltage(const sDynamicVoltageConfig& config, const sDynamicVoltageCurrent& wide,
                             const sDynamicVoltageCurrent& tele, float celsius, float margin) {
  const float shared = (TotalAmperes(wide) + TotalAmperes(tele)) * config.commonR;
  const float drop =
      (1 + kCopperDrift * (celsius - 25)) * (shared + std::max(Drop(config.wide, wide), Drop(config.tele, tele)));
  const float volts = Clamp(kRegulatorHeadroom + kDriverHeadroom + drop + margin, kVoltsMin, kVoltsMax);
  return Saturate<std::uint8_t>((volts - kVoltsAtCodeZero) / kVoltsPerCode);
}
