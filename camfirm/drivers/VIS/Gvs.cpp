/*
 * Turns a camera's attitude samples into one warp matrix for each band of output rows. GVSGetPicIn
 * copies the driver's frame into a working record, and GVSProcessOneFrame corrects focus and
 * timing there, feeds the sample rings and has the attitude of each slice looked up. Stabilise
 * then measures the motion against two followers of the camera, picks one smoothing for the frame,
 * and lets SliceCorrect replace each slice's attitude by its correction and derive a matrix, from
 * which GVSComputeTransforms fills the bands. Whatever lasts from frame to frame lives in the
 * storage core, which GVSProessInitCore wipes, so the other functions build on it.
 */
#include "camfirm/drivers/VIS/Gvs.h"

#include <algorithm>
#include <cmath>
#include <memory>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/VIS/AdaptiveBandwidth.h"

namespace {

constexpr double kNominalInterval = 1.0 / 30;  // seconds between frames
constexpr float kMarginRatio = 0.05f;
constexpr float kBaseSmoothing = 0.7808f;
constexpr float kBaseBoost = 0.005f;
constexpr std::uint32_t kUnset = ~0u;
constexpr _sQuaternion kNoTurn = {1};

// Half the angle between two attitudes whose quotient has this real part.
double HalfAngle(double cosine) { return std::acos(std::min(std::fabs(cosine), 1.0)); }

// The real part of the result is the cosine of half the angle between the two. Its sign carries no
// meaning, because q and -q are the same rotation, so code that reads it takes the absolute value.
_sQuaternion Between(_sQuaternion from, _sQuaternion to) { return GVSMultiplyByInverseOfQuaternion(&to, &from); }
_sQuaternion Towards(_sQuaternion from, _sQuaternion to, float share) {
  return GVSInterpolateQuaternionsByAngle(&from, &to, share, 0);
}

// Rounds to the nearest position and keeps it within 0 to 255: 12.6 gives 13, -3 gives 0 and 300
// gives 255.
std::int32_t FocusPositionOf(float position) { return Clamp(Saturate<std::int32_t>(position + 0.5f), 0, 255); }

// What the camera has done since the last frame.
struct Motion {
  // Both angles are half of the real turn, since they come from HalfAngle, and the limits they are
  // compared with are on the same scale.
  double fromVirtual = 0;  // radians from the smooth attitude, as at 30 frames per second
  double fromTracked = 0;  // the same from the attitude that follows closely
  _sPosition shift;        // of the picture, in pixels
};

// A position that the lens has only just left counts with the one that it came from, if both focus alike.
void FocusHistoryApply(_sGVSPicInData& pic) {
  // Entry 0 has nothing before it, so the search starts at 1. With positions 80, 84, 90, values
  // 1000, 1003, 1005 and a focus position of 90, the match is entry 2. Both earlier values lie
  // between 998 and 1011, so the walk ends at entry 0 and the raw position becomes 80.
  const std::int32_t count = std::min<std::int32_t>(pic.historyCount, kGvsFocusHistory);
  for (std::int32_t k = 1; k < count; ++k) {
    if (pic.historyPosition[k] != pic.focusPosition) continue;
    const double value = pic.historyValue[k];
    std::int32_t first = k;
    // The neighbours are compared with the matched entry and not with each other, so a slow drift
    // can't carry the walk further than the tolerance.
    while (first > 0 && pic.historyValue[first - 1] > 0.993 * value && pic.historyValue[first - 1] < 1.006 * value)
      --first;
    // No earlier entry was alike, so an older entry with the same position may still match.
    if (first == k) continue;
    pic.focusPositionRaw = pic.historyPosition[first];
    return;
  }
}

// A zoom shows only the middle rows of the frame, which are exposed in a part of the time.
void ZoomApply(const _sTransformContext& frame, _sGVSPicInData& pic) {
  // A zoom of 0 stands for none, and the negated test also turns away a NaN before the divisions
  // below.
  if (!(pic.zoom > 0)) return;
  const auto least = [](std::int32_t size, std::int32_t margin) { return (size - 1 - 2 * margin) / (size - 2.5f); };
  // A zoom below 1 shows more than the output's own area, so it is held to what the margins can
  // supply. A frame of 1920x1080 with margins of 88 and 52 allows about 0.909 across and 0.905
  // down; the larger one counts, and a zoom of 0.8 becomes 0.909.
  if (pic.zoom < 1)
    pic.zoom = std::max({pic.zoom, least(frame.inWidth, frame.marginX), least(frame.inHeight, frame.marginY)});
  // Needs the read-out time before it is divided. At zoom 2 and 20 ms, the visible rows start 5 ms
  // later and take 10 ms.
  pic.frameTime += pic.readout * (1 - 1.0 / pic.zoom) * 0.5;
  pic.readout /= pic.zoom;
}

// Repeats the sag correction of GVSGetPicIn, because FocusHistoryApply may have replaced the raw
// position since. A sagA or sagB other than zero switches it off.
void SagApply(const _sCameraCharacterizationData& camera, _sGVSPicInData& pic) {
  constexpr float kNone = 1e-10f;
  if (!(camera.sagGain > 0) || std::fabs(pic.sagA) >= kNone || std::fabs(pic.sagB) >= kNone) return;
  pic.focusPosition = FocusPositionOf(pic.focusPositionRaw - camera.sagGain * pic.gravityAlongAxis);
}

// The ring holds two full frames of samples, and a new sample overwrites the oldest. This has to
// run before GVSUpdateCaptureTimes, which looks the attitudes up.
void AttitudesTake(_sMotionDataContext& ring, const _sGVSPicInData& pic) {
  const auto count = std::clamp<std::int32_t>(pic.motionCount, 0, kGvsSamplesPerFrame);
  for (std::int32_t i = 0; i < count; ++i) {
    ring.timestamp[ring.writeIndex] = pic.motion[i].time;
    ring.attitude[ring.writeIndex] = pic.motion[i].attitude;
    ring.writeIndex = (ring.writeIndex + 1) % kGvsRingSamples;
  }
}

// Puts both followers on the real attitude, so that the correction starts from nothing instead of
// from an attitude that is out of date.
void TrackersSeed(_sGVSStorageCore& core, const _sGVSPicInData& pic) {
  for (std::int32_t k = 0; k < core.transform.slices; ++k)
    core.smoothAttitude[k] = core.trackAttitude[k] = pic.sliceAttitude[k];
}

void FirstFrame(_sGVSStorageCore& core, _sGVSPicInData& pic) {
  core.firstFrame = false;
  // If this frame had no attitudes, the next one that has them seeds the followers again.
  core.foundBefore = core.motion.found;
  core.transform.identity = true;
  for (std::int32_t k = 0; k < core.transform.slices; ++k) {
    core.sliceCorrection[k] = kNoTurn;
    core.sliceMatrix[k] = {1, 0, 0, 0, 1, 0, 0, 0, 1};
  }
  core.sliceMatrix[0] = GVSComputeTransformFromCameraMotion(core.sliceCorrection[0], core, pic, nullptr);
  TrackersSeed(core, pic);
}

// Must run before SliceCorrect, which moves the followers and overwrites the slice attitudes. The
// angles are the largest of all slices, so one restless slice is enough, while the shift is their
// mean.
Motion MotionMeasure(const _sGVSStorageCore& core, const _sGVSPicInData& pic) {
  const std::int32_t slices = core.transform.slices;
  Motion motion;
  for (std::int32_t k = 0; k < slices; ++k) {
    const _sQuaternion turn = Between(core.trackAttitude[k], pic.sliceAttitude[k]);
    motion.fromVirtual =
        std::max(motion.fromVirtual, HalfAngle(Between(core.smoothAttitude[k], pic.sliceAttitude[k]).w));
    motion.fromTracked = std::max(motion.fromTracked, HalfAngle(turn.w));
    _sPosition shift;
    GVSComputeTranslationFromCameraMotion(turn, core.camera, pic, shift);
    motion.shift.x += shift.x / slices;
    motion.shift.y += shift.y / slices;
  }
  // At 60 frames per second the rate ratio is 2, and the camera turns only half as far between
  // frames. The close follower's angle is therefore doubled, and the smooth one's, which builds up
  // over many frames, grows by about 1.41. The shift stays in pixels per frame.
  motion.fromVirtual *= std::sqrt(core.rateRatio);
  motion.fromTracked *= core.rateRatio;
  return motion;
}

// Returns how fast the picture has moved along one axis, in pixels per frame, if it did so steadily, and else 0.
float PanSpeed(const _sGVSStorageCore& core, float _sPosition::*axis) {
  // Reads the whole ring, so it must be full. Ten shifts of -1.2 give 1.2, but a single 0 or
  // positive one among them gives 0, as a shift of 0 counts as forward.
  constexpr float kSlowestPan = 0.75f;
  float sum = 0;
  std::size_t forward = 0;
  for (const _sPosition shift : core.shiftRing) {
    sum += shift.*axis;
    forward += shift.*axis >= 0;
  }
  const float speed = std::fabs(sum) / core.shiftCount;
  return (forward == 0 || forward == std::size(core.shiftRing)) && speed >= kSlowestPan ? speed : 0;
}

// Keeps the last verdicts on stillness and shifts. Returns the speed of a pan, or 0.
float StillnessUpdate(_sGVSStorageCore& core, const Motion& motion) {
  constexpr double kStillTracked = 0.00447213968, kStillVirtual = 0.01095450592;  // radians
  constexpr std::int32_t kVerdicts = std::size(decltype(core.stillHistory){}),
                         kShifts = std::size(decltype(core.shiftRing){});
  core.stillTrack = motion.fromTracked <= kStillTracked;
  core.stillSmooth = motion.fromVirtual <= kStillVirtual;
  core.shiftRing[core.shiftIndex] = motion.shift;
  core.shiftIndex = (core.shiftIndex + 1) % kShifts;
  core.shiftCount = std::min(core.shiftCount + 1, kShifts);
  core.stillHistory[core.stillIndex] = core.stillTrack && core.stillSmooth;
  core.stillIndex = (core.stillIndex + 1) % kVerdicts;
  core.stillCount = std::min(core.stillCount + 1, kVerdicts);
  // Until the ring is full only the verdicts given so far count, so a single still frame can
  // already be steady. Later one restless frame denies steadiness for 60 frames, until its verdict
  // is overwritten.
  core.steady = std::all_of(core.stillHistory, core.stillHistory + core.stillCount, [](std::uint8_t v) { return v; });

  const float pan =
      core.shiftCount < kShifts ? 0 : std::max(PanSpeed(core, &_sPosition::x), PanSpeed(core, &_sPosition::y));
  core.panning = pan > 0;
  return pan;
}

// A camera that is held still gets a heavier smoothing, frame by frame. Motion takes it back three times as fast, and a
// steady pan the faster the nearer it comes to the margins. Returns the smoothing to aim at.
float AdaptiveSmoothing(_sGVSStorageCore& core, const Motion& motion) {
  // At 30 frames per second the smoothing moves between 0.8 and 0.95, up by 0.005 and down by
  // 0.015 a frame. The steps shrink as the rate grows, so that the way up takes one second at
  // other rates too.
  constexpr float kMost = 0.999f;
  const float rate = core.rateRatio;
  const float low = std::min(kMost, kBaseSmoothing + 0.0192f * rate);
  const float high = std::min(kMost, 0.945f + 0.005f * rate);
  const float up = (high - low) / (30 * rate), down = (high - low) / (10 * rate);
  core.smoothingCap = high;
  // Recognises the first call by the empty history, so it must stay ahead of StillnessUpdate,
  // which adds a verdict.
  if (core.stillCount == 0) core.adaptiveSmoothing = core.activeSmoothing = low;

  const float pan = StillnessUpdate(core, motion);
  float& smoothing = core.adaptiveSmoothing;
  if (!core.steady) {
    smoothing = std::max(low, smoothing - down);
  } else if (!core.panning) {
    smoothing = std::min(high, smoothing + up);
  } else {
    // With a margin of 88 pixels the normaliser is 4.4 pixels per frame. A pan of 2.2 gives a
    // share of 0.5 and so an eighth of the full step. A normaliser of 0 takes the other branch and
    // is never divided by.
    const float share = pan < core.panNormaliser ? pan / core.panNormaliser : 1;
    smoothing = std::max(low, smoothing - down * share * share * share);
  }
  return smoothing;
}

// Motion raises the smoothing in force towards the target. After a calm while it sinks ever faster to its floor, so
// that the virtual camera settles on the real one.
void ActiveSmoothingUpdate(_sGVSStorageCore& core, const Motion& motion, float target) {
  constexpr double kCalm = 0.00019999999;  // radians
  const float rate = core.rateRatio;
  if (motion.fromTracked >= core.largeMotionLimit) {
    core.calmFrames = 0;
    core.boost = kBaseBoost / rate;
    core.activeSmoothing = std::min(target, core.activeSmoothing + 0.08f / rate);
    return;
  }
  // The first calm frames, one at 30 per second and two at 60, only cap the smoothing, so a short
  // pause within a motion doesn't start the descent.
  if (core.calmFrames < std::max(RoundAway(rate), 1)) {
    core.activeSmoothing = std::min(target, core.activeSmoothing);
  } else if (motion.fromTracked < kCalm) {
    core.boost = std::min(1.3f * core.boost, 1.0f);
    core.activeSmoothing = std::max(core.smoothingFloor, core.activeSmoothing - core.boost / rate);
  }
  ++core.calmFrames;
}

// All slices share the smoothing of the one that may use the least.
float SmoothingOf(const _sGVSStorageCore& core, const _sGVSPicInData& pic) {
  float smoothing = 1;
  for (std::int32_t k = 0; k < core.transform.slices; ++k) {
    const double cosine = std::fabs(Between(core.smoothAttitude[k], pic.sliceAttitude[k]).w);
    smoothing = std::min(smoothing, core.activeSmoothing);
    // Beyond the limit, the smoothing is cut so that the virtual camera ends up a fixed angle away
    // from the real one. For 0.99 that angle is about 0.1415 rad: a half angle of 0.2 gives 0.1415
    // / 0.4, or 0.354, and 0.354 of the full 0.4 rad remains.
    if (cosine < core.cosLimit)
      smoothing = std::min<double>(smoothing, std::acos(core.cosLimit) / (2 * std::acos(cosine)));
  }
  return smoothing;
}

void SliceCorrect(_sGVSStorageCore& core, _sGVSPicInData& pic, std::int32_t k) {
  constexpr float kTrackerShare = 0.05f;
  _sTransformContext& frame = core.transform;
  const _sQuaternion attitude = pic.sliceAttitude[k];
  // The share is what remains of the old distance: at 0.95 the smooth attitude makes up only 5% of
  // the way to the camera, whereas the tracker makes up 95%.
  core.smoothAttitude[k] = Towards(attitude, core.smoothAttitude[k], core.appliedSmoothing);
  core.trackAttitude[k] = Towards(attitude, core.trackAttitude[k], kTrackerShare);
  const _sQuaternion correction = Between(attitude, core.smoothAttitude[k]);
  // From here on the record holds the correction instead of the camera's attitude, so anything
  // that needs the real one has to come earlier.
  pic.sliceAttitude[k] = core.sliceCorrection[k] = correction;

  const _sPosition shift = pic.sliceShift[k];
  GvsMatrix transform = GVSComputeTransformFromCameraMotion(correction, core, pic, &shift);
  float alpha = 1;
  if (frame.clampEnable) {
    // Modes 1 and 5 both give 5 here and keep their perspective part.
    const bool affine = (frame.warpMode | 4) != _sTransformContext::kLimitedSkew;
    // A single slice that can't be fitted turns the whole frame into a pure zoom. Its alpha then
    // stays 1 and doesn't lower the frame's, which is the smallest of all slices.
    if (GVSFindBestPerspectiveTransform(transform, pic.width, pic.height, core.marginX + pic.extraInsetX,
                                        core.marginY + pic.extraInsetY, frame.validInput, affine, pic.zoom,
                                        &alpha) != 0)
      frame.identity = true;
    frame.clampAlpha = std::min(frame.clampAlpha, alpha);
  }
  core.sliceMatrix[k] = transform;
}

void Stabilise(_sGVSStorageCore& core, _sGVSPicInData& pic) {
  const Motion motion = MotionMeasure(core, pic);
  // AdaptiveSmoothing runs first, as an argument, and on its first call it also sets the smoothing
  // in force that ActiveSmoothingUpdate goes on from.
  ActiveSmoothingUpdate(core, motion, core.adaptive ? AdaptiveSmoothing(core, motion) : core.smoothing);
  core.appliedSmoothing = SmoothingOf(core, pic);
  core.transform.clampAlpha = 1;
  for (std::int32_t k = 0; k < core.transform.slices; ++k) SliceCorrect(core, pic, k);
}

void RateUpdate(_sGVSStorageCore& core, double frameTime) {
  // The first frame is measured from time 0 and gets a meaningless ratio, but only Stabilise and
  // its helpers use it, and they start with the second frame. A time that repeats or runs
  // backwards counts as 30 frames per second.
  const double interval = frameTime - core.lastFrameTime;
  core.rateRatio = interval > 0 ? kNominalInterval / interval : 1;
  core.lastFrameTime = frameTime;
}

void DefaultsSet(_sGVSStorageCore& core) {
  // Zeroes the core in place, without a 16 KB temporary on the stack. Counters that are not set
  // below, such as stillCount, rely on this.
  std::construct_at(&core);
  // An empty slot must not pass for a sample of the clock's first second.
  constexpr double kLongAgo = -1e9;
  for (std::uint32_t i = 0; i < kGvsRingSamples; ++i) core.motion.timestamp[i] = core.hall.timestamp[i] = kLongAgo;
  core.unusedAttitude = core.virtualAttitude = kNoTurn;
  for (std::uint32_t k = 0; k < kGvsSlices; ++k)
    core.smoothAttitude[k] = core.trackAttitude[k] = core.sliceCorrection[k] = kNoTurn;

  core.firstFrame = true;
  core.cosLimit = 0.99;
  core.transform.warpMode = _sTransformContext::kLimitedSkew;
  core.transform.reserved = 1;
  core.transform.slices = kGvsSlicesMax;
  core.transform.bandRows = 32;
  core.transform.clampAlpha = 1;
  core.adaptive = true;
  core.boost = kBaseBoost;
  core.activeSmoothing = kBaseSmoothing;
  core.smoothingFloor = 0.4f;
  core.largeMotionLimit = 0.00034641016;
  core.rateRatio = 1;
  core.motion.found = core.foundBefore = true;
}

}  // namespace

