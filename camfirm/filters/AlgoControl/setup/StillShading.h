#pragma once

#include <cstdint>

#include "camfirm/bases/sLensShadingMeta.h"
#include "camfirm/drivers/Algorithm/3A/CAdaptiveLS2.h"
#include "camfirm/drivers/Algorithm/3A/CLensShadingTq6.h"

namespace algoctl {

// Makes the lens-shading grid of a still, whose crop need not be that of the video frame which the lens-shading filter
// has served. A channel gets one with its first shading command.
struct StillShading : ffwAllocated {
  std::uint16_t table[2][sLensShadingMeta::kTableBytes / 2];  // the second one for the first pass of several
  sLensShadingProfile profile;
  uLensShadingConfiguration config;
  CLensShadingTq6 lensShading;
  CAdaptiveLS2 adaptiveLS;
};

}  // namespace algoctl
