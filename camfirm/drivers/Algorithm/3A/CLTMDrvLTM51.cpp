/*
 * Describes each frame to the tone-mapping core and completes the core's record for its receivers.
 * Process derives light levels and exposure factors into image_, then, given thumbnails and a
 * shading record, adds the filter strength and colour data and runs the core, and at last fills in
 * the record from image_. While image_ describes the current frame, state_ carries the flash
 * history, the base level and the smoothed factors from one frame to the next. The strength
 * depends on the flash flags of earlier frames, so it is chosen before the current frame's flag is
 * stored.
 */
#include "camfirm/drivers/Algorithm/3A/CLTMDrvLTM51.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/drivers/Algorithm/3A/CLTMCoreLTM51.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {

constexpr char kLogSource[] = "drivers/Algorithm/3A/CLTMDrvLTM51";

constexpr std::uint16_t kDefaultStrength = 128;
constexpr std::uint32_t kStartUpFrames = 4;
constexpr std::uint32_t kModeBracketed = 2;  // of processing; the frame is one of several to be merged
constexpr float kHdrFactorMax = 15.999f;
constexpr float kBrightnessGainMax = 12;  // An ISP gain beyond this no longer counts as range.
constexpr float kSceneFactorKeep = 0.95f;

// The bracketing modes whose frames are all mapped to the base exposure's brightness.
constexpr std::uint8_t kMatchedBrackets[] = {1, 6, 15, 16, 17};

float HdrFactor(const sMetaData& meta) {
  return meta.hrActive ? Clamp(FixedToFloat<12>(meta.hrGain), 1, kHdrFactorMax) : 1;
}

// A factor that nobody has written counts as 1.
float OrUnity(float factor) { return factor > 0 ? factor : 1; }

}  // namespace

CLTMDrvLTM51::CLTMDrvLTM51(const char* name, CObject* parent) : CLTMDrv(name, parent) {
  char coreName[kNameBytes];
  core_ = new CLTMCoreLTM51(NameAppend(coreName, "CLTMCoreLTM51"), this);
  FFW_ASSERT(core_ != nullptr);
  CLTMDrvLTM51::Reset();
}

float CLTMDrvLTM51::computeExposureRatio(const sMetaData* meta) {
  const sAEMetaData& ae = meta->ae;
  // These values have 8 fractional bits: 512, 384 and 256 stand for 2, 1.5 and 1 and make a ratio
  // of 3.
  float ratio = FixedToFloat<8>(ae.hdrExposureRatio) * FixedToFloat<8>(ae.ispGain) * FixedToFloat<8>(ae.rangeGain);
  ratio *= OrUnity(FixedToFloat<8>(ae.evMinusGain));
  if (ae.bktValid && std::ranges::count(kMatchedBrackets, ae.bktMode)) ratio *= FixedToFloat<8>(ae.bktRatio);
  return ratio * HdrFactor(*meta);
}

float CLTMDrvLTM51::ExposureBias(const sMetaData& meta) { return OrUnity(FixedToFloat<8>(meta.ae.exposureBias)); }

void CLTMDrvLTM51::InitParamsSet(std::uint16_t width, std::uint16_t height, eLTMMode mode) {
  // The history goes back to the members' defaults, so no base level or flash flag from before
  // reaches the frames of the new size.
  state_ = {};
  CLTMDrv::InitParamsSet(width, height, mode);
}

int CLTMDrvLTM51::ResetParams(std::uint16_t width, std::uint16_t height) {
  state_ = {};
  return CLTMDrv::ResetParams(width, height);
}

void CLTMDrvLTM51::Reset() {
  CLTMDrv::Reset();
  settings_.strength = settings_.savedStrength = kDefaultStrength;
  state_ = {};
}

int CLTMDrvLTM51::setFOVCoordinates(const float corners[4][2]) {
  core_->setFOVCoordinates(corners);
  return 0;
}

