#include "sensfirm/Vnx/imu/ComboAccel.h"

namespace {
enum Property : std::uint32_t { kBandwidth = 4, kBandwidths = 55 };
}

VnxStatus ComboAccel::getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) {
  if (key == kBandwidth) return getSetting(VorteAccelGyroCombo::kBandwidth, out, length);
  if (key == kBandwidths) return getSupported(VorteAccelGyroCombo::kBandwidth, out, length);
  return ComboSensor::getProperty(key, out, length, extra);
}

VnxStatus ComboAccel::setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) {
  if (key != kBandwidth) return ComboSensor::setProperty(key, data, length, extra);
  if (const VnxStatus status = checkLocked(key)) return status;
  std::uint32_t bandwidth = 0;
  if (!Vnx_read(data, length, &bandwidth)) return VNX_ST_BAD_ARGUMENT;
  return chip()->set(VorteAccelGyroCombo::kBandwidth, &bandwidth);
}
