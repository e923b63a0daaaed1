#include "camfirm/filters/DCN/modules/fd/FwDetectorUxFeedbackProc.h"

#include <algorithm>

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/DCN/modules/fd/FwDetectorGeometry.h"
#include "camfirm/filters/DIDuv/cvsrc/BmMath.h"

using fwdetector::kLogSource;

namespace {

constexpr std::uint64_t kDepthTicksMax = 600'000;     // 100 ms of the ISP's time code.
constexpr std::uint64_t kMemoryTicksMax = 3'000'000;  // 500 ms.

enum eUxStatus : std::uint32_t { kUxNone = 0, kUxTooClose = 2, kUxTooFar = 4, kUxCovered = 64, kUxTurnFace = 1024 };

bool IsBetween(float value, float low, float high) { return value > low && value < high; }

}  // namespace

bool FwDetectorUxFeedbackProc::start(const FwDetectorUxFeedbackProcConfig& config, bool singleFrame,
                                     SysPlatformId platform) {
  const char* reason = platform == 0                                       ? "Unknown platform ID!\n"
                       : config.imageWidth == 0 || config.imageHeight == 0 ? "Invalid original image width or height!\n"
                       : config.depthMax < config.depthMin                 ? "Invalid depth value range!\n"
                                                                           : nullptr;
  if (reason) {
    FFW_ERROR("%s", reason);
    return false;
  }
  config_ = config;
  singleFrame_ = singleFrame;
  return true;
}

void FwDetectorUxFeedbackProc::process(const FwDetectorBuffer& depth, std::uint64_t depthTime, std::uint64_t now,
                                       eFwDetectorFpdStatus fpdStatus, const sCIspFwDetectorFace& face,
                                       const sCIspFwDetectorOdResults& objects, sCIspFwDetectorADResults& results) {
  sCIspFwDetectorUxFeedbackMetaData& report = results.uxMetaData;
  report = {.singleFrame = singleFrame_,
            .minValidFraction = config_.minValidFraction,
            .distance = -1,
            .depthTimeCode = {},
            .timeCode = {},
            .fpdStatus = fpdStatus,
            .checkpoint = {.trackValid = trackValid_,
                           .previousFace = previousFace_,
                           .lastDepthTime = {},
                           .distance = smoothing_.state,
                           .lastDistance = lastDistance_,
                           .lastFpdStatus = lastFpdStatus_,
                           .lastDistanceTime = {},
                           .lastFpdTime = {}}};
  report.depthTimeCode = depthTime;
  report.timeCode = now;
  report.checkpoint.lastDepthTime = lastDepthTime_;
  report.checkpoint.lastDistanceTime = lastDistanceTime_;
  report.checkpoint.lastFpdTime = lastFpdTime_;

  if (singleFrame_ || now - lastDistanceTime_ > kMemoryTicksMax) lastDistance_ = -1;
  if (singleFrame_ || now - lastFpdTime_ > kMemoryTicksMax) lastFpdStatus_ = kFpdUnknown;
  if (fpdStatus != kFpdUnknown) {
    lastFpdStatus_ = fpdStatus;
    lastFpdTime_ = now;
  }

  if (!face.selected || results.faceCount == 0) {
    trackValid_ = false;
    lastDepthTime_ = 0;
    smoothing_.state.count = 0;
  } else if (depth.data && depth.Bytes() != 0 && now - depthTime <= kDepthTicksMax) {
    lastDistance_ = computeDepthDistance(depth, face.box);
    if (lastDistance_ > 0 && !singleFrame_) lastDistance_ = distanceTrack(lastDistance_, depthTime, face);
    lastDistanceTime_ = now;
    report.distance = lastDistance_;
  }

  if (lastFpdStatus_ == kFpdFailed) results.attentionStatus |= kVukDepthFailed;
  if (lastDistance_ == 0) results.attentionStatus |= kVukDepthObstructed;
  if (!face.selected && objects.found) results.attentionStatus |= kVukCameraObstructed;
  if (results.attentionStatus & (kVukDepthFailed | kVukDepthObstructed)) results.engaged = 0;
  results.uxStatus = uxStatus(face, objects, results, lastDistance_);
}

