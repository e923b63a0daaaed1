// The histogram scheme. The white point is the centroid of the plausible bins of the chroma histogram, with large bins
// clipped so that one big surface cannot decide alone. It is then corrected (Corrections.h), kept within the polygon
// of its light level, and followed with a dead band and a limited speed.

#include <algorithm>
#include <cmath>

#include "camfirm/drivers/Algorithm/3A/AWB/CAWBAFE.h"

using namespace awb;

namespace {

constexpr int kFirstFaceNode = 2;  // Faces pull the white point from this light level on.

// Moves `target` so that it is at most one step from `current`, unless it lies within the dead band.
void StepLimit(float& target, float current, float band, float step) {
  if (std::abs(target - current) > band) target = current + std::copysign(std::min(step, band), target - current);
}

}  // namespace

// Under flash the light level before it chooses the tuning, and it never counts as daylight.
std::uint16_t CAWBAFE::ComputeAmbientLuxLevel(std::uint16_t lux) const {
  constexpr std::uint16_t kIndoorLuxMax = 1490;
  return flashChanged_ ? std::min({ambientLux_[0], lux, kIndoorLuxMax}) : lux;
}

void CAWBAFE::ComputeChannelGainsfromHistWP() {
  relativeGains_ = plane_.GainsAt(target_);
  gains_ = relativeGains_.Fixed();
}

Polygons CAWBAFE::DaylightBlend(float share) const {
  Polygons points;
  std::ranges::transform(tuning_.polygons, tuning_.daylightPolygons, points.begin(),
                         [share](Vertex normal, Vertex day) {
                           return Vertex{Rounded<std::uint16_t>(Mix(normal.x, day.x, share)),
                                         Rounded<std::uint16_t>(Mix(normal.y, day.y, share))};
                         });
  return points;
}

bool CAWBAFE::ComputeAWBGains(std::uint16_t lux, std::uint16_t gain) {
  static constexpr sTuningCurvePoint kDaylightByEvidence = {3, {8, 16, 32}, {0, 128, 256}};
  lux = ComputeAmbientLuxLevel(lux);
  ActiveMapSelect(lux);
  float probability = 0;
  if (tuning_.photometer && !flashChanged_) {
    if (flicker_.status == AWB_FLICKER_ARTIFICIAL) flicker_.Count(-4);
    if (flicker_.status == AWB_FLICKER_DAYLIGHT) flicker_.Count(4);
    probability = calculateWeightFromTuningTable(kDaylightByEvidence, flicker_.daylight);
    estimate_.daylightBlend = flicker_.daylight / 256.0f;
  }
  Polygons points = DaylightBlend(probability);
  return !WhitePointUpdate(lux, gain, points);
}

// Returns false if the white point stays where it is.
bool CAWBAFE::WhitePointUpdate(std::uint16_t lux, std::uint16_t gain, Polygons& points) {
  ComputeAWBChromaHistogram(lux, gain);
  for (int node = 0; snow_ && node < kLuxNodesMax; ++node)
    points[node * kCorners + kTopLeft].x = points[node * kCorners + kBottomLeft].x = tuning_.snowLeftEdge[node];
  estimate_.lux = lux;
  ComputeAWBGainsCore(filtered_, points, estimate_);

  if (frameCounter_ == kSettledFrame && !flashChanged_) {
    if (tuning_.temporalCoherence) target_ = coherence_.TemporalCoherenceGainFiltering(filtered_, lux, white_, target_);
    if (!TargetLimit()) return false;
  }
  ComputeChannelGainsfromHistWP();
  WhitePointSet(target_);
  return true;
}

// The dead band is 100 K wide along x, and narrows along y as the light gets colder. Returns false if the target lies
// within it.
bool CAWBAFE::TargetLimit() {
  constexpr std::uint32_t kCctTolerance = 100;
  constexpr float kStep = 0.125f;             // Bins for each frame,
  constexpr float kReferenceRate = 30 * 256;  // at this frame rate.
  const std::uint32_t cct = Clamp(CctAt(target_), kCctMin, kCctMax);
  const float bandX =
      Clamp(target_.x - GetColorRatioXFromCCT(cct + kCctTolerance, tuning_.Illuminants()), 0.125f, 0.5f);
  const float bandY = cct <= kDefaultCct
                          ? Mix(0.5f, 0.25f, static_cast<float>(cct - kCctMin) / (kDefaultCct - kCctMin))
                          : Mix(0.25f, 0.125f, static_cast<float>(cct - kDefaultCct) / (kCctMax - kDefaultCct));
  if (std::abs(white_.x - target_.x) <= bandX && std::abs(white_.y - target_.y) <= bandY) return false;

  const float step = kStep * Clamp(kReferenceRate / std::max<int>(frameRate_, 1), 0.25f, 2);
  StepLimit(target_.x, white_.x, bandX, step);
  StepLimit(target_.y, white_.y, bandY, step);
  return true;
}

void CAWBAFE::ComputeAWBGainsCore(const Histogram& histogram, const Polygons& points, sAWBInternalParams& params) {
  Estimate(histogram, points, params, {.correctsFewStatistics = false, .tintsAtFlashChange = true});
}

