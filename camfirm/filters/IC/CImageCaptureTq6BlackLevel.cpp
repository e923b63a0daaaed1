// Black level.
// UNBUILT: everything in this file.

#include "camfirm/filters/IC/CImageCaptureTq6.h"

void CImageCaptureTq6::BlackLevelStateClear() {}

void CImageCaptureTq6::BlackLevelsRecord(sMetaData&) const {}

void CImageCaptureTq6::ComputeBLC() {}

void CImageCaptureTq6::HDRSlinCurveUpdate(const sSensorHDRInfo*) {}
