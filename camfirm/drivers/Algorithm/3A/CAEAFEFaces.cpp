// Gathers what metering by faces needs from the detectors and the scene classifier, and reports to the host what came
// of it.

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/Algorithm/3A/CAEAFE.h"
#include "camfirm/drivers/Algorithm/3A/Q8Curve.h"
#include "camfirm/protocol/CameraChannels.h"
#include "camfirm/service/CClassifierService.h"
#include "camfirm/service/CROIService.h"

using namespace AE;

namespace {

// In dim light the scene's target is lower, and the faces' with it.
constexpr std::array<std::uint16_t, 3> kTargetLux = {15, 30, 60};
// One entry for each lux value above; fdAE interpolates between them.
constexpr std::array<std::uint16_t, 3> kTargetBase = {92, 140, 184};
constexpr std::int16_t kFaceTarget = 225;

constexpr std::uint32_t kBodyAgeMax = 7;  // Frames.
constexpr float kStageEntryConfidence = 0.172f;
// Lower than the entry threshold, so that a stage once found is not dropped at the first dip: a
// confidence of 0.1 keeps an active stage but does not start one.
constexpr float kStageExitConfidence = 0.055f;

// The host section's `faceMetering`.
struct FaceReport {
  // The host reads this struct as raw words, so the order of the fields is part of the interface.
  // The assertion in ReportFacesToHost checks the size alone and would not notice two fields of
  // equal size trading places.
  sNonFilterParameters unsmoothed;
  sBodyDebug measured;
  std::uint32_t faceState;
  std::uint32_t faceWeightSmoothed;
  std::uint32_t stageAllowed;
  std::uint32_t stageActive;
  std::int32_t stageAverage;
  std::int32_t stageWeight;
  std::int32_t stageCount;
  float classConfidence;
  std::uint32_t classFrame;
  std::uint32_t bodyFrame;
  sCIspFDRect faces[8] = {};
};

// From the cropped frame to the statistics, 16.16.
std::uint32_t ScaleX(const _FE_3A_Stats_Tq11& stats) { return ShiftRight(stats.scaleX, stats.decimationShiftX); }
std::uint32_t ScaleY(const _FE_3A_Stats_Tq11& stats) { return ShiftRight(stats.scaleY, stats.decimationShiftY); }

}  // namespace

