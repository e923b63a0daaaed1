#include "camfirm/filters/Algorithm/3A/CLSC.h"

// UNBUILT: the operations below send no command yet, and the filter serves none.

int CLSC::LensShadingEnableSet(bool, bool) { return 0; }

int CLSC::LensShadingModulationTableSet(const void*, const void*, bool) { return 0; }

int CLSC::ALSCOperationModeSet(eALSCOpMode, bool) { return 0; }

int CLSC::ALSCCTFilterSet(std::uint32_t, bool) { return 0; }

int CLSC::ALSCCTThresholdSet(std::uint32_t, bool) { return 0; }

int CLSC::ALSCCTConvSpeedSet(std::uint32_t, std::uint32_t, bool) { return 0; }

int CLSC::ALSEnableSet(bool, eCIspALSMethod, bool) { return 0; }

int CLSC::LSParamsCroppedImageSet(const sLSParamsCropped*, bool) { return 0; }
int CLSC::LensShadingModeSet(eLSMode, bool) { return 0; }