// The defaults are in place before the options are checked, so a refused call leaves 6 slices,
// bands of 32 rows and the lens shift disabled.
int GVSProessInitCore(_sGVSStorageCore& core, const _sGVSOptionIn& options) {
  constexpr std::int32_t kInputDelayed = 4, kInputDirect = 1;
  constexpr std::uint32_t kTimingDelayed = 3, kTimingDirect = 0;
  constexpr std::uint32_t kBandRowsMax = 1200;
  DefaultsSet(core);
  core.marginRatio = options.marginRatio == 0 ? kMarginRatio : options.marginRatio;
  // Applies only while `adaptive` is off; DefaultsSet turns it on.
  core.smoothing = options.smoothingPercent / 100.0f;
  core.bypass = options.bypass;
  core.cropMode = options.cropMode == kUnset ? 0 : options.cropMode;
  core.inputMode = options.noCaptureDelay ? kInputDirect : kInputDelayed;
  core.captureTimesGiven = options.noCaptureDelay != 0;
  core.marginsGiven = options.marginsGiven;
  core.timeOffset = options.timeOffsetMs / 1000.0;
  core.camera.pixelScale = options.halfScale ? options.pixelScale / 2 : options.pixelScale;
  core.transform.clampEnable = options.clampEnable;
  core.configuration = {.optByte1 = options.optByte1,
                        .optByte3 = options.optByte3,
                        .optByte6 = options.optByte6,
                        .halfScale = options.halfScale,
                        .cosLimitWord = options.cosLimitWord,
                        .cosLimitGiven = options.cosLimitWord != kUnset,
                        .auxCropWord = -1,
                        .timingMode = options.noCaptureDelay ? kTimingDirect : kTimingDelayed,
                        .pixelScale = options.pixelScale,
                        .unused = {}};
  if (core.inputMode > kInputDelayed) return -2;
  if (options.slices > kGvsSlicesMax || options.bandRows == 0 || options.bandRows > kBandRowsMax) return -1;
  core.transform.slices = options.slices;
  core.transform.bandRows = options.bandRows;
  core.lensShiftEnable = options.lensShiftEnable;
  return 0;
}

