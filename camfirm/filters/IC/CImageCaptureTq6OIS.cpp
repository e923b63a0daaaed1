// The stabiliser and the actuator's position sensor.
// UNBUILT: everything in this file.

#include "camfirm/filters/IC/CImageCaptureTq6.h"

constinit const sCFSMElem CImageCaptureTq6::oisFSMDefinition[] = {sCFSMElem::Header("oisFSMDefinition"),
                                                                  sCFSMElem::State(0), sCFSMElem::End()};

constinit const sCFSMElem CImageCaptureTq6::apsFSMDefinition[] = {sCFSMElem::Header("apsFSMDefinition"),
                                                                  sCFSMElem::State(0), sCFSMElem::End()};

void CImageCaptureTq6::OisStop() {}

std::uint32_t CImageCaptureTq6::OisLoopRateAdjust(std::uint32_t) { return ~0u; }

int CImageCaptureTq6::OisSignalProcess(COisDevice*) { return 0; }

int CImageCaptureTq6::ApsSignalProcess(CAutoFocusDevice*) { return 0; }

void CImageCaptureTq6::WexolBoostModeProcess() {}

void CImageCaptureTq6::NoGelDetection() {}
