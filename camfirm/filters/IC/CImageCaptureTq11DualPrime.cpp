#include "camfirm/filters/IC/CImageCaptureTq11DualPrime.h"

#include <cstring>

#include "camfirm/common/misc/sConnectivity.h"
#include "camfirm/filters/IC/CImageCaptureTq6.h"

void CImageCaptureTq11DualPrime::GetSensorHandles(CImageSensor** first, CImageSensor** second) const {
  if (first) *first = CameraAt(0).Devices().sensor;
  if (second) *second = CameraAt(1).Devices().sensor;
}

const char* CImageCaptureTq11DualPrime::CameraName(std::uint64_t index, const sConnectivity& connectivity) const {
  if (connectivity.name[0] && strnlen(connectivity.name, kNameBytes) < kNameBytes) return connectivity.name;
  return index == 0 ? "BackWide" : "BackTele";
}
