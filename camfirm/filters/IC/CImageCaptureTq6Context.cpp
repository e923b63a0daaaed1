// Switches of the sensor's context.
// UNBUILT: everything in this file.

#include "camfirm/filters/IC/CImageCaptureTq6.h"

constinit const sCFSMElem CImageCaptureTq6::contextSwitchFSMDefinition[] = {
    sCFSMElem::Header("contextSwitchFSMDefinition"), sCFSMElem::State(0), sCFSMElem::End()};

constinit const sCFSMElem CImageCaptureTq6::contextsFSMDefinition[] = {sCFSMElem::Header("contextsFSMDefinition"),
                                                                       sCFSMElem::State(0), sCFSMElem::End()};