// Needs the margin ratio, crop mode and band height that GVSProessInitCore stored. With given
// margins the pixel scale is taken in full, even if the first call halved it.
int GVSProessInitCore2(_sGVSStorageCore& core, const _sGVSOptionIn& options) {
  if (core.marginsGiven) {
    core.camera.pixelScale = options.pixelScale;
    core.captureTimesGiven = options.noCaptureDelay != 0;
  }
  GVSSetupParameters(core, options.outWidth, options.outHeight, options.cropWidth, options.cropHeight);
  core.setupDone = 1;
  return 0;
}

void GVSUpdateHallContext(_sGVSStorageCore& core, bool first, bool raw) {
  core.hallFirst = first;
  core.hallRaw = raw;
}

void GVSSetupValidInputRect(_sGVSStorageCore& core, const _sGvsRect& valid) { core.transform.validInput = valid; }

void GVSSetupParameters(_sGVSStorageCore& core, std::int32_t width, std::int32_t height, std::int32_t cropWidth,
                        std::int32_t cropHeight) {
  constexpr std::int32_t kCropGiven = 1;
  constexpr std::int32_t kWidthStep = 16, kHeightStep = 8;
  _sTransformContext& frame = core.transform;
  // The caller's crop size counts only in crop mode 1 without given margins. Otherwise a frame of
  // 1920x1080 at a ratio of 0.05 is divided by 1.1 and rounded down to 1744x976, which leaves
  // margins of 88 and 52.
  if (core.marginsGiven || core.cropMode != kCropGiven) {
    const float share = 1 + 2 * core.marginRatio;
    cropWidth = Saturate<std::int32_t>(width / share) & -kWidthStep;
    cropHeight = Saturate<std::int32_t>(height / share) & -kHeightStep;
  }
  core.marginX = frame.marginX = (width - cropWidth) >> 1;
  core.marginY = frame.marginY = (height - cropHeight) >> 1;
  frame.inWidth = width;
  frame.inHeight = height;
  // Derived from the margins and not from the crop size, since halving may drop a pixel: a crop of
  // 1745 out of 1920 has margins of 87 and an output of 1746.
  core.outWidth = width - 2 * core.marginX;
  core.outHeight = height - 2 * core.marginY;
  // Rounds up, so a last band that is not full still gets a matrix: 976 rows in bands of 32 make
  // 31.
  core.bandCount = frame.bandRows ? (core.outHeight + frame.bandRows - 1) / frame.bandRows : 0;
  // The pan at which the ten frames of the shift ring use up half of the larger margin.
  core.panNormaliser = std::max(core.marginX, core.marginY) * 0.5f / 10;
}

