#include <algorithm>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/drivers/Algorithm/3A/CAEAFE.h"

using namespace AE;

void CAEAFE::SetFaceData(const sCIspFDProcDescr* descr, const sCIspFDProcFaceDescr* faces, sCIspMetaDataSharedAE*) {
  // A face that the detector loses under the preflash is still there.
  if (flash.preflashMetering) {
    if (descr->faceCount < face.fdFaceCountHold) return;
    face.fdFaceCountHold = descr->faceCount;
  }
  if (!face.fdAEBlock) return;
  FaceBlock& block = *face.fdAEBlock;
  block.fdFaceDescr = *descr;
  if (descr->faceCount == 0) return;
  block.fdFaceImageWidth = static_cast<std::uint16_t>(descr->width);
  block.fdFaceImageHeight = static_cast<std::uint16_t>(descr->height);
  for (std::uint32_t i = 0; i < face.Count(); ++i) block.fdFaceRectsRaw[i] = std::bit_cast<sCIspFDRect>(faces[i].rect);
}

void CAEAFE::SetFDMeteringParams(const sCAEFDExposureParameters* params) {
  if (face.fdAEBlock) face.fdAEBlock->params = *params;
}

void CAEAFE::GetFDMeteringParams(sCAEFDExposureParameters* params) const {
  if (face.fdAEBlock) *params = face.fdAEBlock->params;
}

std::uint32_t CAEAFE::fdAE(bool /*noClamp*/, std::uint32_t* brightness, std::uint32_t targetBrightness) {
  // UNBUILT: face and body metering. The weighted tiles keep the exposure working meanwhile.
  *brightness = ComputedWeightedSum(metering.tileBrightness, metering.tileWeights);
  return targetBrightness;
}

void CAEAFE::EstimateMotion() {
  // UNBUILT: computeMotionParameters on the frame's thumbnail, whose valid results go into `face.motion`.
}

void CAEAFE::ReportFacesToHost(sCIspMetaDataSharedAE& host) const {
  if (face.fdAEBlock) std::ranges::copy(face.fdAEBlock->debug.Words(), host.faceDebug);
  host.motion[0] = face.motion[0] * 2;
  host.motion[1] = face.motion[1] * 64 / 24;
  // UNBUILT: `faceMetering` and `faceMeteringWord`.
}
