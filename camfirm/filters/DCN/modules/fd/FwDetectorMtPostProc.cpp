#include "camfirm/filters/DCN/modules/fd/FwDetectorMtPostProc.h"

#include <algorithm>
#include <cstring>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/DIDuv/cvsrc/BmMath.h"

using fwdetector::kLogSource;
using fwdetector::Refuse;
using namespace AttentionNetworks;

bool FwDetectorMtPostProc::start(const FwDetectorMtPostProcConfig& config, const FwDetectorAdPreProcParams& params,
                                 const FwDetectorOcStorage& storage, FwDetectorMtPostProcState& state,
                                 SysPlatformId platform) {
  if (platform == 0) return Refuse("Unknown platform ID!\n");
  if (!(config.attentionLogits.high > config.attentionLogits.low))
    return Refuse("Invalid FwDetectorMtPostProc input range!\n");
  platform_ = platform;
  config_ = config;
  params_ = params;
  state_ = &state;
  setAttentionOnlineCustomization(storage);
  smoothing_.state.count = 0;
  return true;
}

bool FwDetectorMtPostProc::process(const FwDetectorMetaBuffer& attentionOut, const FwDetectorMetaBuffer& landmarkOut,
                                   std::uint32_t scoreFlags, std::uint32_t faceIndex, sCIspFwDetectorFace& face,
                                   sCIspFwDetectorADResults& results) {
  results.metaData.hasAttentionOutput = attentionOut.data != 0;
  results.metaData.hasLandmarkOutput = landmarkOut.data != 0;
  recordAttentionCheckpoint(results.metaData.checkpoint);
  results.metaData.scoreFlags = scoreFlags;
  face.detected = face;
  std::strncpy(results.detectorVersion, fwDetectorVersion(), sizeof results.detectorVersion);
  std::ranges::copy(config_.version, results.version);

  if (face.orientation == kFaceOrientationNone) {
    FFW_ERROR("Invalid face orientation (%d)!\n", face.orientation);
    return false;
  }
  if (attentionOut.tensors != params_.attentionOutputs) {
    FFW_ERROR("Unexpected number of offsets: %d!\n", attentionOut.tensors);
    return false;
  }
  Views views;
  if (!fwDetectorMetaBufferViews(attentionOut, params_.attentionOutputShapes, params_.attentionOutputs, views) ||
      !postProcessAttention(views, params_.attentionOutputs, faceIndex, face, results) ||
      !fwDetectorMetaBufferViews(landmarkOut, params_.landmarkOutputShapes, params_.landmarkOutputs, views) ||
      !postProcessLO(views, params_.landmarkOutputs, face, results))
    return false;
  setEngagementStatus(face, results);
  return true;
}

sFwDetectorCropBox FwDetectorMtPostProc::CropOf(const sFwDetectorBox& box) const {
  const float side = std::max(box.width, box.height) * kFwDetectorCropScale;
  const float left = box.x + box.width / 2 - side / 2, top = box.y + box.height / 2 - side / 2;
  const auto limit = [](float edge, std::uint32_t most) {
    return std::clamp(RoundAway(edge), 0, static_cast<std::int32_t>(most));
  };
  const std::int32_t x = limit(left, config_.imageWidth - 1), y = limit(top, config_.imageHeight - 1);
  return {static_cast<std::int16_t>(x), static_cast<std::int16_t>(y),
          static_cast<std::uint16_t>(std::max(limit(left + side, config_.imageWidth) - x, 0)),
          static_cast<std::uint16_t>(std::max(limit(top + side, config_.imageHeight) - y, 0))};
}

