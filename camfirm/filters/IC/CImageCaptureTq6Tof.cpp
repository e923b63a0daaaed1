// Time of flight.
// UNBUILT: everything in this file.

#include "camfirm/filters/IC/CImageCaptureTq6.h"

void CImageCaptureTq6::TofFrameSeqInit() {}

std::uint32_t CImageCaptureTq6::TofFrameSeqConfigureHW() { return 0; }

std::uint32_t CImageCaptureTq6::TofFrameSeqOnFrameDone() { return 0; }

void CImageCaptureTq6::TofStartInternalFSyncTimer() {}

void CImageCaptureTq6::TofOnFakeFSyncTimer() {}

void CImageCaptureTq6::applyNextFrameConfig() {}
