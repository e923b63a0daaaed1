#include "camfirm/filters/Algorithm/3A/Focus/FocusHint.h"

#include <algorithm>
#include <cmath>
#include <new>
#include <numbers>
#include <numeric>
#include <utility>

#include "camfirm/bases/sCIspCmdVorteChAFFocusNow.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/Algorithm/3A/Focus/CAFAFE.h"
#include "camfirm/drivers/Algorithm/3A/Focus/FrameReadings.h"
#include "camfirm/drivers/Algorithm/3A/Focus/WindowSums.h"
#include "camfirm/protocol/CameraChannels.h"

namespace af {
namespace {

// Fifteen windows are a grid of five by three.
constexpr std::uint8_t kGridWeights[] = {2, 8, 16, 8, 2, 4, 16, 16, 16, 4, 2, 8, 16, 8, 2};
constexpr std::uint32_t kRecentFrames = 3, kShakeFrames = 20;
constexpr std::uint32_t kUnsteadyFramesMax = 60;
constexpr std::uint32_t kRepeatsMax = 2;
constexpr std::uint32_t kLatchedFramesRequired = 10;

// The squared gravity of a device at rest, 0.85 to 1.15 g, and the share of it along the lens when that is not upright.
constexpr float kRestingMin = 0.7225f, kRestingMax = 1.3225f, kFlatShare = 0.81f;

// The lower bound of a band that no score can lie in. It tells the host why.
enum eInvalidBand : std::int64_t { kShaking = 1, kMoved = 2, kTiltedDuringScan = 3 };

template <typename T>
void Push(T (&history)[kHintSamples], std::type_identity_t<T> newest) {
  std::shift_right(history, history + kHintSamples, 1);
  history[0] = newest;
}

template <typename T>
T Mean(const T (&history)[kHintSamples]) {
  return std::accumulate(history, history + kHintSamples, T{}) / kHintSamples;
}

template <typename T, typename Bound>
void SpreadMeasure(HintSeries<T, Bound>& series, std::uint32_t window) {
  const T mean = series.bandMean[window] = Mean(series.history[window]);
  std::conditional_t<std::is_same_v<T, float>, float, double> squares = 0;
  for (T sample : series.history[window]) {
    const decltype(squares) deviation = sample > mean ? sample - mean : mean - sample;
    squares += deviation * deviation;
  }
  series.bandSd[window] = static_cast<T>(std::sqrt(squares / (kHintSamples - 1)));
}

template <typename T, typename Bound>
void MeansOf(HintSeries<T, Bound>& series, std::uint32_t windows) {
  for (std::uint32_t k = 0; k < windows; ++k)
    series.prevMean[k] = std::exchange(series.mean[k], Mean(series.history[k]));
}

template <typename T, typename Bound>
bool IsSteady(const HintSeries<T, Bound>& series, std::uint32_t window, double percent) {
  const double mean = series.mean[window], previous = series.prevMean[window];
  return std::abs(mean - previous) <= previous * percent / 100;
}

// The band is widened by `factor` at both ends.
template <typename T, typename Bound>
bool IsOutside(const HintSeries<T, Bound>& series, std::uint32_t window, double factor) {
  double low = series.low[window] / factor, high = series.high[window] * factor;
  if constexpr (std::is_integral_v<T>) low = std::trunc(low);
  const auto mean = static_cast<double>(series.mean[window]);
  return mean < low || mean > high;
}

template <typename T, typename Bound>
void StableCount(HintSeries<T, Bound>& series, std::uint64_t total, std::uint64_t deciding) {
  series.stableFrames = total == 0 || series.weightSteady > deciding ? series.stableFrames + 1 : 0;
}

float Diagonal(float a, float b) { return std::sqrt(a * a + b * b); }
float SquaredLength(const _sVector3d& v) { return v.x * v.x + v.y * v.y + v.z * v.z; }

// Finds the windows that the hint watches: the face's alone if there is one, or else all but the floating one.
std::uint32_t WindowsFind(const _FE_3A_Stats_Tq11& statistics, HintWindow (&windows)[kWindows]) {
  const bool face = HasFace(statistics);
  std::uint32_t count = 0;
  std::uint8_t place = 0;
  for (std::uint8_t window = 0; window < kWindows; ++window) {
    if (statistics.afWindowSize[window].Word() == 0) continue;
    if (window != statistics.floatWindowIndex && (!face || window == statistics.faceAfWindowIndex))
      windows[count++] = {window, place};
    ++place;
  }
  return count;
}

}  // namespace

void FocusHint::ChannelInitFocusHintParams() {
  std::uint32_t stableFrames[kBlurSeries];
  std::ranges::transform(blur_, stableFrames, &HintSeries<double>::stableFrames);
  new (this) FocusHint;  // A temporary would not fit on the stack.
  for (std::uint32_t i = 0; i < kBlurSeries; ++i) blur_[i].stableFrames = stableFrames[i];
}

void FocusHint::Disarm() {
  hintArmed = false;
  readyCount_ = warmupCount_ = unsteadyFrames_ = outOfBandFrames_ = score_.stableFrames = sharpness_.stableFrames = 0;
  holdStart_ = holdEnd_ = holdDurationUs_ = 0;
  maxScanAngle_ = 0;
}

void FocusHint::ResetFocusHintParams() {
  Disarm();
  gravityLogCount_ = hintRefocusFrames = hintRefocusSum = 0;
  preFlashFocusNeeded = hintRefocusHold = hintTimerRunning = hintPairChanged = objectLatched_ = hintMotionFlag_ = false;
}

void FocusHint::Refocus(const HintFrame& frame) {
  Disarm();
  hintRefocus = true;
  hintRefocusTime = frame.now;
  gravityLogCount_ = 0;
  hintPairChanged = objectLatched_ = hintMotionFlag_ = false;
}

void FocusHint::JitterWeightsSet(CAFAFE& driver) {
  if (std::ranges::count(jitterWeights_, 0) == kWindows) std::ranges::fill(jitterWeights_, 1);
  driver.SetOneShotJitterWinWeights(jitterWeights_, jitterWeights_, hintWindowCount_);
}

// The step. Version 1 voids the bands when the device moves; the later ones raise `hintMotionFlag_`.

void FocusHint::GetFocusHint(const HintFrame& frame) {
  if (!FrameBegin(frame, frame.driver.IsPDAFInProcess())) return;
  if (MovedLately()) return BandsInvalidate(kMoved);
  if (!SamplesTake(frame, kVersion1) || frame.panning) return;
  MeansUpdate(kVersion1);
  ReadyCount(frame);
  if (!hintArmed && readyCount_ < readyFrames) return;
  if (!hintArmed && !Arm(frame, kVersion1)) BandsInvalidate(kTiltedDuringScan);
  if (IsHeld(frame)) return;
  if (MovedThroughout()) BandsInvalidate(kShaking);

  if (const std::optional<bool> verdict = ObjectCheck(frame)) {
    if (*verdict) Refocus(frame);
    return;
  }
  if (!BandCheck(frame, kVersion1)) {
    outOfBandFrames_ = 0;
    return;
  }
  ++outOfBandFrames_;
  if (IsDue(frame)) Refocus(frame);
}

void FocusHint::GetFocusHintV2(const HintFrame& frame) { Watch(frame, kVersion2); }
void FocusHint::GetFocusHintV3(const HintFrame& frame) { Watch(frame, kVersion3); }

void FocusHint::Watch(const HintFrame& frame, eVersion version) {
  RegionTrack(frame);
  if (!FrameBegin(frame, false)) return;
  const bool moving = MovedLately(), shaking = MovedThroughout();
  if (!hintArmed) hintMotionFlag_ |= moving || shaking;
  ReadyCount(frame);
  if (!SamplesTake(frame, version)) return;
  MeansUpdate(version);
  if (!hintArmed && readyCount_ < readyFrames) return;
  if (!hintArmed && !Arm(frame, version)) hintMotionFlag_ = true;
  if (IsHeld(frame)) return;
  hintMotionFlag_ |= moving || shaking;
  if (moving || frame.panning) return;

  const bool outside = BandCheck(frame, version);
  outOfBandFrames_ = outside || objectLatched_ ? outOfBandFrames_ + 1 : 0;
  // A face of the same size is at the same distance, whatever the scores say.
  const bool sameFace = !objectLatched_ && objectFocus && objectSizeMatch_ && maxScanAngle_ <= scanAngleLimit;
  if ((outside ? !sameFace : objectLatched_) && IsDue(frame)) Refocus(frame);
}

// Returns false, and disarms, while the lens is moving.
bool FocusHint::FrameBegin(const HintFrame& frame, bool busy) {
  hintRefocus = preFlashFocusNeeded = hintScanPrepared = preFlashScanStarted = false;
  const std::pair watched(hintWindowCount_, windows_[0].window);
  hintWindowCount_ = WindowsFind(frame.statistics, windows_);
  hintGainProduct = std::ldexp(static_cast<float>(GainProduct(frame.meta)), -24);
  hintLowLight_ = Lux(frame.meta);
  hintGateLevel_ = frame.meta.frameRate;
  if (frame.gravity) MotionTrack(frame);
  sameView_ &= watched == std::pair(hintWindowCount_, windows_[0].window) && !frame.panning && !MovedLately();

  if (busy || frame.driver.IsOneShotFocusInProcess() || frame.driver.IsPeakTrackingFocusInProcess() ||
      frame.meta.af.motionClass != kLensAtRest) {
    Disarm();
    return false;
  }
  if (frame.focusNow.lockWhenDone && holdStart_ == 0) holdStart_ = frame.now;
  return true;
}

// After a change of roles, a second of steady scores is enough.
bool FocusHint::IsDue(const HintFrame& frame) const {
  return outOfBandFrames_ >= outOfBandRequired ||
         (hintPairChanged && score_.stableFrames >= frame.meta.frameRate / 256u);
}

bool FocusHint::IsHeld(const HintFrame& frame) {
  if (!frame.focusNow.lockWhenDone) return false;
  holdEnd_ = frame.now;
  holdDurationUs_ = ClockToMicroSecondConvert(static_cast<std::uint32_t>(holdEnd_ - holdStart_));
  return true;
}

bool FocusHint::IsReady(const HintFrame& frame) const { return IsExposureReady(frame.meta) || frame.leaderReady; }

void FocusHint::ReadyCount(const HintFrame& frame) { readyCount_ = IsReady(frame) ? readyCount_ + 1 : 0; }

// Motion

void FocusHint::MotionTrack(const HintFrame& frame) {
  const _sVector3d g = gravityNow = *frame.gravity;
  const float motion = SquaredLength({g.x - gravityPrev.x, g.y - gravityPrev.y, g.z - gravityPrev.z});
  motionRing_[motionIndex_] = motion;
  motionIndex_ = (motionIndex_ + 1) % kMotionFrames;
  gravityPrev = g;
  if (SquaredLength(g) > kRestingMin && SquaredLength(g) < kRestingMax) OrientationVote(g, IsInRearPair(frame.channel));
  if (const float calm = 4 * motionLimit * motionLimit; motion < calm) motionStability_ = motion * 0.1f / calm + 0.9f;

  if (frame.meta.af.motionClass == kLensAtRest) return;
  if (gravityLogCount_ == 0) std::ranges::fill(gravityLog_, _sVector3d{});
  if (gravityLogCount_ < kGravityLogMax) gravityLog_[gravityLogCount_++] = g;
}

void FocusHint::OrientationVote(const _sVector3d& g, bool rearCamera) {
  constexpr float kPi = std::numbers::pi_v<float>;
  const float angle = std::atan2(g.y, rearCamera ? -g.x : g.x);
  std::uint8_t vote = g.z > 0 ? kFacingUp : kFacingDown;
  if (g.z * g.z / SquaredLength(g) <= kFlatShare) vote = RoundAway((angle < 0 ? angle + 2 * kPi : angle) * 2 / kPi) % 4;
  orientationIndex_ = (orientationIndex_ + 1) % kOrientationVotes;
  orientationRing_[orientationIndex_] = vote;
  for (std::uint8_t orientation = 0; orientation <= kFacingUp; ++orientation)
    if (std::ranges::count(orientationRing_, orientation) > kOrientationVotes / 2) deviceOrientation = orientation;
}

bool FocusHint::MovedLately() {
  maxMotion3_ = 0;
  for (std::uint32_t age = 1; age <= kRecentFrames; ++age)
    maxMotion3_ = std::max(maxMotion3_, motionRing_[(motionIndex_ - age) % kMotionFrames]);
  return maxMotion3_ > motionLimit * motionLimit;
}

bool FocusHint::MovedThroughout() {
  minMotion20_ = motionRing_[(motionIndex_ - 1) % kMotionFrames];
  for (std::uint32_t age = 2; age <= kShakeFrames; ++age)
    minMotion20_ = std::min(minMotion20_, motionRing_[(motionIndex_ - age) % kMotionFrames]);
  return minMotion20_ > motionLimit * motionLimit;
}

// Samples and bands

// Returns false until the histories are full, because a sample from before the search would make the bands too wide.
// Only frames with a settled exposure count, for the same reason. In light that is never steady, the others have to do.
bool FocusHint::SamplesTake(const HintFrame& frame, eVersion version) {
  const sAFMetaData& echo = frame.meta.af;
  for (std::uint32_t k = 0; k < hintWindowCount_; ++k) {
    const auto [window, place] = windows_[k];
    Push(score_.history[k], version == kVersion1 ? echo.usedWindowScores[place] : echo.filter2Scores[place]);
    Push(sharpness_.history[k], echo.channelMeans[WindowSums::kLuma][window]);
    if (version != kVersion3) continue;
    const sBlurMTile& tile = frame.blur.tiles[k];
    Push(blur_[0].history[k], tile.blurExtent[BLURM_DEFAULT] - tile.blurConf[BLURM_DEFAULT]);
    Push(blur_[1].history[k], tile.sharpnessL1[BLURM_DEFAULT]);
    Push(blur_[2].history[k], tile.sharpnessL2[BLURM_DEFAULT]);
  }
  if (warmupCount_ >= std::max(warmupFrames, kHintSamples - 1)) return true;
  const bool counts = readyFrames == 0 || IsReady(frame) || unsteadyFrames_ == kUnsteadyFramesMax;
  ++(counts ? warmupCount_ : unsteadyFrames_);
  return false;
}

void FocusHint::MeansUpdate(eVersion version) {
  MeansOf(score_, hintWindowCount_);
  MeansOf(sharpness_, hintWindowCount_);
  if (version != kVersion3) return;
  for (HintSeries<double>& series : blur_) MeansOf(series, hintWindowCount_);
}

// Tells whether a device at rest has seen more sharpness before the search. Somebody who passes by during a search
// leaves a blurred picture behind. The scores follow the brightness, so those of another one tell nothing.
bool FocusHint::HasDulled(const HintFrame& frame) const {
  constexpr std::uint64_t kLeastPercent = 80;
  constexpr float kSameBrightness = 0.1f;  // as a share
  if (std::abs(frame.driver.RawBrightness(frame.meta) - bandBrightness_) > bandBrightness_ * kSameBrightness)
    return false;
  std::uint64_t total = 0, duller = 0;
  for (std::uint32_t k = 0; sameView_ && k < hintWindowCount_; ++k) {
    total += windowWeight_[k];
    if (score_.mean[k] * 100 < score_.bandMean[k] * kLeastPercent) duller += windowWeight_[k];
  }
  return duller > total / 2;
}

// Returns false if the device tilted or the subject moved during the last search, whose result is then not to be
// trusted.
bool FocusHint::Arm(const HintFrame& frame, eVersion version) {
  maxScanAngle_ = frame.driver.GetAfMaxScanAngle();
  frame.driver.GetAFScanTimes(&lastScanStart_, &lastScanFinish, &lastScanDurationUs_);
  savedGravityLogCount_ = std::exchange(gravityLogCount_, 0);
  const bool hasDulled = HasDulled(frame);
  sameView_ = true;
  bandBrightness_ = frame.driver.RawBrightness(frame.meta);
  version == kVersion3 ? SetAcceptableFocusBandsV3() : SetAcceptableFocusBands();
  hintArmed = true;
  // A picture that is never still would be searched again and again.
  const bool moved = (hasDulled || frame.driver.HasSubjectMoved()) && repeatedScans_ < kRepeatsMax;
  repeatedScans_ = moved ? repeatedScans_ + 1 : 0;
  return !moved && !(maxScanAngle_ > scanAngleLimit);
}

// A band reaches some standard deviations to either side of the mean. Where it would reach below zero, it ends at a
// share of the mean.
void FocusHint::SetAcceptableFocusBands() {
  for (std::uint32_t k = 0; k < hintWindowCount_; ++k) {
    SpreadMeasure(score_, k);
    // Single precision would round the band of a large, steady score away from that score.
    const auto mean = static_cast<double>(score_.bandMean[k]), sd = static_cast<double>(score_.bandSd[k]);
    const bool floored = bandSigmaLowU / 100.0 > Quotient(score_.bandMean[k], score_.bandSd[k]);
    score_.low[k] = Saturate<std::int64_t>(floored ? mean * bandFloorU / 100 : mean - sd * bandSigmaLowU / 100);
    score_.high[k] = Saturate<std::int64_t>(mean + sd * bandSigmaHighU / 100);

    SpreadMeasure(sharpness_, k);
    const float level = sharpness_.bandMean[k], noise = sharpness_.bandSd[k];
    sharpness_.low[k] =
        bandSigmaLowF / 100 > level / noise ? level * bandFloorF / 100 : level - noise * bandSigmaLowF / 100;
    sharpness_.high[k] = level + noise * bandSigmaHighF / 100;
    jitterWeights_[k] = windowWeight_[k] = hintWindowCount_ == kWindows ? 1 : kGridWeights[k];
  }
}

void FocusHint::SetAcceptableFocusBandsV3() {
  for (HintSeries<double>& series : blur_) {
    const bool isSigned = &series == &blur_[0];
    for (std::uint32_t k = 0; k < hintWindowCount_; ++k) {
      SpreadMeasure(series, k);
      const double mean = series.bandMean[k], sd = series.bandSd[k];
      series.low[k] = mean - (isSigned ? bandSigmaA : bandSigmaBLow) * sd;
      series.high[k] = mean + (isSigned ? bandSigmaAHigh : bandSigmaBC) * sd;
      if (!isSigned && series.low[k] < 0) series.low[k] = mean * bandFloorBC;
    }
  }
  SetAcceptableFocusBands();
}

void FocusHint::BandsInvalidate(std::int64_t reason) {
  if (!hintArmed) return;
  std::fill_n(score_.low, hintWindowCount_, reason);
  std::fill_n(score_.high, hintWindowCount_, 0);
  std::fill_n(windowWeight_, hintWindowCount_, 1);
}

// Returns true if the deciding share of the weight has left its bands.
bool FocusHint::BandCheck(const HintFrame& frame, eVersion version) {
  weightTotal_ = weightOutSteady_ = score_.weightSteady = sharpness_.weightSteady = 0;
  for (HintSeries<double>& series : blur_) series.weightSteady = series.weightOut = 0;
  for (std::uint32_t k = 0; k < hintWindowCount_; ++k) {
    const bool scoreSteady = IsSteady(score_, k, meanToleranceU), sharpSteady = IsSteady(sharpness_, k, meanToleranceF);
    bool out;
    if (version == kVersion1)
      out = scoreSteady && sharpSteady && IsOutside(score_, k, 1);
    else if (version == kVersion2)
      out = hintMotionFlag_ || (sharpSteady && ((scoreSteady && IsOutside(score_, k, hintWindowFactor)) ||
                                                IsOutside(sharpness_, k, hintWindowTolerance)));
    else
      out = BlurSeriesCheck(frame, k);
    weightTotal_ += windowWeight_[k];
    if (out) weightOutSteady_ += windowWeight_[k];
    if (scoreSteady) score_.weightSteady += windowWeight_[k];
    if (sharpSteady) sharpness_.weightSteady += windowWeight_[k];
  }

  const auto deciding = static_cast<std::uint64_t>(stableFraction * weightTotal_);
  StableCount(score_, weightTotal_, deciding);
  StableCount(sharpness_, weightTotal_, deciding);
  if (version == kVersion3)
    for (HintSeries<double>& series : blur_) StableCount(series, weightTotal_, deciding);
  return weightTotal_ == 0 || weightOutSteady_ > deciding;
}

// Video waits for a series to be steady again; a photo does not.
bool FocusHint::BlurSeriesCheck(const HintFrame& frame, std::uint32_t window) {
  const bool video = frame.focusNow.IsVideo();
  bool any = false;
  for (HintSeries<double>& series : blur_) {
    const bool steady = IsSteady(series, window, video ? meanToleranceSeries : meanToleranceU);
    const bool out = hintMotionFlag_ || (IsOutside(series, window, 1) && (steady || !video));
    if (steady) series.weightSteady += windowWeight_[window];
    if (out) series.weightOut += windowWeight_[window];
    any |= out;
  }
  return any;
}

// Faces

// Version 1. Returns whether to refocus, or nothing if the ordinary check of the bands is to decide.
std::optional<bool> FocusHint::ObjectCheck(const HintFrame& frame) {
  const std::uint32_t size = frame.statistics.faceAfWindowSize.height, searched = frame.meta.af.focusObjectSize;
  objectFocus = HasFace(frame.statistics);
  if (!objectFocus) return std::nullopt;
  if (searched == 0) return true;
  if (searched <= hintSizePct * size / 100 || size <= hintSizePct * searched / 100)
    return hintPairChanged ? std::optional(true) : std::nullopt;

  // The face has kept its size, so it takes a larger and longer change of its score.
  const bool changed = IsOutside(score_, 0, hintBandFactor) && IsSteady(score_, 0, hintBandFactor * meanToleranceU) &&
                       IsSteady(sharpness_, 0, hintBandFactor * meanToleranceF);
  outOfBandFrames_ = changed ? outOfBandFrames_ + 1 : 0;
  return changed && outOfBandFrames_ >= outOfBandRequired * hintFrameMult;
}

// Versions 2 and 3.
void FocusHint::RegionTrack(const HintFrame& frame) {
  const _FE_3A_Stats_Tq11& s = frame.statistics;
  float* mean = objectRegionMean_;
  const float previousPlace = Diagonal(mean[0], mean[1]);
  const std::uint16_t region[] = {s.faceAfCentre[0], s.faceAfCentre[1], s.faceAfWindowSize.width,
                                  s.faceAfWindowSize.height};
  for (std::uint32_t i = 0; i < std::size(region); ++i) {
    Push(objectRegionHistory_[i], region[i]);
    mean[i] = Mean(objectRegionHistory_[i]);
  }

  const bool hadFace = std::exchange(objectFocus, HasFace(s));
  const float size = Diagonal(mean[2], mean[3]);
  const float searched = Diagonal(frame.meta.af.focusObjectWidth, frame.meta.af.focusObjectSize);
  objectSizeMatch_ = objectFocus && searched >= size * hintSizePct / 100 && size >= searched * hintSizePct / 100;
  objectPositionSteady_ =
      objectFocus && std::abs(Diagonal(mean[0], mean[1]) - previousPlace) <= previousPlace / 100 * objectStepTolerance;
  objectLatched_ |= objectFocus && !hadFace;
  if (objectLatched_) outOfBandRequired = kLatchedFramesRequired;
}

}  // namespace af
