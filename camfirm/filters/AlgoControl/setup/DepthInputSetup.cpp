// The small picture that the depth engine works on. Either the main scaler makes it, and may correct the lens's
// distortion on the way, or the vision pipe does.

#include <cstring>

#include "camfirm/IspEngine/driver/CISPBESProcDrv.h"
#include "camfirm/IspEngine/driver/CISPVisionStatsDrv.h"
#include "camfirm/drivers/Distortion/CDistDrv.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolStatic.h"
#include "camfirm/filters/AlgoControl/AlgoControlLog.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/AlgoControl/Routing.h"
#include "camfirm/filters/AlgoControl/setup/BlockRules.h"
#include "camfirm/filters/AlgoControl/setup/VisionScaling.h"
#include "camfirm/filters/AlgoControl/setup/WarpMesh.h"

using namespace algoctl;

namespace {

constexpr char kLogSource[] = "CAlgoControlTq11";
constexpr std::uint32_t kWiderLens = 1;  // of a distortion pair

// The crop of the first of those outputs that is enabled, or else that of colour processing.
sBTRect FirstCropOf(const sAlgoControlChDescr& ch, std::initializer_list<eBackEndOutput> outputs) {
  for (const eBackEndOutput output : outputs)
    if (ch.out.besOutEnable[output]) return ch.out.besCropActive[output];
  return ch.sizes.yccCropRect;
}

sRectSize DisplayedSizeOf(const sAlgoControlChDescr& ch) {
  for (const eBackEndOutput output : {kOutAux, kOutVideo})
    if (ch.out.besOutEnable[output]) return {ch.out.besOutWidth[output], ch.out.besOutHeight[output]};
  return {ch.sizes.yccCropRect.width, ch.sizes.yccCropRect.height};
}

sBTRect GroupWindowIn(const Frame& frame, eProcWindowDomain domain) {
  return Mapped(frame, frame.meta.visionRect, PROC_DOMAIN_SENSOR, domain);
}

// A zoomed camera's picture can be smaller than the group's window, which is then moved and cut to lie inside.
sBTRect GroupWindowInPicture(const Frame& frame) {
  const std::uint32_t pictureWidth = frame.ch.sizes.beifSrcWidth, pictureHeight = frame.ch.sizes.beifSrcHeight;
  const sBTRect window = GroupWindowIn(frame, PROC_DOMAIN_FES);
  const std::uint32_t width = std::min(window.width, pictureWidth), height = std::min(window.height, pictureHeight);
  return {std::min(window.x, pictureWidth - width), std::min(window.y, pictureHeight - height), width, height};
}

// What depth is to see of a picture that the main scaler takes.
sBTRect ScalerCropOf(const Frame& frame) {
  return IsRear(frame.ch.channel) ? GroupWindowInPicture(frame) : FirstCropOf(frame.ch, {kOutAux});
}

// The same of a picture that goes into the vision pipe as it is. The rear cameras all take what their master shows.
sBTRect VisionCropOf(const Frame& frame, sRectSize source) {
  const sAlgoControlChDescr& ch = frame.ch;
  const bool wholePicture = ch.vision.visUseBeifSource;
  if (wholePicture && ch.channel == kFrontChannel)
    return Mapped(frame, FirstCropOf(ch, {kOutVideo, kOutAux}), PROC_DOMAIN_FES, PROC_DOMAIN_SENSOR_CROP);
  if (!IsRear(ch.channel)) return {0, 0, source.width, source.height};
  return wholePicture ? GroupWindowInPicture(frame) : GroupWindowIn(frame, PROC_DOMAIN_MAIN);
}

// Tells whether the main scaler, which has no video output to serve, quarters a picture for the vision pipe.
bool IsQuartered(const sAlgoControlChDescr& ch) {
  return !ch.vision.visUseBeifSource && !ch.out.besOutEnable[kOutVideo];
}

// The depth engine undoes the distortion of the wider lens with these tables.
void DistortionTablesUpdate(const Frame& frame, const sBTRect& region, sRectSize size) {
  sAlgoControlChDescr& ch = frame.ch;
  sMetaData& meta = frame.meta;
  auto& vision = ch.vision;
  const sGdcMetaInfo geometry = GdcGeometryOf(frame, region, size, false);
  if (ch.frame.stillInProgress || !IsSameGeometry(geometry, vision.pdeGdcMetaInfo)) {
    vision.pdeGdcMetaInfo = geometry;
    ch.drv.besProcDrv->GetGDCTable(&ch.gdc.gdcCfg, &geometry, vision.pdeGdcTables[0], vision.pdeGdcTables[1]);
  }
  static_assert(sizeof meta.pdeGdcTables == sizeof vision.pdeGdcTables);
  std::memcpy(meta.pdeGdcTables, vision.pdeGdcTables, sizeof meta.pdeGdcTables);
  meta.pdeMaxGdcStrength = ch.gdc.maxGdcStrength;
  meta.pdeGdcMode = vision.pdeGdcMode;
}

void CropDescribe(const Frame& frame, const sBTRect& crop, sRectSize size) {
  const sAlgoControlChDescr& ch = frame.ch;
  sMetaData& meta = frame.meta;
  const sBTRect covered = meta.prevMS ? FirstCropOf(ch, {kOutVideo, kOutAux}) : crop;
  meta.pdeCrop = sRect16::From(covered);
  meta.pdeSourceRect = sRect16::From(meta.visionRect);
  if ((ch.channel == kWideChannel && meta.prevMS) || ch.channel == kSuperWideChannel)
    DistortionTablesUpdate(frame, covered, size);
  if (auto* lens = frame.host.Get<sCIspMetaDataSharedLensCalibration>()) {
    lens->version |= kHostSectionValid;
    lens->depthCrop = meta.pdeCrop;
    lens->crop = meta.pdeSourceRect;
  }
}

void MainScalerSet(CISPBESProcDrv& drv, const sBTRect& crop, sRectSize size) {
  constexpr std::uint32_t kTaps = 8;
  constexpr eBESProcOutputFormat k420{4};
  sBESProcPicture picture = {.format = k420, .pixelFormat = DMA_YCC4228_1PLANE};
  picture.sourceWidth = crop.width;
  picture.sourceHeight = crop.height;
  picture.width = size.width;
  picture.height = size.height;
  drv.EnableScaler(true, kMainScaler);
  drv.SetScalerVertNumTap(kTaps, kMainScaler);
  drv.SetScalerCropStart(crop.x, crop.y, kMainScaler);
  drv.SetOutputPictureSizeFormat(picture, kMainScaler);
}

// The super-wide camera's picture is corrected by the warp, unless that serves the video output.
bool NeedsWarp(const sAlgoControlChDescr& ch) {
  return ch.channel == kSuperWideChannel && ch.frame.gdcOn && !ch.out.besOutEnable[kOutVideo];
}

void WarpInsert(const Frame& frame, CIspHWRegConfigTq11& image, const sBTRect& crop, sRectSize size) {
  MainScalerSourceSet(*frame.ch.drv.besProcDrv, image, kFromWarp, kWarpFeedsScaler);
  UpdateGDCMetaInfo(frame, crop, size);
}

// Returns false if the distortion driver has no table.
bool RadialTableFetch(const Frame& frame, CDistDrv& distortion) {
  auto& vision = frame.ch.vision;
  std::int16_t* table = vision.pdeGdcTable.displacement;
  if (const std::int32_t distance = frame.meta.lensCal.imageDistance; vision.pdeGdcDynamic && distance != 0)
    return distortion.GetGDCMemTable(table, kWiderLens, distance, &vision.pdeGdcTableRadius, true) == 0;
  if (!distortion.NewStaticGDCTable(kWiderLens) && vision.pdeGdcStaticLoaded) return true;
  vision.pdeGdcStaticLoaded = distortion.GetStaticGDCMemTable(table, kWiderLens, &vision.pdeGdcTableRadius) == 0;
  distortion.StaticGDCTableDone(kWiderLens);
  return vision.pdeGdcStaticLoaded;
}

}  // namespace