// Smooths the distance for as long as the depth maps show the same face.
float FwDetectorUxFeedbackProc::distanceTrack(float distance, std::uint64_t depthTime,
                                              const sFwDetectorFaceHead& face) {
  const bool continues = trackValid_ && depthTime - lastDepthTime_ <= kDepthTicksMax &&
                         fwDetectorBoxesOverlap(previousFace_.box, face.box);
  if (!continues) smoothing_.state.count = 0;
  trackValid_ = true;
  previousFace_ = face;
  lastDepthTime_ = depthTime;
  return smoothing_.filter(distance);
}

std::uint32_t FwDetectorUxFeedbackProc::uxStatus(const sCIspFwDetectorFace& face,
                                                 const sCIspFwDetectorOdResults& objects,
                                                 const sCIspFwDetectorADResults& results, float distance) {
  constexpr float kClosest = 200, kFarthest = 600;
  if (results.attentionStatus & (kVukDepthFailed | kVukDepthObstructed) || (!face.selected && objects.found))
    return kUxCovered;
  if (distance > 0 && distance < kClosest) return kUxTooClose;
  if (!face.selected) return kUxNone;
  if (face.distance > kFarthest) return kUxTooFar;
  if (!(results.attentionStatus & kVukPoseOutOfRange) || results.eyesClosed) return kUxNone;

  // The face is turned away by so little that a hint can help.
  const float a = face.pose[0], b = face.pose[1];
  const bool isNearlyRight = ((IsBetween(a, -70, -45) || IsBetween(a, 5, 20)) && IsBetween(b, -50, 50)) ||
                             ((IsBetween(b, -50, -25) || IsBetween(b, 25, 50)) && IsBetween(a, -60, 20));
  return isNearlyRight ? kUxTurnFace : kUxNone;
}

float FwDetectorUxFeedbackProc::computeDepthDistance(const FwDetectorBuffer& depth, const sFwDetectorBox& face) {
  constexpr float kBorder = 0.3578125f;  // Of the box, on each side.
  constexpr int kFraction = 3;           // Bits of a depth value.
  const float scaleX = static_cast<float>(depth.cols) / config_.imageWidth;
  const float scaleY = static_cast<float>(depth.rows) / config_.imageHeight;
  const float left = (face.x + kBorder * face.width) * scaleX, top = (face.y + kBorder * face.height) * scaleY;
  const float stepX = (1 - 2 * kBorder) * face.width * scaleX / (kGrid - 1);
  const float stepY = (1 - 2 * kBorder) * face.height * scaleY / (kGrid - 1);

  std::uint32_t count = 0;
  for (std::uint32_t row = 0; row < kGrid; ++row) {
    const float y = top + row * stepY;
    if (!(y >= 0 && y < depth.rows)) continue;
    const auto* line = depth.Row<const std::uint16_t>(static_cast<std::uint32_t>(y));
    for (std::uint32_t column = 0; column < kGrid; ++column) {
      const float x = left + column * stepX;
      if (!(x >= 0 && x < depth.cols)) continue;
      const auto value = static_cast<std::uint16_t>(line[static_cast<std::uint32_t>(x)] >> kFraction);
      if (value >= config_.depthMin && value <= config_.depthMax) samples_[count++] = value;
    }
  }
  if (count == 0 || count < config_.minValidFraction * kGrid * kGrid) return 0;
  bmSort(std::span(samples_, count), [](std::uint16_t a, std::uint16_t b) { return a > b; });
  return count % 2 ? samples_[count / 2] : (samples_[count / 2 - 1] + samples_[count / 2]) / 2.0f;
}
