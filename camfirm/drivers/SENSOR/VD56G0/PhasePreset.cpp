// The settings that the ISP needs for the phase pixels of a B2 or BA module.
#include "camfirm/drivers/SENSOR/VD56G0/CImageSensorVD56G0B0.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"
#include "camfirm/filters/PDAF/PDP.h"

void CImageSensorVD56G0B0::PresetAllocate() { preset_ = static_cast<PDAF::ISP::PDP*>(_ffwCalloc(1, sizeof *preset_)); }

CImageSensorVD56G0B0::~CImageSensorVD56G0B0() {
  if (preset_) _ffwFree(preset_);
}

int CImageSensorVD56G0B0::ModuleInfoGet() {
  const int result = CImageSensorVD56G0::ModuleInfoGet();
  // UNBUILT: PDAF::GetPDPPreset_QWJ_VD56G0_1x1HV fills the preset from the memory's bytes at 0x237 and 0x3B7.
  return result;
}
