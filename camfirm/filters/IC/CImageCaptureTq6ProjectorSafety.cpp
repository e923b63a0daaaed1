// The projector's supervision.
// UNBUILT: everything in this file.

#include "camfirm/filters/IC/CImageCaptureTq6.h"

void CImageCaptureTq6::ProjectorErrorFilter(std::uint32_t) {}

void CImageCaptureTq6::ProjectorConfigCheck(int) {}

void CImageCaptureTq6::ProjectorTarvekSignal(std::uint32_t, std::uint32_t, std::uint32_t) {}

void CImageCaptureTq6::ProjectorUpdateTarvekWindow() {}

void CImageCaptureTq6::OnProjectorTimer() {}

void CImageCaptureTq6::ProjectorTimerISRCallBack(std::uint64_t, void*) {}

// UNBUILT: the answer to the host's query.
void CImageCaptureTq6::ProjectorSafetyQuery(std::uint32_t*, std::uint32_t*, std::uint32_t*, std::uint64_t) {}
