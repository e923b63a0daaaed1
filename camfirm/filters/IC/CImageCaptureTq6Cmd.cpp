// Commands.
// UNBUILT: everything in this file.

#include "camfirm/filters/IC/CImageCaptureTq6.h"

int CImageCaptureTq6::CmdProcessor(std::int32_t, std::uint64_t, std::uint64_t, void*) { return 0; }

int CImageCaptureTq6::CmdProcessorCommon(std::int32_t, std::uint64_t, std::uint64_t, void*) { return 0; }

void CImageCaptureTq6::ProcessZoomUpdate(const sZoomParam*) {}