// Stores the detector's result in its own image coordinates; ScaleFaces converts it for each
// frame.
void CAEAFE::SetFaceData(const sCIspFDProcDescr* descr, const sCIspFDProcFaceDescr* faces, sCIspMetaDataSharedAE*) {
  // A face that the detector loses under the preflash is still there.
  if (flash.preflashMetering) {
    // While the preflash is metered the held count can just grow: with 2 held, a report of 1 is
    // dropped whole and one of 3 replaces the descriptor and the count.
    if (descr->faceCount < face.fdFaceCountHold) return;
    face.fdFaceCountHold = descr->faceCount;
  }
  if (!face.fdAEBlock) return;
  FaceBlock& block = *face.fdAEBlock;
  block.fdFaceDescr = *descr;
  // The descriptor is already stored at this point, so a report without faces ends metering by
  // faces. The image size and the rectangles of the last report stay as they were.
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

sCIspFDRect CAEAFE::StatsWindow() const {
  if (!frame.curStats) return {};
  const _FE_3A_Stats_Tq11& stats = *frame.curStats;
  return {stats.tileRegionX, stats.tileRegionY, stats.tileRegionWidth, stats.tileRegionHeight};
}

// Converts the last faces to pixels of this frame's statistics.
std::span<const sCIspFDRect> CAEAFE::ScaleFaces() {
  // The detector's rectangles are kept and converted anew each time, because the window and scale
  // of the statistics can change from frame to frame. The span points into face.fdFaceRects, which
  // the next call overwrites and ReportFacesToHost reads later.
  if (!frame.curStats) return {};
  const std::int64_t scaleX = ScaleX(*frame.curStats), scaleY = ScaleY(*frame.curStats);
  // Clamps to 16 bits before and after the scaling. A scale of 32768 is one half in 16.16, so 1000
  // pixels become 500.
  const auto scaled = [](std::int64_t pixels, std::int64_t scale) {
    return Saturate<std::uint16_t>(Saturate<std::uint16_t>(pixels) * scale >> 16);
  };
  for (std::uint32_t i = 0; i < face.Count(); ++i) {
    const sCIspFDRect& raw = face.fdAEBlock->fdFaceRectsRaw[i];
    face.fdFaceRects[i] = {scaled(raw.x, scaleX), scaled(raw.y, scaleY), scaled(raw.width, scaleX),
                           scaled(raw.height, scaleY)};
  }
  return {face.fdFaceRects, face.Count()};
}

// Returns null unless the detector has found a body within the last few frames.
const _sROIInfoNode* CAEAFE::RecentBody(const sMetaData& meta) {
  // The caller must have checked that the block exists, as fdAE does. The result points into the
  // block and holds until the next call.
  FaceBlock& block = *face.fdAEBlock;
  if (!CROIService::instance || CROIService::instance->GetLatest(ROI_BODIES, &block.body, meta.chIndex) != 0)
    return nullptr;
  // Noted even if the body turns out to be too old or the list is empty, so that the host's report
  // shows the frame of the last answer.
  block.fdRoiFrame = block.body.frameNumber;
  return meta.frameNumber - block.body.frameNumber <= kBodyAgeMax && block.body.count != 0 ? &block.body : nullptr;
}

// Returns true if the host's scene classifier takes this for a stage.
bool CAEAFE::DetectStage(const sMetaData& meta) {
  const sCAEFDExposureState& state = face.fdAEBlock->state;
  float smallest, largest, confidence = 0;
  bool isNew = false;
  CClassifierService* classifier = CClassifierService::instance;
  const bool isKnown =
      classifier && classifier->GetSceneClassConfidenceforAE(meta.chIndex, &smallest, &largest, &confidence, &isNew);
  // A classification can serve several frames, so the frame counter is noted just when a new one
  // arrives.
  if (isNew) face.fdClassFrame = state.frameCounter;
  // fdAE passes this flag on to the exposure computation, so DetectStage has to run before that.
  // Without an answer from the classifier the confidence is not looked at.
  face.stageDetectAllowed = isKnown && IsInRearPair(meta.chIndex) && face.stageDetectEnable;
  if (!face.stageDetectAllowed) return false;
  face.fdClassConfidence = confidence;
  // stageActive is the outcome of the previous computation and selects which of the two thresholds
  // applies.
  return confidence > (state.stageActive ? kStageExitConfidence : kStageEntryConfidence);
}

// Returns the target, and in `brightness` the metered value to hold against it. Without the face
// block or statistics it falls back to the weighted mean of the tiles and leaves the target as
// given.
std::uint32_t CAEAFE::fdAE(bool noClamp, std::uint32_t* brightness, std::uint32_t targetBrightness) {
  if (!face.fdAEBlock || !frame.curStats) {
    *brightness = ComputedWeightedSum(metering.tileBrightness, metering.tileWeights);
    return targetBrightness;
  }
  FaceBlock& block = *face.fdAEBlock;
  const sMetaData& meta = *frame.curMetaData;
  const _FE_3A_Stats_Tq11& stats = *frame.curStats;
  const auto lux = static_cast<std::uint16_t>(metering.luxMean);
  const auto base = static_cast<std::int16_t>(OnQ8Curve(kTargetLux, kTargetBase, lux));
  block.params.sceneTargetBase = base;
  // Below 60 lux a face aims at seven quarters of the scene's base, up to the normal face target.
  // At 15 lux that is 92 + 69 = 161; at 30 lux 140 + 105 = 245 is cut to 225.
  block.params.faceTarget =
      metering.luxMean < kTargetLux.back() ? std::min<int>(kFaceTarget, base + base * 3 / 4) : kFaceTarget;

  // A bracket's faces are not where, or as bright as, the detector saw them.
  const std::span<const sCIspFDRect> faces = ScaleFaces().first(meta.ae.bktValid ? 0 : face.Count());
  const bool isFlash = flash.preflashMetering || flash.manualFlashOverride, isStage = DetectStage(meta);
  const sCIspFDRect thumbnailWindow = {stats.thumbnailX, stats.thumbnailY, stats.thumbnailRegion.width,
                                       stats.thumbnailRegion.height};
  // The exchange clears the restart request as it is read, so the history is dropped for one
  // computation. The previous percentile ratio comes from the last call and is stored again below
  // for the next.
  computeExposureParameters(
      {.tiles = metering.tileBrightness,
       .tileWeights = metering.tileWeights,
       .histogram = frame.lumaHistogram,
       .faces = faces,
       .statsWindow = StatsWindow(),
       .thumbnail = {frame.thumbnail, frame.thumbnailChannels},
       .body = RecentBody(meta),
       .thumbnailGeometry = {thumbnailWindow, ScaleX(stats), ScaleY(stats), meta.chIndex, meta.frontEndStatistics != 0},
       .lux = lux,
       .previousPercentileRatio = face.fdPctRatio,
       .weightMultiplier = face.fdWeightMultiplier,
       .reset = std::exchange(face.restart, false),
       .noClamp = noClamp,
       .emphasiseBrightTiles = flash.preflashMetering,
       .noSmoothing = isFlash,
       .bodyDetection = face.bodyDetectionEnable,
       .stageEnabled = face.stageDetectAllowed,
       .stageDetected = isStage},
      block, face.results);
  face.fdStageActive = block.state.stageActive;
  face.fdPctRatio = block.debug.percentileRatio;

  FaceResults& results = face.results;
  // The smoothed results carry earlier frames with other lighting, so under the flash the
  // unsmoothed ones are used and no exposure ratio is applied.
  if (isFlash) results.fdExposureRatio = 1;
  *brightness = isFlash ? results.fdNonFilter.brightness : results.brightness;
  const std::uint32_t aim = isFlash ? results.fdNonFilter.target : results.target;
  // In the low-light context the faces may lower the target but not raise it. Without this, the
  // base computed from the lux above could exceed the low-light target.
  return contextSwitch.csConfig == CONTEXT_LOW_LIGHT ? std::min(aim, targetBrightness) : aim;
}

void CAEAFE::EstimateMotion() {
  Displacement motion;
  if (!face.fdAEBlock ||
      !computeMotionParameters({frame.thumbnail, frame.thumbnailChannels}, face.fdAEBlock->state, motion))
    return;
  // Stored in 8.8, so a displacement of 1.5 becomes 384. If no motion could be computed, the last
  // values stay.
  face.motion[0] = Saturate<std::int16_t>(motion.x * 256 + 0.5f);
  face.motion[1] = Saturate<std::int16_t>(motion.y * 256 + 0.5f);
}

void CAEAFE::ReportFacesToHost(sCIspMetaDataSharedAE& host) const {
  host.motion[0] = face.motion[0] * 2;
  // Multiplies before dividing, since 64 / 24 alone would be cut to 2 in integers: a value of 10
  // gives 640 / 24 = 26.
  host.motion[1] = face.motion[1] * 64 / 24;
  if (!face.fdAEBlock) return;
  const FaceBlock& block = *face.fdAEBlock;
  const FaceResults& results = face.results;
  std::ranges::copy(block.debug.Words(), host.faceDebug);
  host.meteredFaces = block.fdFaceDescr.faceCount;

  FaceReport report = {.unsmoothed = results.fdNonFilter,
                       .measured = block.bodyDebug,
                       .faceState = block.state.faceState,
                       .faceWeightSmoothed = block.state.faceWeightSmoothed,
                       .stageAllowed = face.stageDetectAllowed,
                       .stageActive = face.fdStageActive,
                       .stageAverage = results.fdStageAverage,
                       .stageWeight = results.fdStageWeight,
                       .stageCount = results.fdStageCount,
                       .classConfidence = face.fdClassConfidence,
                       .classFrame = face.fdClassFrame,
                       .bodyFrame = block.fdRoiFrame};
  // The host has room for eight faces; further ones are left out, and unused places stay zero.
  std::copy_n(face.fdFaceRects, std::min<std::size_t>(face.Count(), std::size(report.faces)), report.faces);
  static_assert(sizeof report == sizeof host.faceMetering);
  std::memcpy(host.faceMetering, &report, sizeof report);
}
