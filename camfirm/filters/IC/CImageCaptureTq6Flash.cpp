// Flash.
// UNBUILT: everything in this file.

#include "camfirm/filters/IC/CImageCaptureTq6.h"

constinit const sCFSMElem CImageCaptureTq6::flashFSMDefinition[] = {sCFSMElem::Header("flashFSMDefinition"),
                                                                    sCFSMElem::State(0), sCFSMElem::End()};