int CLTMDrvLTM51::Process(const sMetaData& meta, const sLTMStatistics& statistics, const sLensShadingMeta* shading,
                          sLTMMetaDataBuffer& out) {
  out.PointersRenew();
  out.meta.gridEnable = out.meta.rgbToneCurveWritten = false;
  // These two run even for a frame without tables, because RecordComplete reads their results from
  // image_ and the smoothed factors have to keep up with the scene.
  LevelsTake(meta);
  ExposureTake(meta);
  // While the preview is too small for thumbnails, its flash stills have none either.
  if (shading && statistics.samplesPerPixel != 0) {
    // The strength is chosen before the flags below move on, since TemporalStrength takes state_
    // to describe the earlier frames.
    image_.temporalStrength = settings_.appliedStrength = TemporalStrength(meta);
    image_.genRGBToneCurve = settings_.genRGBToneCurve;
    image_.rgbToneCurveState = settings_.rgbToneCurveState;
    image_.hlg = settings_.hlg;
    ColourTake(meta);
    // The last frame's flag moves to index 1 and this frame's takes index 0. In automatic mode a
    // main flash in frame 10 thus gives strength 0 for frames 10, 11 and 12, if all of them get
    // this far.
    state_.mainFlash[1] = std::exchange(state_.mainFlash[0], meta.flash.aePhase == PHASE_MAIN_FLASH);
    state_.fromHost = meta.rawPixelInfo.FromHost();
    out.meta.gridEnable = core_->Process(image_, faces_, statistics, shading, out.meta) == 0;
  }
  // Receivers take the frame's number and exposure even from a record without tables.
  RecordComplete(meta, out.meta);
  return out.meta.gridEnable ? 0 : kFailed;
}

// A flash adds only the root of its light to the level, since the viewer is still adapted to the scene without it.
void CLTMDrvLTM51::LevelsTake(const sMetaData& meta) {
  constexpr float kFlashLevelMin = 10;
  const std::uint32_t phase = meta.flash.aePhase;
  std::uint32_t level = std::max<std::uint16_t>(meta.ae.luxMean, 1);
  // The base level follows the metering only in the finished phase and during frames 0 to 3.
  // Through a flash sequence, and in the frame after a main flash, it holds the level from before.
  if ((phase == PHASE_FINISHED && !state_.mainFlash[0]) || meta.frameNumber < kStartUpFrames) state_.baseLevel = level;

  image_.flashLit = phase == PHASE_PREFLASH_DONE || phase == PHASE_MAIN_FLASH || state_.mainFlash[0];
  if (image_.flashLit) {
    // With a base level of 100 and a sceneLux of 2600 the flash adds the root of 2500, so the
    // level is 150. A sceneLux below the base counts as nothing added and still gets the minimum
    // of 10.
    const float added = std::max(static_cast<float>(meta.awb.sceneLux) - state_.baseLevel, 0.0f);
    level = Saturate<std::uint32_t>(std::max(std::sqrt(added), kFlashLevelMin) + state_.baseLevel);
    if (meta.flashActive && meta.ae.flashRatioEnabled && meta.ae.flashValue) level = meta.ae.flashValue;
  }
  image_.sceneLevel = Saturate<std::uint16_t>(level);
  image_.baseLevel = Saturate<std::uint16_t>(state_.baseLevel);
}

std::uint16_t CLTMDrvLTM51::TemporalStrength(const sMetaData& meta) const {
  if (settings_.strengthMode == kManual) return settings_.manualStrength;
  // Process stores the result in appliedStrength, so in any other mode the last strength stays
  // frozen.
  if (settings_.strengthMode != kAutomatic) return settings_.appliedStrength;
  const bool isSlave = meta.ChannelsInSync() > 1 && !meta.prevMS;
  const bool nearFlash = meta.flash.aePhase == PHASE_MAIN_FLASH || state_.mainFlash[0] || state_.mainFlash[1];
  const bool starting = !core_->AreAllFilterBuffersInitialized() || meta.frameNumber < kStartUpFrames;
  if (meta.rawPixelInfo.FromHost() || state_.fromHost || starting || nearFlash || isSlave) return 0;
  return settings_.settle ? kDefaultStrength : settings_.strength;
}

