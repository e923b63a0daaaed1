// Focus.
// UNBUILT: everything in this file.

#include "camfirm/filters/IC/CImageCaptureTq6.h"

constinit const sCFSMElem CImageCaptureTq6::focusFSMDefinition[] = {sCFSMElem::Header("focusFSMDefinition"),
                                                                    sCFSMElem::State(0), sCFSMElem::End()};

void CImageCaptureTq6::AfControl(std::uint64_t, void*) {}

std::uint32_t CImageCaptureTq6::StartMoveToPosition(std::uint16_t, bool) { return 0; }

void CImageCaptureTq6::AFMultistepVCMReset() {}

void CImageCaptureTq6::FocusInit() {}

void CImageCaptureTq6::FocusStart() {}

void CImageCaptureTq6::FocusDeinit() {}

void CImageCaptureTq6::FocusAbort() {}

void CImageCaptureTq6::UpdateAFDelayedList() {}

void CImageCaptureTq6::UpdateMetaData(const sTimeSensitiveUpdate*) {}

void CImageCaptureTq6::AFDelayedListFlush() {}

std::uint32_t CImageCaptureTq6::AFDelayedUpdatesPending() const { return 0; }
