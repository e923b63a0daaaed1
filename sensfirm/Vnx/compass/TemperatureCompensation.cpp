/*
 * Subtracts from the field a drift proportional to temperature, once for the device and once for
 * the chip. The host sets the coefficients and the device's temperature through setProperty; the
 * chip's temperature comes with each call of apply.
 */
#include "sensfirm/Vnx/compass/TemperatureCompensation.h"

#include "sensfirm/Vnx/compass/CompassProperty.h"

namespace {

enum Property : std::uint32_t { kDevice = 224, kDeviceTemperature = 225, kChip = 226 };

}  // namespace

void TemperatureCompensation::Setting::apply(FieldVector& field, float temperature) const {
  // A coefficient of 128 is 0.5 microtesla per °C, so a temperature of 10 takes 5 off the axis.
  if (enabled) field.add(-temperature, FieldVector::from(coefficients, 1.0f / 256));
}

void TemperatureCompensation::apply(FieldVector& field, float chipTemperature) const {
  constexpr float kReferenceTemperature = 25;
  // The device's part counts from 25 °C, so 35 gives 10, and it waits until the host has told a
  // temperature.
  if (knowsDevice_) device_.apply(field, deviceTemperature_ - kReferenceTemperature);
  chip_.apply(field, chipTemperature);
}

VnxStatus TemperatureCompensation::getProperty(std::uint32_t key, void* out, std::uint32_t* length, void*) {
  if (key != kDevice && key != kChip) return VNX_ST_UNSUPPORTED;
  return answerCompass(out, length, key == kDevice ? device_ : chip_, source_, __LINE__);
}

VnxStatus TemperatureCompensation::setProperty(std::uint32_t key, const void* data, std::uint32_t length, void*) {
  if (key == kDeviceTemperature) {
    std::int64_t temperature;
    if (!readCompass(data, length, &temperature, 0, source_, __LINE__)) return VNX_ST_BAD_ARGUMENT;
    deviceTemperature_ = static_cast<float>(temperature) * kFixedUnit;
    knowsDevice_ = true;
    return VNX_ST_OK;
  }
  if (key != kDevice && key != kChip) return VNX_ST_UNSUPPORTED;
  Setting* setting = key == kDevice ? &device_ : &chip_;
  // The switch and the coefficients come as one 16-byte block, so they are replaced together.
  return readCompass(data, length, setting, 0, source_, __LINE__) ? VNX_ST_OK : VNX_ST_BAD_ARGUMENT;
}
