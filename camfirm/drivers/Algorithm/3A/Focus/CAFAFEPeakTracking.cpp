// Peak tracking, the continuous focus of video. From where the lens stands it probes three positions at a time until
// the score rises, climbs in that direction until the score has fallen again, interpolates the peak of the climb and
// approaches it in shrinking steps. After too many reversals, or on a flat curve, it goes back to where the lens last
// settled. The adaptive variant lets the windows vote on the direction, and takes its steps from StepSize.

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/Records.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/Algorithm/3A/Focus/CAFAFE.h"
#include "camfirm/drivers/Algorithm/3A/Focus/FrameReadings.h"

using namespace af;

namespace {

enum eSpeedColumn { kProbeColumn, kClimbColumn };
constexpr std::uint32_t kTopSpeed = sFocusPeakTrackingSpeedTable::kSpeeds - 1;
// A speed with one of these bits set is no row of the table but carries the climb step in its low
// byte: 0x120 gives 0x20, that is 32.
constexpr std::uint32_t kDirectStepBits = 0xf00;
constexpr int kDirectProbeStep = 4, kClimbStepMin = 6, kLandingStepMax = 64;
constexpr std::uint16_t kDimLux = 16;
constexpr std::uint8_t kReversalsMax = 3, kReplansMax = 9;
constexpr std::uint32_t kHillMin = 3, kAdaptiveHillMin = 5;

// Changes of the score, in whole percent.
constexpr std::uint64_t kRisePercent = 5, kNearPercent = 5, kSteepPercent = 7, kDropPercent = 4;
constexpr double kBlurPercent = 4;

// Gives the distance without its sign, cut to whole percent: 1049 against 1000 is 4, below a limit
// of 5. Callers have to know by other means whether the value went up or down.
std::uint64_t PercentOff(std::uint64_t value, std::uint64_t base) {
  return Quotient(AbsoluteDifference(value, base) * 100, base);
}
double PercentOff(double value, double base) { return std::abs(value - base) * 100 / base; }

// Each step of the approach covers 60 percent of the remaining distance.
int LandingStep(int distance) { return std::min(distance * 60 / 100 + 1, kLandingStepMax); }

}  // namespace

void CAFAFE::PeakTrackingAFStart(eAFPeakTrackingType type) {
  ActivitiesEnd();
  manual_.state = kMoveIdle;
  tracker_.state = TRACKING_START;
  tracker_.type = type;
  tracker_.hillCount = 0;
  scanStartTime_ = IspTimeCodeGet();
  RecordClear(scan_);
  RecordClear(tracker_.probes);
  RecordClear(tracker_.hill);
  RecordClear(vote_);
  history_.Clear(true);
  steps_.ClearFocusCurve();
  steps_.ClearBlurCurve();
}

void CAFAFE::ProcessPeakTrackingAF(sPeakTrackingOptions options, const sMetaData& meta) {
  if (!history_.IsLong()) options.filterBank = options.adaptive = options.faceTiles = options.blurMeasure = false;
  if (options.adaptive) options.speed = kTopSpeed;
  if (options.blurMeasure) SetBlurMObjectIdForAf();

  const auto source = options.useDesignated && special_.hasDesignated ? &FrameScores::designated
                      : special_.hasSingle                            ? &FrameScores::single
                                                                      : &FrameScores::whole;
  const Scores& scores = frame_.*source;
  tracker_.now.scores.weighted = scores.weighted;
  if (options.filterBank) tracker_.now.scores = scores;
  if (options.filterBank && options.blurMeasure) std::ranges::copy(frame_.blur[blurObject_].mean, tracker_.now.blur);
  if (tracker_.state != TRACKING_START) ++scan_.stepCount;
  ExpectationRaise(source);
  // A frame that had to wait does not become the previous one, so the next is compared with the
  // last sample really used.
  if (ProcessSinglePeakTrackingAF(options, meta)) tracker_.previous = tracker_.now;
}