void GVSGetPicIn(const _sGVSFrameIn& in, _sGVSPicInData& pic) {
  const _sCameraCharacterizationData& camera = in.characterisation;
  // Moves the time to the first row in use: 20000 us for 2000 rows and a first row of 100 add 1
  // ms. The leading double keeps the product from overflowing 32 bits.
  pic.frameTime =
      in.frameTime + in.frameTimeNs / 1e9 + Quotient(double{1} * in.readoutUs * in.firstRow, in.readoutRows * 1e6);
  pic.exposure = in.exposure;
  pic.readout = in.readoutUs / 1e6;
  pic.focusPositionRaw = in.focusPosition;
  // Has to precede the focal length, which depends on the corrected position. A raw position of
  // 120, a gain of 4 and a gravity of -0.5 g give 122.
  pic.focusPosition = FocusPositionOf(in.focusPosition - camera.sagGain * in.gravityAlongAxis);
  pic.focalRatio = Quotient(static_cast<float>(in.imageRows), in.sensorRows);
  pic.focalPx = GVSFocalLength(camera, pic.focusPosition) * camera.pixelScale * pic.focalRatio;
  pic.zoom = in.zoom;
  pic.width = in.width;
  pic.height = in.height;
  pic.extraInsetX = in.extraInsetX;
  pic.extraInsetY = in.extraInsetY;
  pic.sagA = pic.sagB = 0;
  pic.gravityAlongAxis = in.gravityAlongAxis;

  // Counts are cut to the arrays, and surplus samples at the end are dropped. Entries beyond a
  // count keep what an earlier frame left, so readers must go by the counts.
  pic.motionCount = std::min(in.motionCount, kGvsSamplesPerFrame);
  std::copy_n(in.motion, pic.motionCount, pic.motion);
  pic.hallCount = std::min(in.hallCount, kGvsSamplesPerFrame);
  std::copy_n(in.hall, pic.hallCount, pic.hall);
  pic.historyCount = std::clamp<std::int32_t>(in.historyCount, 0, kGvsFocusHistory);
  std::copy_n(in.historyPosition, pic.historyCount, pic.historyPosition);
  std::copy_n(in.historyValue, pic.historyCount, pic.historyValue);
}