bool FwDetectorMtPostProc::postProcessAttention(const Views& views, std::uint32_t count, std::uint32_t faceIndex,
                                                const sCIspFwDetectorFace& face, sCIspFwDetectorADResults& results) {
  constexpr float kLenience = 0.6f;
  if (count != 1) {
    FFW_ERROR("AD: Unexpected number of network outputs: %d\n", count);
    return false;
  }
  const float threshold = attentionThreshold_ * (results.metaData.scoreFlags & kScoreLenient ? kLenience : 1);
  results.metaData.attentionThreshold = threshold;
  results.faceCount = 1;
  results.faceIndex = faceIndex;
  results.crop = CropOf(face.box);

  Scores scores;
  results.attended = 1;
  results.glasses = results.eyesClosed = 0;
  if (views[0].data) {
    scores = computeAttnGlassesEyesClosedScores(views[0], face.newTrack != 0);
    results.attended = threshold <= scores.attention;
    results.glasses = config_.glassesThreshold <= scores.glasses;
    results.eyesClosed = config_.eyesClosedThreshold <= scores.eyesClosed;
    if (IsPlatformIn(5, 18)) {
      results.attended = scores.eyesClosed < config_.eyesClosedThreshold;
      scores.attention = 1 - scores.eyesClosed;
    }
  }
  results.attentionScore = scores.attention;
  results.glassesScore = scores.glasses;
  results.eyes = {.closed = scores.eyesClosed, .reservedWord = 0, .reservedScore = 0, .gaze = -1};
  return true;
}

FwDetectorMtPostProc::Scores FwDetectorMtPostProc::computeAttnGlassesEyesClosedScores(const FwDetectorBuffer& view,
                                                                                      bool isNewTrack) {
  const auto probability = [&](eQuestion question, const Range& range) {
    constexpr std::uint32_t kFloatsPerQuestion = 16;
    float logits[2], probabilities[2];
    for (std::uint32_t answer = 0; answer < 2; ++answer) {
      logits[answer] = HasFloatOutputs() ? view.Row(0)[question * kFloatsPerQuestion + answer]
                                         : range.low + (range.high - range.low) / 255 *
                                                           (127 + *view.Row<std::int8_t>(2 * question + answer));
    }
    bmSoftmax(logits, probabilities);
    return probabilities[1];
  };
  Scores scores = {.attention = probability(kIsAttentive, config_.attentionLogits),
                   .glasses = probability(kHasGlasses, config_.glassesLogits)};
  if (HasFloatOutputs() || view.rows > 2 * kHasEyesClosed + 1)
    scores.eyesClosed = probability(kHasEyesClosed, config_.eyesClosedLogits);
  if (config_.smoothsAttention) {
    if (isNewTrack) smoothing_.state.count = 0;
    scores.attention = smoothing_.filter(scores.attention);
  }
  return scores;
}

void FwDetectorMtPostProc::setEngagementStatus(const sCIspFwDetectorFace& face,
                                               sCIspFwDetectorADResults& results) const {
  const bool retry = results.metaData.scoreFlags & kScoreRetry;
  const bool isEarly = IsPlatformIn(5, 18), isLate = IsPlatformIn(1, 4) || IsPlatformIn(19, 22);
  const bool isStrict = retry && (isEarly || isLate);
  const float nearest = isStrict ? 250 : 200;
  const float farthest = isStrict ? 500 : isLate ? 650 : 600;
  std::uint32_t status = face.selected ? 0u : kVukNoFace;
  if (face.distance < nearest) {
    status |= kVukTooClose;
  } else if (face.distance > farthest) {
    status |= kVukTooFar;
  }
  if (isLate && face.orientation != kFaceUpright) status |= kVukPoseOutOfRange;
  if (!results.attended) status |= kVukNotAttentive;

  const float lowest = isEarly || retry ? -45 : -55;
  const bool faces = face.pose[1] >= -25 && face.pose[1] <= 25 && face.pose[0] >= lowest && face.pose[0] <= 5;
  if (!faces) {
    status |= kVukPoseOutOfRange;
    if (isEarly && !(results.metaData.scoreFlags & kScoreLenient)) results.attended = 0;
  }
  if (results.occluded) status |= kVukFaceOccluded;

  results.attentionStatus = status;
  results.uxStatus = 0;
  results.engaged = (status & (retry ? ~0u : ~std::uint32_t{kVukFaceOccluded})) == 0;
}
