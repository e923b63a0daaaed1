/*
 * Translates between the ways in which a rear camera is named. A channel number becomes a camera
 * index, and a camera in a given role becomes the lens pair in which it has that role. Both
 * lookups use constant tables and answer an unknown input with a "none" value.
 */
#include "camfirm/drivers/Distortion/CDistMultiDrv.h"

#include <iterator>

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

constinit CDistMultiDrv* CDistMultiDrv::ms_distMultiDrv = nullptr;

eDistMultiDrvCam CDistMultiDrv::ChannelToDistCamIdx(std::uint64_t channel) {
  // Indexed by channel: 4 gives the super wide, and numbers from 6 up fail the range check below.
  constexpr eDistMultiDrvCam kCameraOf[] = {DIST_CAM_WIDE, DIST_CAM_TELE,       DIST_CAM_NONE,
                                            DIST_CAM_NONE, DIST_CAM_SUPER_WIDE, DIST_CAM_FOURTH};
  return channel < std::size(kCameraOf) ? kCameraOf[channel] : DIST_CAM_NONE;
}

std::uint32_t CDistMultiDrv::GetFirstPairByCamLensType(eDistMultiDrvCam camera, eDistLens lens,
                                                       bool requireDriver) const {
  struct Role {
    eDistMultiDrvCam camera;
    eDistLens lens;
    eLensPair pair;
  };
  static constexpr Role kRoles[] = {{DIST_CAM_WIDE, DIST_LENS_SOURCE, LENS_PAIR_WIDE_SUPER_WIDE},
                                    {DIST_CAM_TELE, DIST_LENS_SOURCE, LENS_PAIR_TELE_WIDE},
                                    {DIST_CAM_WIDE, DIST_LENS_DESTINATION, LENS_PAIR_TELE_WIDE},
                                    {DIST_CAM_SUPER_WIDE, DIST_LENS_DESTINATION, LENS_PAIR_WIDE_SUPER_WIDE}};
  if (lens > DIST_LENS_DESTINATION) {
    CLogger::Log("%s: Invalid distorition lens type %u.", "GetFirstPairByCamLensType", lens);
    return kNoPair;
  }
  // Each role is listed once, so the first match is final, even if its pair has no driver.
  for (const Role& role : kRoles)
    if (role.camera == camera && role.lens == lens) return requireDriver && !drivers[role.pair] ? kNoPair : role.pair;
  return kNoPair;
}
