#pragma once

#include <cstdint>

#include "camfirm/drivers/Distortion/LensPairRecords.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"

class CDistDrv;

enum eDistMultiDrvCam : std::uint32_t {
  DIST_CAM_WIDE = 0,
  DIST_CAM_TELE = 1,
  DIST_CAM_SUPER_WIDE = 2,
  DIST_CAM_FOURTH = 3,
  DIST_CAM_NONE = 0x7FFFFFFF,
};

// The distortion drivers of all pairs of rear cameras. It owns neither drivers nor records.
class CDistMultiDrv : public CObject {
 public:
  static constexpr std::uint32_t kNoPair = 0x7FFFFFFF;
  static constexpr std::uint32_t kPairs = 2, kCameras = 5;

  using CObject::CObject;

  static eDistMultiDrvCam ChannelToDistCamIdx(std::uint64_t channel);
  // Returns the eLensPair in which the camera is that lens, or kNoPair. `requireDriver` asks for a pair with a driver.
  std::uint32_t GetFirstPairByCamLensType(eDistMultiDrvCam camera, eDistLens lens, bool requireDriver) const;

  CDistDrv* drivers[kPairs] = {};                           // by eLensPair
  const sDistortionCalData* defaultRecords[kCameras] = {};  // of cameras without a pair; may be null

  static CDistMultiDrv* ms_distMultiDrv;  // null on boards without one
};