bool CAlgoControlTq11::PDESetup(const Frame& frame, sRectSize source, bool fromScaler, sProcWindowRect& crops,
                                sProcWindowSize& sizes) {
  Channel& ch = frame.ch;
  auto& vision = ch.vision;
  DmaSwitches& dma = ch.frame.dmaEnableCurrent;
  bool& enable = DepthEnableOf(frame);
  if (const CDistMultiDrv* all = CDistMultiDrv::ms_distMultiDrv) {
    const bool second = ch.channel == kSuperWideChannel || (ch.channel == kWideChannel && frame.meta.prevMS);
    // Without drivers of their own, the pairs share that of capture.
    if (CDistDrv* pair = all->drivers[second ? LENS_PAIR_WIDE_SUPER_WIDE : LENS_PAIR_TELE_WIDE]) distDrv = pair;
  }
  if (ch.channel == kSuperWideChannel) ch.gdc.maxGdcStrength = kGdcStrengthWithDepth;
  const sRectSize size = DepthInputSize(frame, DisplayedSizeOf(ch));

  sBTRect crop;
  if (fromScaler) {
    if (ch.sizes.beifSrcWidth < size.width || ch.sizes.beifSrcHeight < size.height) {
      ALGO_ERROR("input size %dx%d is smaller than output size %dx%d, not enable PDE", ch.sizes.beifSrcWidth,
                 ch.sizes.beifSrcHeight, size.width, size.height);
      enable = false;
    }
    crop = ScalerCropOf(frame);
  } else {
    crop = IsQuartered(ch) ? ScalerCropOf(frame) : VisionCropOf(frame, source);
    if (IsQuartered(ch)) source = {crop.width / 4, crop.height / 4};
    ch.drv.visStatsDrv->SetPipe0SrcFrame(source.width, source.height);
  }
  // The depth engine reads the infrared camera's raw image. The small one, of the same pipe, is for face detection.
  const bool makesImage = enable && !frame.meta.IsFromIRCamera();
  dma[kDmaVisionImage] = vision.visEnables[0] = makesImage && !fromScaler;
  dma[kDmaDepthFromScaler] = vision.pdeFromScaler = makesImage && fromScaler;
  if (!enable) return false;

  CropDescribe(frame, crop, size);
  crops.crop[PROC_CROP_VISION] = crop;
  sizes.size[PROC_SIZE_VISION] = size;
  if (!makesImage) return false;
  vision.visOutWidth[0] = size.width;
  vision.visOutHeight[0] = size.height;
  if (fromScaler) {
    DepthFromScalerSet(frame, crop, size);
    return false;
  }

  DepthFromVisionSet(frame, source, crop, size);
  crops.crop[PROC_CROP_VISION_PIPE0] = crop;
  sizes.size[PROC_SIZE_VISION_PIPE0] = size;
  const sBTRect& whole = crops.crop[PROC_CROP_KEYPOINT] = {0, 0, size.width, size.height};
  const std::uint32_t halvings = GetKeySubsampleFactor(whole, ch);
  sizes.size[PROC_SIZE_KEYPOINT] = {size.width >> halvings, size.height >> halvings};
  return true;
}