// Returns false if the step has to wait for this lens position's blur measure.
bool CAFAFE::ProcessSinglePeakTrackingAF(const sPeakTrackingOptions& options, const sMetaData& meta) {
  // A call makes one transition, apart from START and GIVING_UP, which fall through so that the
  // lens moves in the same frame. Probing leads to a new plan, a climb or a landing; a climb ends
  // in a landing or starts again from an end of the range; a landing passes through ARRIVED and
  // FINISHED back to idle.
  const bool blurIsStale = options.blurMeasure && !decideBlurMDataValid(meta);
  switch (tracker_.state) {
    case TRACKING_IDLE:
      break;
    case TRACKING_START:
      TrackingBegin(options, meta);
      [[fallthrough]];
    case TRACKING_PLAN_REVERSED:
    case TRACKING_PLAN_FURTHER:
      ProbesPlan(options, meta);
      break;
    case TRACKING_PROBING:
      if (blurIsStale) return false;
      ProbeRecord(options);
      ProbeJudge(options);
      break;
    case TRACKING_CLIMB_FROM_PROBES:
    case TRACKING_CLIMB_FROM_END:
      ClimbBegin(options, meta);
      break;
    case TRACKING_CLIMBING:
      if (blurIsStale && options.adaptive) return false;
      Climb(options);
      break;
    case TRACKING_GIVING_UP:
      // Keeps TRACKING_FINISHED from overwriting the settled sample and position, since the lens
      // is on its way back to them.
      tracker_.returnWithoutSaving = true;
      tracker_.state = TRACKING_LANDING;
      [[fallthrough]];
    case TRACKING_LANDING:
      Land();
      break;
    case TRACKING_ARRIVED:
      tracker_.state = TRACKING_FINISHED;
      scanEndTime_ = IspTimeCodeGet();
      break;
    case TRACKING_FINISHED:
      // The lens was sent to position_ on an earlier frame, so now is the sample that belongs to
      // it and the two are stored as a pair. The exchange also clears the flag for the next run.
      if (!std::exchange(tracker_.returnWithoutSaving, false)) {
        settled_ = tracker_.now;
        settledPosition_ = position_;
      }
      tracker_.state = TRACKING_IDLE;
      break;
  }
  return true;
}

// Steps

// With the filter bank the table is in micrometres.
int CAFAFE::TableStep(const sPeakTrackingOptions& options, const sMetaData& meta, std::uint32_t speed,
                      int column) const {
  return Saturate<std::int16_t>(speedTable_->step[speed][column] / (options.filterBank ? FocusScale(meta) : 1));
}

int CAFAFE::LimitedStep(const sPeakTrackingOptions& options, const sMetaData& meta, int step, int column) const {
  step = std::min(step, TableStep(options, meta, kTopSpeed, column));
  // Steps are shorter when phase detection has focused already: 20 becomes 18, or 15 in the dark.
  return options.pdafFocused ? static_cast<int>(step / (Lux(meta) < kDimLux ? 1.3f : 1.1f)) : step;
}

// Probing

void CAFAFE::TrackingBegin(const sPeakTrackingOptions& options, const sMetaData& meta) {
  Tracker& t = tracker_;
  t.replans = t.reversals = 0;
  t.probeCount = kProbes;
  if (options.speed & kDirectStepBits) t.directClimbStep = options.speed & 0xff;
  const bool fromTable = options.speed <= kTopSpeed && t.directClimbStep == 0;
  t.probeStep = fromTable ? TableStep(options, meta, options.speed, kProbeColumn) : kDirectProbeStep;
  t.climbStep = fromTable ? TableStep(options, meta, options.speed, kClimbColumn) : t.directClimbStep;
  FocusObjectRecord();

  position_ = meta.af.targetPosition;
  // Without a requested direction the lens goes up from below this bound. With a climb step of 12
  // and a default position of 100 the last case gives 113, so 112 goes up and 113 down.
  const int upBelow = !options.filterBank ? 150
                      : options.adaptive  ? 128
                                          : t.climbStep + search_.params.defaultPosition + 1;
  const bool up =
      options.direction == AF_DIRECTION_UP || (options.direction != AF_DIRECTION_DOWN && position_ < upBelow);
  t.direction = up ? 1 : -1;
}