void CLTMDrvLTM51::ExposureTake(const sMetaData& meta) {
  const sAEMetaData& ae = meta.ae;
  if (meta.flash.aePhase == PHASE_FINISHED) state_.adaptationFactor = OrUnity(FixedToFloat<8>(ae.lockedEITRatio));
  // The factor covers a twentieth of the distance to its target per frame: from 1, with a ratio of
  // 2, it goes to 1.05 and then to 1.0975. Ratios below 1 count as 1, and settling drops the
  // history.
  state_.sceneFactor = settings_.settle ? 1
                                        : kSceneFactorKeep * state_.sceneFactor +
                                              (1 - kSceneFactorKeep) * std::max(1.0f, ae.fdExposureRatio);
  const float thumbnailGain = OrUnity(meta.ltmGainRatio);
  // The thumbnail gain is divided out here and multiplied into exposureProduct below, and the HDR
  // factor goes the other way, so neither changes the product of the two results apart from
  // rounding and saturation.
  image_.exposureRatio = computeExposureRatio(&meta) / thumbnailGain;
  image_.adaptationFactor = state_.adaptationFactor;
  // Gains up to 12 give a scale of 1, and a gain of 24 gives 0.5.
  image_.brightnessScale = std::min(1.0f, kBrightnessGainMax / OrUnity(FixedToFloat<8>(ae.ispGain)));
  image_.sceneFactor = state_.sceneFactor;
  image_.exposureProduct =
      Saturate<std::uint64_t>(thumbnailGain * ae.exposure * ae.sensorDigitalGain * ae.analogGain / HdrFactor(meta));
  image_.hdr = meta.hrActive;
  image_.bracketedHdr = meta.ltmProcModeOut == kModeBracketed;
  image_.singleFrame = ae.bktValid;
  image_.exposureBias = ExposureBias(meta);
  image_.thumbnailGain = FloatToFixed<8, std::int16_t>(thumbnailGain / image_.exposureBias);
  image_.thumbnailLumaGain = FloatToFixed<8, std::int16_t>(OrUnity(meta.ltmHistogramScale));
  image_.thumbnailDoubling = meta.ltmStaticClut;
}

void CLTMDrvLTM51::ColourTake(const sMetaData& meta) {
  const sAWBMetaData& awb = meta.awb;
  // The gains for the faces and for the flash are calibrated too.
  std::ranges::copy(awb.calibratedGains, image_.gains.begin());
  std::ranges::copy(awb.skinGains, image_.targetGains.begin());
  std::ranges::transform(awb.ccm, image_.ccm.begin(), ToOnesComplement);
  image_.ccmStrength = Saturate<std::uint32_t>(awb.faceAssistStrength);
  image_.spatialCcm = awb.spatialCcm;
  image_.gamutBoundaryEnable = awb.rgbColorSpace;
  image_.slowSyncFlash = awb.flashFrame;
  // Without a slow-sync flash, flashGains and flashMap keep the values of an earlier frame, so
  // they describe this one only while slowSyncFlash is set.
  if (!image_.slowSyncFlash) return;

  std::ranges::copy(awb.flashGains, image_.flashGains.begin());
  const std::span table(meta.ae.flashFractionMap, image_.flashMap.size());
  // The lower bound of 1 keeps a table of zeros from causing a division by 0. With a flashMix of 1
  // the largest entry becomes kFlashMapUnit, and the others keep their proportion to it.
  const float largest = std::max<std::uint16_t>(std::ranges::max(table), 1);
  for (std::size_t i = 0; i < table.size(); ++i)
    image_.flashMap[i] = Saturate<std::uint16_t>(awb.flashMix * ltm::kFlashMapUnit * table[i] / largest + 0.5f);
}

void CLTMDrvLTM51::RecordComplete(const sMetaData& meta, sLTMMetaData& out) const {
  out.exposureRatioFactor = FloatToFixed<8, std::uint16_t>(image_.exposureRatio);
  out.firstRatioFactor = meta.ae.hdrExposureRatio;
  out.frameFlags = meta.ToneReport();
  out.temporalStrength = settings_.appliedStrength;
  out.digitalGainRef = OrUnity(meta.ltmReferenceGain);
  out.exposureRef = image_.exposureProduct;
  out.exposureRatioRef = image_.exposureRatio * (image_.singleFrame ? image_.brightnessScale : 1);
  out.hdrFactor = HdrFactor(meta);
  // Process clears rgbToneCurveWritten before the core runs, so both flags end up set only if the
  // core wrote the curve and its generation is switched on.
  out.rgbToneCurveValid = out.rgbToneCurveWritten &= settings_.genRGBToneCurve;
  out.sceneLevel = image_.sceneLevel;
  out.channel = meta.chIndex;
  out.hdr = image_.hdr;
  out.sequence = meta.frameNumber;
  out.reprocessed = meta.rawPixelInfo.frameOrigin == sRawPixelInfo::kOriginReprocess;
}
