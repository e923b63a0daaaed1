// The pre-processing stage of face detection. The frame's metadata tells the detector where its maps are.

#include "camfirm/IspEngine/driver/CISPAHFDDrv.h"
#include "camfirm/IspEngine/driver/CISPBEIFDrv.h"
#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"

using namespace algoctl;

namespace {

void PreProcessingInit(Topic<FaceFields>& faces, CISPAHFDDrv& drv) {
  constexpr std::uint8_t kCacheAttributes = 2;
  const FacePreInit& request = faces.fdPreInit;
  if (std::exchange(faces.fdConfigId, request.configId) != request.configId)
    faces.fdConfiguredSize = {static_cast<std::uint16_t>(request.width), static_cast<std::uint16_t>(request.height)};
  drv.ConfigPREAXIGenCache(kCacheAttributes);
  drv.PREInit(request.parameters);
  drv.SetCoefK(request.coefK);
}

void MapsDescribe(const Topic<FaceFields>& faces, sMetaData& meta) {
  std::ranges::copy(faces.fdPreMapInfoA, meta.fdMapInfo);
  meta.fdPreMapSize = faces.fdPreMapSize;
  meta.fdInputSize[0] = faces.fdInSize.width;
  meta.fdInputSize[1] = faces.fdInSize.height;
  std::copy_n(faces.fdMapSize.begin(), 2, meta.fdOutputSize);
  std::copy_n(faces.fdMapSize.begin() + 2, 2, meta.fdMapDims);
  meta.fdConfigId = faces.fdConfigId;
}

}  // namespace

void CAlgoControl::FaceInputSet(const Channel& ch, Size16 size, const sBTRect& crop) {
  const bool halve = ch.faces.fdCropSet;
  const std::uint32_t halfX = static_cast<std::int32_t>(crop.x) >> 1;  // it may lie left of the picture
  const sBTRect taken = halve ? sBTRect{halfX & ~1u, crop.y, crop.width / 2 & ~1u, crop.height} : crop;
  ch.drv.beifDrv->SrcFrameSizeSet(size.width >> halve, size.height);
  ch.drv.fdDrv->SetInputPictureSize(size.width >> halve, size.height, &taken);
}

void CAlgoControl::FaceOutputSet(Channel& ch, std::uint16_t width, std::uint16_t height) {
  auto& map = ch.faces.fdMapSize;
  ch.drv.fdDrv->SetPREOutputSize(width, height, 2 * width, 2 * height, &map[0], &map[1], &map[2], &map[3]);
  ch.faces.fdPreMapSize = ch.drv.fdDrv->GetPREMapSize();
}

void CAlgoControlTq11::FDSetup(const Frame& frame) {
  Channel& ch = frame.ch;
  sMetaData& meta = frame.meta;
  auto& faces = ch.faces;
  CISPAHFDDrv* drv = ch.drv.fdDrv;
  if (!drv) return;
  faces.fdRanThisFrame = false;
  faces.fdPreMapInfoA = faces.fdPreMapInfoB = {};
  faces.fdPreMapInfoC = {};
  ch.frame.dmaEnableAux = {};
  if (meta.fdRequestValid) {
    FaceInputSet(ch, {ch.sizes.beifSrcWidth, ch.sizes.beifSrcHeight}, meta.fdRect);
    FaceOutputSet(ch, meta.fdRequestSize.width, meta.fdRequestSize.height);
  }
  if (!faces.fdEnable || fdSuspended_ || frame.IsStill() || meta.ae.bktValid || meta.ae.bktStartsNext) return;

  if (faces.fdPreInitPending) PreProcessingInit(faces, *drv);
  if (faces.fdConfiguredSize != Size16{faces.fdMapSize[0], faces.fdMapSize[1]}) return;
  drv->ComputePREMapsInfo(faces.fdPreMapInfoA.data(), faces.fdPreMapInfoB.data(), faces.fdPreMapInfoC.data(),
                          ch.frame.dmaEnableAux.data());
  drv->ConfigInputPictureSize();
  drv->ConfigPREOutputSize();
  drv->SetInputPictureFormat(eFDInputFormat{faces.beifPixelFormat[0] != 0});
  faces.fdRanThisFrame = true;
  MapsDescribe(faces, meta);
}