void CAFAFE::ProbesPlan(const sPeakTrackingOptions& options, const sMetaData& meta) {
  Tracker& t = tracker_;
  if (options.adaptive) {
    steps_.InitAdaptiveStepSizeParams(meta, search_.params.mainFiltersOnly, options.blurMeasure, false);
    t.step = meta.frameRate < kHighFrameRate && search_.params.fineStepEnable ? steps_.minimum : steps_.middle;
  } else {
    t.step = LimitedStep(options, meta, t.probeStep, kProbeColumn);
  }

  // A plan that would leave the range starts at that end and heads back: from position 10 going
  // down in steps of 8, end is -6, so the probes are 0, 8 and 16. This counts as a reversal, which
  // limits the turning back and forth.
  const int end = position_ + static_cast<int>(kProbes - 1) * t.direction * t.step;
  if (end < 0 || end > kMaxPosition) {
    position_ = end < 0 ? 0 : kMaxPosition;
    t.direction = end < 0 ? 1 : -1;
    t.replans = 0;
    ++t.reversals;
  }
  for (int i = 0; i < static_cast<int>(kProbes); ++i)
    t.planned[i] = Clamp(position_ + t.direction * i * t.step, 0, kMaxPosition);

  t.planStart = position_;
  t.reference = t.now;
  // A plan that goes further keeps the extremes, so a slope too gentle for three probes adds up
  // over several plans.
  if (t.state != TRACKING_PLAN_FURTHER) {
    t.highest = {};
    t.lowest.scores.weighted = std::numeric_limits<std::uint64_t>::max();
    std::ranges::fill(t.lowest.scores.filter, t.lowest.scores.weighted);
    std::ranges::fill(t.lowest.blur, 100);
  }
  t.state = TRACKING_PROBING;
  t.probe = 0;
  t.probeTarget = t.planned[0];
}

void CAFAFE::ProbeRecord(const sPeakTrackingOptions& options) {
  Tracker& t = tracker_;
  // The extremes are whole samples picked by one criterion. With the blur measure, lowest is the
  // least sharp sample, whose score need not be the lowest.
  const auto isBelow = [&](const Sample& a, const Sample& b) {
    return options.blurMeasure ? a.blur[kSharpnessL1] < b.blur[kSharpnessL1] : a.scores.weighted < b.scores.weighted;
  };
  // replans is also 0 after a reversal, even one at an end of the range, so the extremes start
  // over with that plan's first probe.
  const bool first = t.probe == 0 && t.replans == 0;
  if (first || isBelow(t.now, t.lowest)) t.lowest = t.now;
  if (first || isBelow(t.highest, t.now)) t.highest = t.now;

  t.probes[t.probe] = t.now.scores;
  history_.StoreJitterWindows(t.probe);
  if (options.faceTiles) history_.StoreJitterTiles(t.probe);
  if (options.blurMeasure) history_.UpdateOneShotJitterBlurMData(t.probe);
  GravityRecord(t.probe);
}

void CAFAFE::ProbeJudge(const sPeakTrackingOptions& options) {
  Tracker& t = tracker_;
  const std::uint32_t taken = t.probe + 1;
  const std::uint64_t score = t.now.scores.weighted;
  const double sharpness = t.now.blur[kSharpnessL1];
  bool rises, falls;
  // Adaptive tracking votes once, after the third probe. Otherwise each probe is judged: 1050
  // against a lowest of 1000 is 5 percent and rises. Without the blur measure, lowest and highest
  // include the current probe, so the unsigned distance is a rise from the one and a fall from the
  // other.
  if (options.adaptive) {
    const bool votes = taken == kProbes;
    if (votes) Vote(options.blurMeasure, t.step, Undefined::kFalls);
    rises = votes && vote_.Rises();
    falls = votes && vote_.Falls();
  } else {
    rises = PercentOff(score, t.lowest.scores.weighted) >= kRisePercent;
    falls = options.blurMeasure ? !(PercentOff(sharpness, t.highest.blur[kSharpnessL1]) <= kBlurPercent)
                                : PercentOff(score, t.highest.scores.weighted) >= kNearPercent;
  }
  // Adaptive tracking heeds the number of reversals here and not abort. Either way the lens goes
  // back to the last settled position.
  if (options.adaptive ? t.reversals >= kReversalsMax : options.abort)
    return LandingBegin(settledPosition_, TRACKING_GIVING_UP);

  if (rises) {
    t.state = TRACKING_CLIMB_FROM_PROBES;
    // Just the probes measured so far go into the hill: a rise at the second one gives 2.
    t.probeCount = taken;
  } else if (falls && t.reversals >= kReversalsMax) {
    // The score falls in every direction: the plan starts at the peak, which often is an end of the range.
    return LandingBegin(t.planStart, TRACKING_LANDING);
  } else if (falls) {
    t.state = TRACKING_PLAN_REVERSED;
    t.direction = -t.direction;
    t.replans = 0;
    ++t.reversals;
  } else if (taken < kProbes) {
    // position_ stays at the start of the plan while probing; probeTarget alone moves on, and
    // GetPeakTrackingMetaData sends the lens there.
    t.probeTarget = t.planned[++t.probe];
    return;
  } else if (t.replans++ < kReplansMax && t.reversals < kReversalsMax) {
    // A flat score with a clear gain in sharpness still starts a climb; otherwise the next plan
    // goes on in the same direction.
    const bool sharpens = options.blurMeasure && !options.adaptive &&
                          !(PercentOff(sharpness, t.lowest.blur[kSharpnessL1]) <= kBlurPercent);
    t.state = sharpens ? TRACKING_CLIMB_FROM_PROBES : TRACKING_PLAN_FURTHER;
  } else {
    return LandingBegin(settledPosition_, TRACKING_GIVING_UP);
  }
  // The next plan or climb sets out from the probe reached last, not from the start of this plan.
  position_ = t.probeTarget;
}

