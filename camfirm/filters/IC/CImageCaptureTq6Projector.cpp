// The projector.
// UNBUILT: everything in this file.

#include "camfirm/filters/IC/CImageCaptureTq6.h"

void CImageCaptureTq6::ProjectorInit() {}

void CImageCaptureTq6::ProjectorReset() {}

void CImageCaptureTq6::ProjectorRelease() {}

void CImageCaptureTq6::ProjectorStart() {}

void CImageCaptureTq6::ProjectorStop(bool) {}

void CImageCaptureTq6::ProjectorControl() {}

void CImageCaptureTq6::ProjectorDeviceControl(bool, std::uint32_t) {}

void CImageCaptureTq6::ProjectorMetaUpdate(bool) {}

void CImageCaptureTq6::ProjectorFrameStatusUpdate() {}

void CImageCaptureTq6::TestMiscUpdate(bool) {}

void CImageCaptureTq6::ProjectorPowerOn() {}

void CImageCaptureTq6::ProjectorPowerOff() {}

void CImageCaptureTq6::ProjectorLUTUpdate(const ProjectorMode*, std::uint32_t, std::uint32_t) {}

void CImageCaptureTq6::ProjectorSequenceEnd(std::uint32_t) {}

void CImageCaptureTq6::ProjectorSeqCreate(bool) {}

void CImageCaptureTq6::ProjectorCtrlTblRebuild() {}

void CImageCaptureTq6::ProjectorScriptEnable() {}

int CImageCaptureTq6::CmdProjectorScriptSet(std::uint32_t, std::uint32_t) { return kFailed; }