void CAWBAFE::Estimate(const Histogram& histogram, const Polygons& points, sAWBInternalParams& params,
                       EstimateRules rules) {
  const std::uint16_t lux = params.lux;
  TrimHistogram(histogram, lux);
  const Histogram& trimmed = current_;
  const std::uint64_t count = RawEstimate(points, params);
  params.rawWhite = target_;

  if (!params.tooFewStatistics || lux >= tuning_.nodes.FromLast(1) || rules.correctsFewStatistics) {
    const auto smoothed = [this](float now, float before) { return Steady() ? (now + before) / 2 : now; };
    params.mixedLighting =
        smoothed(calcMixLightingScore(trimmed, activeMap_, tuning_.mixLightingX), params.mixedLighting);
    if (params.mixedLighting > 0)
      target_ = blendGrayWorldforMixLighting(trimmed, activeMap_, target_, params.mixedLighting);
    if (lux <= tuning_.nodes.FromLast(0) && count > 0 && !params.tooFewStatistics)
      ComputePriorCCMResidualTileGains(count, params.residual);

    const Point projected = ComputeProjection(lux, target_, points).point;
    float x = projected.x;
    if (!params.tooFewStatistics && (!flashChanged_ || rules.tintsAtFlashChange)) {
      params.tint = smoothed(postWPCalcTinting(trimmed, tuning_, lux, target_.x), params.tint);
      x = projected.x > target_.x ? projected.x - params.tint : std::min(projected.x, target_.x - params.tint);
    }
    target_ = {std::max(x, 1.0f), projected.y};
  }
  FaceBlend(params);
  params.finalWhite = target_;
}

// Sets the target from the trimmed histogram, and returns the mass of the bins that went into its centroid.
std::uint64_t CAWBAFE::RawEstimate(const Polygons& points, sAWBInternalParams& params) {
  constexpr std::uint64_t kClipRatio = 64;  // To the mean bin.
  const sFEStatsSize window = statistics_.mainWindowSize;
  const std::uint32_t minimum = std::max(512, (window.width / 4) * (window.height / 4) / 64);

  std::uint64_t count = 0, weighted = 0, bins = 0;
  for (int i = 0; i < kBins; ++i) {
    if (current_[i] == 0 || activeMap_[i] == 0) continue;
    count += current_[i];
    weighted += std::uint64_t{current_[i]} * activeMap_[i];
    ++bins;
  }
  const std::uint64_t clip = kClipRatio * Quotient(weighted, bins);
  Centroid plausible, whole;
  ForEachFilledBin(current_, [&](int i, int column, int row) {
    plausible.Add(std::min(std::uint64_t{current_[i]} * activeMap_[i], clip), column, row);
    whole.Add(current_[i], column, row);
  });

  params.tooFewStatistics = false;
  if (count >= minimum) {
    target_ = plausible.Get();
    params.enoughStatistics = true;
  } else if (!params.enoughStatistics || flashChanged_ || frameCounter_ != kSettledFrame) {
    target_ = whole.mass != 0 ? whole.Get() : kCentre;  // There is no earlier estimate to keep.
  } else if (const float keep = calculateWeightFromTuningTable(tuning_.lowLightBlending, brightness_);
             plausible.mass > 0 && keep < 1) {
    target_ = Mix(ComputeProjection(params.lux, plausible.Get(), points).point, white_, keep);
  } else {
    params.tooFewStatistics = true;
    target_ = white_;
    if (tuning_.unlockWhitePoint)
      target_ = calculateWPNoEnoughStats(current_, tuning_, params.lux, white_, count, minimum).value_or(white_);
  }
  return count;
}

// A cluster close to the estimate is likely the scene's grey. It corrects the tint, and may make the estimate colder,
// but not warmer. A tenth of the plausible mass gives it full weight.
void CAWBAFE::ComputePriorCCMResidualTileGains(std::uint64_t count, Point& residual) {
  const Centroid cluster = WindowCentroid(filtered_, target_, tuning_.residualWindow[0], tuning_.residualWindow[1]);
  if (cluster.mass == 0) {
    if (Steady()) target_ = Mix(target_, residual, 0.5f);
    residual = target_;
    return;
  }
  const Point centre = cluster.Get();
  residual = Steady() ? Mix(centre, residual, 0.5f) : centre;
  const Point moved = Mix(target_, residual, std::min(1.0f, 10.0f * cluster.mass / count));
  target_ = {centre.x < target_.x ? moved.x : target_.x, moved.y};
}

// In bright light, faces that imply a warmer light than the scene pull the white point towards theirs.
void CAWBAFE::FaceBlend(sAWBInternalParams& params) {
  static constexpr sTuningCurvePoint kByDistance = {3, {0, 2, 10}, {0, 64, 128}};
  static constexpr sTuningCurvePoint kByLux = {5, {400, 1500, 6400, 15000, 20000}, {0, 64, 96, 96, 64}};
  if (faces_.status != fdAWBMetaData::kModified || tuning_.spatialCcm || flashChanged_ ||
      params.lux < tuning_.nodes.lux[kFirstFaceNode])
    return;
  if (faces_.faceFrames < 2) {
    params.faceWeight = 0;
    return;
  }
  const Point face = faces_.rawWhite;
  const float weight = calculateWeightFromTuningTable(kByDistance, Rounded<std::uint32_t>(face.x - target_.x)) *
                       calculateWeightFromTuningTable(kByLux, params.lux);
  params.faceWeight = (params.faceWeight + weight) / 2;
  const Point moved = Mix(target_, face, params.faceWeight);
  target_ = {moved.x, target_.y < face.y ? moved.y : target_.y};
}
