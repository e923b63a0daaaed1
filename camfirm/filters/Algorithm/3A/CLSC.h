#pragma once

#include "camfirm/bases/CAFilterBase.h"
#include "camfirm/bases/LensShadingParams.h"

// Lens shading. ALSC is its adaptation to the light.
class CLSC : public CAFilterBase {
 public:
  using CAFilterBase::CAFilterBase;

  virtual int LensShadingEnableSet(bool on, bool now);
  virtual int LensShadingModulationTableSet(const void* table, const void* luxTable, bool now);
  virtual int ALSCOperationModeSet(eALSCOpMode mode, bool now);
  virtual int ALSCCTFilterSet(std::uint32_t filter, bool now);
  virtual int ALSCCTThresholdSet(std::uint32_t threshold, bool now);
  virtual int ALSCCTConvSpeedSet(std::uint32_t speed, std::uint32_t scale, bool now);
  virtual int ALSEnableSet(bool on, eCIspALSMethod method, bool now);
  virtual int LSParamsCroppedImageSet(const sLSParamsCropped* crop, bool now);
  virtual int LensShadingModeSet(eLSMode mode, bool now);
};
