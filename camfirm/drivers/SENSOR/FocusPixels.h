#pragma once

#include <memory>

#include "camfirm/bases/PDAF/SensorDescr.h"
#include "camfirm/bases/PDAF/SensorUnit.h"
#include "camfirm/drivers/NVMParser/NvmBytes.h"
#include "camfirm/drivers/SENSOR/ModeGeometry.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"

namespace SensorFamily {

// The phase-detection pixels of a sensor, and its module's calibration of them.
class FocusPixels {
 public:
  explicit FocusPixels(PDAF::SensorID id) : descriptor_(PDAF::SensorDescr::Get(id)) {}

  // Without memory for it, or with maps that are missing or cut off, the module stays uncalibrated.
  void Decode(Nvm::Bytes gainMap, Nvm::Bytes crosstalk);
  PDAF::Sensor Describe(const ModeGeometry& geometry, bool photo) const;
  // How many lie in the largest window that is extracted.
  std::uint64_t MaxCount(bool alternative) const;

 private:
  struct Unit : ffwAllocated, PDAF::SensorUnit {};

  const PDAF::SensorDescr* const descriptor_;
  std::unique_ptr<Unit> unit_;
};

}  // namespace SensorFamily
