#include "sensfirm/Vnx/compass/TemperatureCompensation.h"

#include "sensfirm/Vnx/compass/CompassProperty.h"

namespace {

constexpr char kSource[] = "TemperatureCompensation";

enum Property : std::uint32_t { kDevice = 224, kDeviceTemperature = 225, kChip = 226 };

constexpr float kReferenceTemperature = 25;
constexpr float kCoefficientUnit = 1.0f / 256;

struct Setting {
  std::uint32_t enabled;
  AxisVector coefficients;
};
static_assert(sizeof(Setting) == 16);

}  // namespace

void TemperatureCompensation::apply(FieldVector& field, float chipTemperature) const {
  if (device_.enabled && knowsDevice_) field.add(kReferenceTemperature - deviceTemperature_, device_.coefficients);
  if (chip_.enabled) field.add(-chipTemperature, chip_.coefficients);
}

VnxStatus TemperatureCompensation::getProperty(std::uint32_t key, void* out, std::uint32_t* length, void*) {
  if (key != kDevice && key != kChip) return VNX_ST_UNSUPPORTED;
  const Part& part = key == kDevice ? device_ : chip_;
  const auto toSetting = [](float value) { return static_cast<std::int32_t>(value / kCoefficientUnit); };
  const FieldVector& c = part.coefficients;
  const Setting setting{part.enabled, {toSetting(c.x), toSetting(c.y), toSetting(c.z)}};
  return answerCompass(out, length, setting, kSource, __LINE__);
}

VnxStatus TemperatureCompensation::setProperty(std::uint32_t key, const void* data, std::uint32_t length, void*) {
  if (key == kDeviceTemperature) {
    std::int64_t temperature;
    if (!readCompass(data, length, &temperature, 0, kSource, __LINE__)) return VNX_ST_BAD_ARGUMENT;
    deviceTemperature_ = static_cast<float>(temperature) * kFixedUnit;
    knowsDevice_ = true;
    return VNX_ST_OK;
  }
  if (key != kDevice && key != kChip) return VNX_ST_UNSUPPORTED;
  Setting setting;
  if (!readCompass(data, length, &setting, 0, kSource, __LINE__)) return VNX_ST_BAD_ARGUMENT;
  Part& part = key == kDevice ? device_ : chip_;
  part.enabled = setting.enabled;
  part.coefficients = FieldVector::from(setting.coefficients, kCoefficientUnit);
  return VNX_ST_OK;
}
