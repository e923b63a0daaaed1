/*
 * Turns the clipping found in each colour into small steps of the HDR exposure ratio or of the
 * exposure bias. BuildEndHist stores the counts, and Process scores them, so a frame's histogram
 * must be counted before its Process call or the previous counts are scored again. Scores outside
 * the target band become votes in `direction_`, and enough votes cause one step and are then
 * cleared. A manual value or a hold bypasses the scoring. Process clears its one-frame flags last,
 * since the searches read them.
 */
#include "camfirm/drivers/Algorithm/3A/CAEHdrExposureRatio.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <numeric>

#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/drivers/Algorithm/3A/ToneCurveProperties.h"

namespace {

using Output = sAEHDRExposureOutputMeta;

constexpr float kRatioMax = 8, kManualMax = 7.5f, kMinBias = 1, kMaxBias = 4;
// The steps multiply, so going from 1 to 8 takes 106 steps up, and returning takes 207 steps down.
constexpr float kStepUp = 1.02f, kStepDown = 0.99f;
constexpr std::uint32_t kDimLux = 500, kBrightLux = 1000;

// Eighths of a stop.
constexpr float kBiasLadder[] = {1.0f,    1.0905f, 1.1892f, 1.2968f, 1.4142f, 1.5422f, 1.6818f, 1.834f, 2.0f,
                                 2.181f,  2.3784f, 2.5937f, 2.8284f, 3.0844f, 3.3636f, 3.668f,  4.0f,   4.362f,
                                 4.7568f, 5.1874f, 5.6569f, 6.1688f, 6.7272f, 7.336f,  8.0f};

// Returns the highest level up to `from` that the curve keeps below `threshold` / 255, or 0.
std::uint32_t LastLevelBelow(const sToneCurveMetaData& curve, std::uint32_t threshold, std::uint32_t from) {
  while (from > 0 && curve.curve[from] * 255u >= threshold * UINT16_MAX) --from;
  return from;
}

// An empty or reversed range counts 0. The reversed case occurs when both clipping levels
// coincide.
float CountIn(const std::uint32_t* histogram, std::uint32_t first, std::uint32_t end) {
  return first < end ? std::accumulate(histogram + first, histogram + end, 0.0f) : 0;
}

}  // namespace

// With 0 as the last value, the first report counts as changed, because a ratio or bias of 1 is
// already 256. Settings made through properties are kept.
void CAEHdrExposureRatio::Initialize() {
  lastValue_ = 0;
  resetFilter_ = first_ = true;
}

void CAEHdrExposureRatio::BuildEndHist(const sRGBHistStats* stats, const sToneCurveMetaData* curve) {
  constexpr std::uint32_t kBins = sRGBHistStats::kBins;
  // The search starts at kBins itself, so the curve needs one point more than the histogram has
  // bins. A threshold of 254 finds the highest level whose 16-bit curve value is below 254 * 257 =
  // 65278.
  const std::uint32_t clip = LastLevelBelow(*curve, model_.clipThreshold, kBins);
  // Starting from `clip` ensures that `near` never exceeds it. If `clip` is 0, the end of the near
  // range is set to 0 below, since subtracting 1 would wrap.
  const std::uint32_t near = LastLevelBelow(*curve, model_.clipThreshold - 1, clip);
  Clipping* counts = counts_;
  for (const std::uint32_t* histogram : {stats->red, stats->green, stats->blue})
    *counts++ = {CountIn(histogram, near, clip ? clip - 1 : 0), CountIn(histogram, clip, kBins)};
}

// Drops the votes and the filter history, so that evidence from before a forced value cannot move
// it. The next score is then taken whole, not averaged with the 0 set here.
void CAEHdrExposureRatio::Restart() {
  filteredScore_ = 0;
  direction_ = 0;
  resetFilter_ = true;
}

bool CAEHdrExposureRatio::TakesManualValue(const sMetaData& frame) const {
  return manualRequest_ && frame.rawPixelInfo.frameOrigin != sRawPixelInfo::kOriginReprocess;
}

