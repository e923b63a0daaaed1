// Feeds the lens-distortion driver with both cameras' calibration, lens positions and windows.
// UNBUILT: everything in this file; CDistDrv does not have these operations yet.

#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/filters/IC/CImageCaptureTq11DualPrime.h"

void CImageCaptureTq11DualPrime::DistortionCreate() {}
void CImageCaptureTq11DualPrime::DistortionReset() {}
void CImageCaptureTq11DualPrime::DistortionSizeSet(std::uint32_t, std::uint16_t, std::uint16_t) {}
void CImageCaptureTq11DualPrime::ChannelStarted(std::uint64_t index) { CImageCapturePair::ChannelStarted(index); }
void CImageCaptureTq11DualPrime::CalibrationLoad(std::uint32_t, bool) {}
void CImageCaptureTq11DualPrime::DistortionFrameUpdate() {}
void CImageCaptureTq11DualPrime::CropWindowsUpdate() {}
void CImageCaptureTq11DualPrime::PrincipalOffsetTake(const void*, std::uint64_t) {}
void CImageCaptureTq11DualPrime::DistortionInfoGet(std::uint32_t, sCICCmdDistortionInfo*) {}
int CImageCaptureTq11DualPrime::DistortionDataGet(std::uint32_t, sCICCmdDistortionData*) { return kFailed; }
