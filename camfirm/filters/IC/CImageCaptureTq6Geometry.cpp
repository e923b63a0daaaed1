// Geometry.
// UNBUILT: everything in this file.

#include "camfirm/filters/IC/CImageCaptureTq6.h"

void CImageCaptureTq6::SetOutputSize(const sCImageSensorConfig*, std::uint16_t, std::uint16_t) {}

void CImageCaptureTq6::SifBinParamGet(std::uint32_t*, std::uint32_t*) {}

void CImageCaptureTq6::InitProcWindow(std::uint32_t, std::uint32_t) {}

void CImageCaptureTq6::StagedWindowsApply() {}

void CImageCaptureTq6::UpdateZoomParam() {}