// Climbing

void CAFAFE::ClimbBegin(const sPeakTrackingOptions& options, const sMetaData& meta) {
  Tracker& t = tracker_;
  if (options.adaptive) {
    t.climbFrames = 0;
    steps_.ClearFocusCurve();
    steps_.ClearBlurCurve();
    ClimbStepAdapt(options);
  } else {
    t.step = LimitedStep(options, meta, t.climbStep, kClimbColumn);
  }

  // The probes lie on the climb already, so their positions, scores and window records become its
  // first samples under the same numbers. From an end of the range the hill starts with the sample
  // measured there.
  if (t.state == TRACKING_CLIMB_FROM_PROBES) {
    t.hillCount = t.probeCount;
    std::ranges::copy(t.planned, t.hillPositions);
    std::ranges::copy(t.probes, t.hill);
    for (std::uint32_t probe = 0; probe < t.probeCount; ++probe) history_.SaveJitterScores(probe);
  } else {
    t.hillCount = 0;
    history_.ClearWindows();
    HillAppend(options);
  }
  t.reference = t.highest;
  t.state = TRACKING_CLIMBING;
  position_ = Clamp(position_ + t.step * t.direction, 0, kMaxPosition);
}

void CAFAFE::ClimbStepAdapt(const sPeakTrackingOptions& options) {
  Tracker& t = tracker_;
  if (!options.adaptive) {
    // A change of 7 percent or more, in either direction, cuts the step to four fifths, but not
    // below 6. The smaller step stays for the rest of the climb: 20 becomes 16 and then 12.
    if (PercentOff(t.now.scores.weighted, t.previous.scores.weighted) >= kSteepPercent)
      t.climbStep = t.climbStep * 4 / 5;
    t.step = t.climbStep = std::max(t.climbStep, kClimbStepMin);
    return;
  }
  steps_.direction = t.direction;
  if (options.blurMeasure)
    steps_.GetPeakTrackingStepSizeFromBlurMSharpnessCurve(t.climbFrames, position_, t.now.blur, t.previous.blur,
                                                          t.reference.blur[kSharpnessL1]);
  else
    steps_.GetPeakTrackingStepSizeFromFocusCurve(t.climbFrames, position_, t.now.scores, t.previous.scores,
                                                 t.reference.scores);
  t.step = std::max(options.blurMeasure ? steps_.blurStep : steps_.current, 1);
  ++t.climbFrames;
}

// A full history loses its oldest sample.
void CAFAFE::HillAppend(const sPeakTrackingOptions& options) {
  Tracker& t = tracker_;
  // Position, score, gravity and window records of a sample share one index, so they move down
  // together and the new sample takes the last place.
  if (t.hillCount == Tracker::kHillMax) {
    --t.hillCount;
    for (std::uint32_t i = 0; i < t.hillCount; ++i) {
      t.hillPositions[i] = t.hillPositions[i + 1];
      t.hill[i] = t.hill[i + 1];
      scan_.gravity[i] = scan_.gravity[i + 1];
      history_.SaveNextScores(i);
    }
  }
  const std::uint32_t step = t.hillCount++;
  t.hillPositions[step] = position_;
  t.hill[step] = t.now.scores;
  GravityRecord(step);
  history_.StoreWindows(step, options.filterBank);
  if (options.faceTiles) history_.StoreTiles(step);
  if (options.blurMeasure) history_.StoreBlur(step);
}