void CAEHdrExposureRatio::ScoreUpdate(const sMetaData& frame) {
  const sRectSize& size = frame.fsclOutSize;
  // An empty size would divide by zero. The filter and the votes stay as they were.
  if (size.width == 0 || size.height == 0) return;
  // The root lifts small areas: a share of 1/10000 counts as 0.1, and a full frame as 1.
  const auto feature = [&](float count) { return std::pow(count / size.width / size.height, 0.25f); };
  float score = model_.constant;
  for (std::size_t colour = 0; colour < std::size(counts_); ++colour)
    score += model_.weights[colour].near * feature(counts_[colour].near) +
             model_.weights[colour].clipped * feature(counts_[colour].clipped);

  filteredScore_ = resetFilter_ ? score : score * (1 - model_.alpha) + model_.alpha * filteredScore_;
  resetFilter_ = false;
  // With a target of 0.36 and factors of 1.1 and 1.2, scores from 0.396 vote up and those up to
  // 0.3 vote down, while scores between leave the votes alone. Capping at the thresholds stops a
  // long run from delaying a later reversal.
  if (filteredScore_ >= model_.target * model_.upFactor)
    direction_ = std::min<int>(direction_ + 1, upThreshold_);
  else if (filteredScore_ <= model_.target / model_.downFactor)
    direction_ = std::max<int>(direction_ - 1, -downThreshold_);
}

// A high ratio needs light, since the short exposure is noisy.
float CAEHdrExposureRatio::RatioLimit(std::uint32_t lux) const {
  // Between the two levels the limit rises linearly: 750 lux with ratios from 1 to 8 gives 4.5.
  // Testing against kDimLux first also keeps the unsigned subtraction from wrapping.
  if (lux >= kBrightLux) return maxRatio_;
  return lux > kDimLux ? minRatio_ + (lux - kDimLux) * (maxRatio_ - minRatio_) / (kBrightLux - kDimLux) : minRatio_;
}

void CAEHdrExposureRatio::ValueReport(float value, Output& out) {
  out.value = FloatToFixed<8, std::uint16_t>(value);
  // Compares the rounded 8-bit fractions, so a change too small to reach the output is not
  // reported.
  out.changed = out.value != lastValue_;
  lastValue_ = out.value;
}

void CAEHdrExposureRatio::RatioSearch(const sMetaData& frame, Output& out) {
  const float applied = Clamp(FixedToFloat<8>(frame.ae.hdrExposureRatio), minRatio_, maxRatio_);
  if (first_) ratio_ = applied;
  // The search stays within two steps of what the sensor has applied.
  const bool tooFarAhead = ratio_ > applied * kStepUp * kStepUp;

  // Equal limits pin the ratio and take precedence over a manual value.
  if (minRatio_ == maxRatio_ || TakesManualValue(frame)) {
    ratio_ = minRatio_ == maxRatio_ ? maxRatio_ : manualValue_;
    Restart();
  } else if (!hold_) {
    ScoreUpdate(frame);
    const float limit = RatioLimit(frame.ae.luxMean);
    // A fall needs stable exposure or a gain at its cap, but a ratio above the light limit falls
    // regardless.
    const bool mayFall = frame.ae.isStable || frame.ae.gainAtCap;
    // While the sensor lags behind, the votes remain, so the step can follow as soon as it catches
    // up.
    if (!tooFarAhead && ratio_ < limit && direction_ >= upThreshold_) {
      ratio_ = std::min(limit, kStepUp * ratio_);
      direction_ = 0;
    } else if (ratio_ > limit || (mayFall && direction_ <= -downThreshold_ && ratio_ > minRatio_)) {
      ratio_ = std::max(minRatio_, kStepDown * ratio_);
      direction_ = 0;
    }
  }
  out.kind = Output::kRatio;
  ValueReport(ratio_, out);
  // Keeps the change flagged while the sensor lags, even if the value itself is the same as last
  // time.
  out.changed |= tooFarAhead;
}

