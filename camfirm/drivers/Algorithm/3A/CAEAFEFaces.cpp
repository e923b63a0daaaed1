#include <algorithm>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/drivers/Algorithm/3A/CAEAFE.h"

std::uint32_t CAEAFE::fdAE(bool /*noSmoothing*/, std::uint32_t* brightness, std::uint32_t targetBrightness) {
  // UNBUILT: face and body metering. The weighted tiles keep the exposure working meanwhile.
  *brightness = ComputedWeightedSum(metering.tileBrightness, metering.tileWeights);
  return targetBrightness;
}

void CAEAFE::EstimateMotion() {
  // UNBUILT: computeMotionParameters on the frame's thumbnail, whose valid results go into `face.motion`.
}

void CAEAFE::ReportFacesToHost(sCIspMetaDataSharedAE& host) const {
  if (face.fdAEBlock) std::ranges::copy(face.fdAEBlock->debug, host.faceDebug);
  host.motion[0] = face.motion[0] * 2;
  host.motion[1] = face.motion[1] * 64 / 24;
  // UNBUILT: `faceMetering` and `faceMeteringWord`.
}