// The order matters: the focus history changes the raw position that the sag correction starts
// from, and the zoom changes the frame and read-out times that the capture times and the rate are
// taken from.
int GVSProcessOneFrame(_sGVSStorageCore& core, _sGVSPicInData& pic, std::span<GvsMatrix, kGvsBandsMax> out) {
  ++core.frameCounter;
  FocusHistoryApply(pic);
  ZoomApply(core.transform, pic);
  SagApply(core.camera, pic);
  AttitudesTake(core.motion, pic);
  GVSAddRawHallDataIntoRing(core, pic);
  GVSUpdateCaptureTimes(core, pic);
  // Reads the result of the look-ups just made. Later steps only ever set the flag. With a bypass
  // the stabilisation still runs, so its state keeps up with the camera.
  core.transform.identity = !core.motion.found || core.bypass;
  RateUpdate(core, pic.frameTime);

  if (core.firstFrame) {
    FirstFrame(core, pic);
  } else {
    // After a gap the followers are out of date, and measuring against them would look like a
    // sudden large motion.
    if (core.motion.found && !core.foundBefore) TrackersSeed(core, pic);
    core.foundBefore = core.motion.found;
    // Without attitudes the followers and the smoothing stay as they were, but the bands are still
    // written.
    if (core.motion.found) Stabilise(core, pic);
  }
  GVSComputeTransforms(core, pic, out);
  return 0;
}