void CAEHdrExposureRatio::BiasSearch(const sMetaData& frame, Output& out) {
  // Replaces the whole model, including the clip threshold that the next BuildEndHist uses. With
  // `alpha` at 0 each score counts in full, without memory.
  model_ = {
      {{-0.45963f, 0.3119f}, {-0.062908f, 0.87485f}, {-0.18034f, 0.26814f}}, -0.029948f, 0.35f, 0, 1.03f, 1.03f, 253};
  if (first_) bias_ = Clamp(FixedToFloat<8>(frame.ae.exposureBias), kMinBias, kMaxBias);

  if (TakesManualValue(frame)) {
    bias_ = manualValue_;
    Restart();
  } else if (!hold_) {
    ScoreUpdate(frame);
    const int step = direction_ >= upThreshold_ && bias_ < kMaxBias      ? 1
                     : direction_ <= -downThreshold_ && bias_ > kMinBias ? -1
                                                                         : 0;
    // One test covers both ends of the ladder: index 0 with step -1 becomes a huge unsigned number
    // and fails it too.
    if (step != 0 && static_cast<std::size_t>(ladderIndex_ + step) < std::size(kBiasLadder)) {
      ladderIndex_ += step;
      bias_ = kBiasLadder[ladderIndex_];
      direction_ = 0;
    }
  }
  out.kind = Output::kBias;
  ValueReport(bias_, out);
}

int CAEHdrExposureRatio::Process(const sMetaData* frame, Output* out) {
  if (searchMode_ == Output::kRatio) RatioSearch(*frame, *out);
  if (searchMode_ == Output::kBias) BiasSearch(*frame, *out);
  // A frame that applies a manual value does not count as held, even during a hold.
  out->held = hold_ && !manualRequest_;
  out->alpha = FloatToFixed<8, std::uint16_t>(model_.alpha);
  out->filteredScore = FloatToFixed<8, std::uint16_t>(filteredScore_);
  out->target = FloatToFixed<8, std::uint16_t>(model_.target);
  // A manual request lasts for one frame. Afterwards the search goes on from that value, unless it
  // is on hold.
  first_ = manualRequest_ = false;
  return 0;
}

void CAEHdrExposureRatio::PropertyWrite(std::uint32_t id, std::uint32_t value) {
  // Ratios, weights and targets arrive with 8 fractional bits, so 512 means 2. The thresholds
  // below use the raw integer.
  const float real = FixedToFloat<8>(value);
  switch (id) {
    case TONE_CURVE_PROPERTY_HOLD:
    case TONE_CURVE_PROPERTY_RELEASE:
      hold_ = id == TONE_CURVE_PROPERTY_HOLD;
      break;
    case TONE_CURVE_PROPERTY_MANUAL_UNITY:
    case TONE_CURVE_PROPERTY_MANUAL_VALUE:
      manualRequest_ = true;
      manualValue_ = id == TONE_CURVE_PROPERTY_MANUAL_UNITY ? 1 : Clamp(real, 1, kManualMax);
      break;
    case TONE_CURVE_PROPERTY_UP_THRESHOLD:
      upThreshold_ = Saturate<std::int16_t>(value);
      break;
    case TONE_CURVE_PROPERTY_DOWN_THRESHOLD:
      downThreshold_ = Saturate<std::int16_t>(value);
      break;
    case TONE_CURVE_PROPERTY_MIN_RATIO:
      // Each limit is clamped against the other, which keeps the minimum from passing the maximum.
      // To move from 1..2 to 3..4, write the maximum first, or the minimum stops at 2.
      minRatio_ = Clamp(real, 1, maxRatio_);
      break;
    case TONE_CURVE_PROPERTY_MAX_RATIO:
      maxRatio_ = Clamp(real, minRatio_, kRatioMax);
      break;
    case TONE_CURVE_PROPERTY_ALPHA:
      model_.alpha = std::min(real, 1.0f);
      break;
    case TONE_CURVE_PROPERTY_TARGET:
      model_.target = std::min(real, 1.0f);
      break;
    case TONE_CURVE_PROPERTY_SEARCH_MODE:
      searchMode_ = value;
      break;
  }
}

void CAEHdrExposureRatio::PropertyRead(std::uint32_t id, std::uint32_t* value) const {
  if (id == TONE_CURVE_PROPERTY_RATIO) *value = FloatToFixed<8, std::uint32_t>(ratio_);
}
