#pragma once

#include <cstdint>

#include "camfirm/bases/CDeviceDriver.h"
#include "camfirm/drivers/FE/VisionTypes.h"

class CDMADrv;

enum eVisionDrvBESOutSel : std::uint32_t {};

// A vision unit of the front end, programmed directly in the selected register bank. It turns raw pixels into luma.
// The operations with empty defaults are for blocks that not every generation has in this unit.
class CVisionStatsDrv : public CDeviceDriver {
 public:
  CVisionStatsDrv(const char* name, CObject* parent, std::uint64_t bank0, std::uint64_t bank1)
      : CDeviceDriver(name, parent, bank0, bank1) {}

  int Standby(bool) override { return 1; }

  // 0 is the input's DMA and 1 the output's; any other index gives null.
  CDMADrv* DMAGet(std::uint32_t index) { return index == 0 ? DMASrcGet() : index == 1 ? DMADstGet() : nullptr; }
  virtual CDMADrv* DMASrcGet() = 0;
  virtual CDMADrv* DMADstGet() = 0;

  virtual void InputConfig(const sVisionDrvIOConfig*, eVisionDrvBESOutSel, std::uint8_t) {}
  virtual void PreProcessingConfig(eVisionDrvPreInputPixType pixelType, eVisionDrvPreDownSize downSize) = 0;
  virtual void PreProcessingOffsetSet(std::uint16_t x, std::uint16_t y) = 0;
  virtual void PreProcessingLumaCoeffSet(std::uint8_t c0, std::uint8_t c1, std::uint8_t c2) = 0;
  virtual void DecimationConfig() {}
  virtual void GlobalLutConfig(bool on) = 0;
  virtual void GlobalLutMemAccess() {}

  virtual void KeyDetectionEnable() {}
  virtual void KeyDetectionConfig() {}
  virtual void KeyDetectRegionSet() {}
  virtual void KeyDetectRegionGet() {}
  virtual void KeyDetectThresholdSet() {}
  virtual void KeyDetectThresholdGet() {}
  virtual void NumKeyFoundGet() {}
  virtual void NumResponsesClippedGet() {}
  virtual void KeyOutShiftSet() {}
  virtual void KeyOutMaxSet() {}
  virtual void KeyLineMaxSet() {}
  virtual void KeyDMACountGet() {}
  virtual void KeyOutDMAEnable() {}
  virtual void KeyOutDMAConfig() {}
};
