// Host metadata.
// UNBUILT: everything in this file.

#include "camfirm/filters/IC/CImageCaptureTq6.h"

void CImageCaptureTq6::HostMetadataSectionInit() {}

void CImageCaptureTq6::HostMetadataPrepare(CBuffer*) {}

void CImageCaptureTq6::UpdateHostMetaData(CBuffer*) {}