void CAlgoControlTq11::DepthFromVisionSet(const Frame& frame, sRectSize source, const sBTRect& crop, sRectSize size) {
  const Channel& ch = frame.ch;
  if (!IsQuartered(ch)) return PictureScale(ch.drv, source, crop, size);
  MainScalerSet(*ch.drv.besProcDrv, crop, source);
  if (NeedsWarp(ch)) WarpInsert(frame, *RegConfigsOf(ch).main, crop, source);
  PictureScale(ch.drv, source, {0, 0, source.width, source.height}, size);
}

void CAlgoControlTq11::DepthFromScalerSet(const Frame& frame, const sBTRect& crop, sRectSize size) {
  const Channel& ch = frame.ch;
  MainScalerSet(*ch.drv.besProcDrv, crop, size);
  const bool corrects = ch.channel == kWideChannel && distDrv && ch.vision.visMasterChannel && !IsWideLeader(frame);
  if (corrects && DepthMeshMake(frame, crop, size)) return;
  if (NeedsWarp(ch)) return WarpInsert(frame, *RegConfigsOf(ch).main, crop, size);
  ch.drv.besProcDrv->EnableGDC(false, kMainScaler);
}

// Returns false if the picture stays uncorrected. A slave's window that touches the frame's edge has no room for it.
bool CAlgoControlTq11::DepthMeshMake(const Frame& frame, const sBTRect& crop, sRectSize size) {
  constexpr int kCentreFractionBits = 4;
  Channel& ch = frame.ch;
  const sMetaData& meta = frame.meta;
  CISPBESProcDrv& drv = *ch.drv.besProcDrv;
  const bool atEdge =
      static_cast<std::int32_t>(meta.visionRect.x) < 1 || static_cast<std::int32_t>(meta.visionRect.y) < 1;
  if ((atEdge && !meta.prevMS) || !RadialTableFetch(frame, *distDrv)) return false;

  const auto& distortionCentre = meta.lensCal.movedDistortionCentre;
  const sBTRect onSensor = {Saturate<std::uint32_t>(distortionCentre[0] + 0.5f),
                            Saturate<std::uint32_t>(distortionCentre[1] + 0.5f)};
  const sBTRect centre = Mapped(frame, onSensor, PROC_DOMAIN_SENSOR, PROC_DOMAIN_FES);
  const float radius =
      Quotient(static_cast<float>(ch.vision.pdeGdcTableRadius) * OutputSizeOf(frame, PROC_SIZE_FES).width,
               OutputSizeOf(frame, PROC_SIZE_SENSOR).width);
  const std::uint8_t radiusShift = drv.radScaleTq9ToTq10((radius < 512) + (radius < 1024) + (radius < 2048));

  CBufferRef& mesh = ch.gdc.gdcMeshBuf;
  ch.gdc.gdcMeshDirty = true;  // The video output will need one of its own.
  mesh.Reset();
  mesh = CBufferRef::Adopt(warperM3Pool_->Get(0));
  std::uint32_t words = 0;
  if (mesh) {
    drv.EnableGDC(true, kMainScaler);
    drv.SetGDCM3Buffer(BufferRecord<std::int32_t>(mesh), mesh->size[0] / sizeof(std::int32_t), &words,
                       centre.x << kCentreFractionBits, centre.y << kCentreFractionBits, radiusShift,
                       ch.vision.pdeGdcTable.displacement, crop, size.width, size.height);
    drv.SetupWarpConfig({.verticalTaps = 7, .noWarp = true, .meshMode = 3}, kMainScaler);
  }
  if (!words) mesh.Reset();
  ch.gdc.gdcMeshSize = words;
  return ch.frame.dmaEnableCurrent[kDmaWarpMesh] = ch.vision.pdeGdcTableValid = words != 0;
}