void CAFAFE::Climb(const sPeakTrackingOptions& options) {
  Tracker& t = tracker_;
  ClimbStepAdapt(options);
  HillAppend(options);
  if (options.adaptive ? t.reversals >= kReversalsMax : options.abort)
    return LandingBegin(settledPosition_, TRACKING_LANDING);

  const bool better = options.blurMeasure ? t.now.blur[kSharpnessL1] > t.reference.blur[kSharpnessL1]
                                          : t.now.scores.weighted > t.reference.scores.weighted;
  const bool passed = IsPeakPassed(options);
  if (better) {
    // A new best wins over a passed peak, so the climb goes on.
    t.reference = t.now;
  } else if (passed) {
    return LandingBegin(HillPeak(options), TRACKING_LANDING);
  }
  CheckForPeakTrackingLimits(options, position_ + t.direction * t.step);
}

bool CAFAFE::IsPeakPassed(const sPeakTrackingOptions& options) {
  const Tracker& t = tracker_;
  // PercentOff has no sign, so this also holds for a rise; Climb ignores the answer when the
  // sample is better. A score of 960 against a reference of 1000 is 4 percent off and passes.
  if (!options.adaptive)
    return options.blurMeasure ? PercentOff(t.now.blur[kSharpnessL1], t.reference.blur[kSharpnessL1]) >= kBlurPercent
                               : PercentOff(t.now.scores.weighted, t.reference.scores.weighted) >= kDropPercent;
  const Scan scan = ScanOf({t.hillPositions, t.hillCount}, true);
  const bool vote = options.blurMeasure
                        ? search_.tensorBlurMSharpnessEarlyOut(blurObject_, scan) || steps_.blur.slopeTurned
                        : (!special_.hasSingle && search_.tensorFocusEarlyOut(scan)) || steps_.focus.slopeTurned;
  return vote && t.hillCount >= kAdaptiveHillMin;
}

// At an end of the range the climb is over, unless it is too short to interpolate: then it starts again from there.
void CAFAFE::CheckForPeakTrackingLimits(const sPeakTrackingOptions& options, int next) {
  const int limited = Clamp(next, 0, kMaxPosition);
  // A target exactly on the end is no overrun, and the climb goes there first. From position 4
  // going down in steps of 10, next is -6: with three samples the peak is interpolated, with two
  // the lens goes to 0 and ClimbBegin starts a new hill upwards.
  if (next != limited && tracker_.hillCount >= kHillMin) return LandingBegin(HillPeak(options), TRACKING_LANDING);
  position_ = limited;
  if (next == limited) return;
  tracker_.direction = next < 0 ? 1 : -1;
  tracker_.state = TRACKING_CLIMB_FROM_END;
}

std::uint16_t CAFAFE::HillPeak(const sPeakTrackingOptions& options) {
  const Scan scan = ScanOf({tracker_.hillPositions, tracker_.hillCount}, options.adaptive);
  MaxAngleRecord(tracker_.hillCount);
  if (!options.filterBank) return WeightedPeak(tracker_.hill, scan.positions);

  std::uint16_t peak;
  if (options.adaptive && options.blurMeasure) {
    peak = BlurPosition(scan, blurObject_ == kFaceObject);
  } else if (options.adaptive && decideAFTile4FD(options.faceTiles)) {
    peak = FacePosition(scan);
  } else {
    peak = search_.tensorSingleWinFocusLensPosPeakTracking(tracker_.hill, scan);
    if (options.adaptive) peak = SinglePositionOrAll(peak, scan);
  }
  // An invalid peak leaves the lens where it is. Position 0 is accepted all the same, unless
  // tracking is adaptive.
  return IsValidResult(peak) || (peak == 0 && !options.adaptive) ? peak : position_;
}

// Landing

void CAFAFE::LandingBegin(std::uint16_t target, ePeakTrackingAFState state) {
  // Takes the first step at once, and Land calls this again while more than one step remains. A
  // distance of 50 is covered in moves of 31, 12, 5 and 2; a single move is at most 64.
  tracker_.target = target;
  tracker_.state = state;
  const int distance = std::abs(position_ - target);
  if (distance != 0) position_ += target > position_ ? LandingStep(distance) : -LandingStep(distance);
}

void CAFAFE::Land() {
  const int distance = std::abs(position_ - tracker_.target);
  // LandingStep gives 2 for a distance of 2 and 1 for a distance of 0 or 1, so such a rest is
  // covered in one exact move and the state becomes ARRIVED.
  if (distance > LandingStep(distance)) return LandingBegin(tracker_.target, TRACKING_LANDING);
  position_ = tracker_.target;
  tracker_.state = TRACKING_ARRIVED;
}
