// Exposure.
// UNBUILT: everything in this file.

#include "camfirm/filters/IC/CImageCaptureTq6.h"

void CImageCaptureTq6::AEUpdateSplitAndEnque(sAEMetaData*, bool, sUpdateUnit*, std::uint32_t*, sUpdateUnit*) {}

void CImageCaptureTq6::AeControl(std::uint64_t, void*, bool) {}

void CImageCaptureTq6::AEUpdateTrigger(bool) {}

void CImageCaptureTq6::AdjustAEGains(sAEMetaData*) {}

void CImageCaptureTq6::CaptureRequestProcess() {}

void CImageCaptureTq6::AEUpdatesFlush(bool) {}

std::uint32_t CImageCaptureTq6::AEUpdatesPending(bool) const { return 0; }

void CImageCaptureTq6::VBlankMarginRegister() {}
