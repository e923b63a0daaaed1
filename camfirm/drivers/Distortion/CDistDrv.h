#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"

// The lens distortion of a pair of cameras. A table has 256 radial displacements, and `radius` receives the radius of
// its last entry in the sensor's pixels.
// UNBUILT: everything; no table is ever available.
class CDistDrv : public CObject {
 public:
  using CObject::CObject;

  bool NewStaticGDCTable(std::uint32_t /* lens */) const { return false; }
  void StaticGDCTableDone(std::uint32_t /* lens */) {}
  // These two fail while the lens's calibration is incomplete.
  int GetStaticGDCMemTable(std::int16_t* /* table */, std::uint32_t /* lens */, std::uint32_t* /* radius */) {
    return kFailed;
  }
  int GetGDCMemTable(std::int16_t* /* table */, std::uint32_t /* lens */, int /* frameIndex */,
                     std::uint32_t* /* radius */, bool) {
    return kFailed;
  }
  // Each word holds two 16-bit values. All ones leaves it as it is.
  void DbgFixedCropWindow(std::uint32_t /* origin */, std::uint32_t /* size */) {}
};
