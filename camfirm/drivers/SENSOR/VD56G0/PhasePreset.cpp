// The settings that the ISP needs for the phase pixels of a B2 or BA module.
#include "camfirm/bases/PDAF/PDP.h"
#include "camfirm/drivers/SENSOR/VD56G0/CImageSensorVD56G0B0.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"

void CImageSensorVD56G0B0::PresetAllocate() { preset_ = static_cast<PDAF::ISP::PDP*>(_ffwCalloc(1, sizeof *preset_)); }

CImageSensorVD56G0B0::~CImageSensorVD56G0B0() {
  if (preset_) _ffwFree(preset_);
}

int CImageSensorVD56G0B0::ModuleInfoGet() {
  constexpr std::size_t kGains = 0x237, kCrosstalk = 0x3B7;  // in the module's memory
  const int result = CImageSensorVD56G0::ModuleInfoGet();
  std::int16_t scratch[256];
  if (preset_ && data_)
    PDAF::GetPDPPreset_QWJ_VD56G0_1x1HV(data_ + kGains, 0, data_ + kCrosstalk, 0, 0, scratch, preset_);
  return result;
}
