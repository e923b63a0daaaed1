/*
 * Limits the target of the outer loop and watches how the lens follows it. Each Compute call is
 * one sample: it filters the measured position, compares it with the output of the previous call,
 * lets Settled judge whether the wait is over, and then either learns a stop or waits longer. The
 * new target is clamped last, so a stop learnt in a call already limits that call's output.
 */
#include "camfirm/drivers/FOCUS/lens/EndStopClamp.h"

#include <cmath>
#include <cstdlib>

#include "camfirm/drivers/FOCUS/lens/Dump.h"
#include "camfirm/drivers/FOCUS/lens/LensMath.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace Focus {
namespace {

constexpr std::int32_t kMicrometre = 256;
constexpr std::int32_t kRearmedBottom = -110 * kMicrometre, kRearmedTop = 470 * kMicrometre;
constexpr std::uint16_t kSpreadStartsAt = 30;  // samples

}  // namespace

void EndStopClamp::ModeSet(int mode) {
  mode_ = mode;
  CLogger::Print("the new clamping mode is %d \n", mode);
  if (mode == OFF) extensions_ = 0;
  // ON keeps the learnt clamps and counts. REARM drops the clamps for wide limits, then goes on
  // working like ON, since Compute tests for OFF only.
  if (mode != REARM) return;
  settleWindow_ = extensionBase_ = rules_.rearmedWindow;
  extensionLimit_ = 100;
  bottom_ = kRearmedBottom;
  top_ = kRearmedTop;
  bottomArmed_ = topArmed_ = true;
  if (rules_.rearmingClearsCounts) extensions_ = detections_ = 0;
}

std::int32_t EndStopClamp::Compute(std::int32_t target, std::int32_t measured) {
  constexpr float kPole = 0.7267f, kInputWeight = 0.1367f;
  constexpr float kStall = 3 * kMicrometre, kSteadySpread = 2 * kMicrometre;
  if (mode_ == OFF) return target;

  // The weights add up to about 1 (0.7267 + 2 * 0.1367), so a resting lens leaves hardly any
  // residual of the filter's own.
  filtered_ = kPole * filtered_ + kInputWeight * (static_cast<float>(measured) + previousMeasured_);
  previousMeasured_ = measured;
  residual_ = output_ - filtered_;
  // Settled must stay the first operand: it counts the sample and updates the spread, and the
  // short circuit would otherwise skip it.
  still_ = !Settled() || std::fabs(residual_) < kStall;
  if (!still_) residualMax_ - residualMin_ < kSteadySpread ? StopLearn() : WindowExtend();

  previousOutput_ = output_;
  output_ = target > top_ ? top_ : std::max(target, bottom_);
  return output_;
}

bool EndStopClamp::Settled() {
  // A step of more than 1 µm between the last two outputs starts the wait again.
  if (std::abs(std::int64_t{output_} - previousOutput_) > kMicrometre) {
    settleCount_ = 0;
    previousStill_ = still_;
    return false;
  }
  if (++settleCount_ < kSpreadStartsAt) return false;
  if (settleCount_ == kSpreadStartsAt) {
    residualMin_ = residualMax_ = residual_;
    return false;
  }
  residualMin_ = std::min(residualMin_, residual_);
  residualMax_ = std::max(residualMax_, residual_);
  // The spread starts at sample 30, so even a window of 10 gives no verdict before sample 31.
  return settleCount_ > settleWindow_;
}

void EndStopClamp::WindowExtend() {
  if (extensions_ >= extensionLimit_) {
    ++detections_;
    return;
  }
  ++extensions_;
  // The next sample is number 30 again and restarts the spread. With a base of 10 the window
  // becomes 40, so the next verdict comes 12 samples later. The base is fixed, so repeated
  // extensions do not add up.
  settleCount_ = kSpreadStartsAt - 1;
  settleWindow_ = extensionBase_ + kSpreadStartsAt;
}

void EndStopClamp::StopLearn() {
  constexpr std::int32_t kMargin = 10 * kMicrometre, kShortestRange = 100 * kMicrometre;
  constexpr std::int32_t kBottomTargetsBelow = 50 * kMicrometre, kTopTargetsAbove = 150 * kMicrometre;
  constexpr std::int32_t kBottomStopsBelow = 90 * kMicrometre;
  // This recovers the filtered position. With an output of -100 µm and a lens resting at -80 µm,
  // the residual is -20 µm, the stop -80 µm and the new bottom clamp -70 µm.
  const std::int64_t stop = std::int64_t{output_} - Truncated(residual_);

  if (residual_ < 0) {
    if (!bottomArmed_ || output_ >= kBottomTargetsBelow || stop <= kRearmedBottom || stop >= kBottomStopsBelow) return;
    bottom_ = static_cast<std::int32_t>(stop + kMargin);
    bottomArmed_ = false;
    ++detections_;
    return;
  }
  // The top is judged by its distance from the current bottom clamp, so the result depends on
  // whether the bottom has been learnt. The stop must lie more than 110 µm above that clamp.
  const std::int64_t travel = stop - bottom_;
  if (!topArmed_ || output_ <= kTopTargetsAbove || travel - kMargin <= kShortestRange) return;
  if (travel > rules_.longestTravel) return;
  top_ = static_cast<std::int32_t>(stop - kMargin);
  topArmed_ = false;
}

void EndStopClamp::Print(const Dump& dump) const {
  // 1 means that the end is still armed, so its clamp has not been learnt since the last arming.
  dump.Line("Bottom End-Stop Flag                                     %8d\n", bottomArmed_);
  dump.Line("Top End-Stop Flag                                        %8d\n", topArmed_);
  dump.Z("Bottom End-Stop", bottom_);
  dump.Z("Top End-Stop", top_);
  dump("clamping mode", mode_);
  dump("still, previous still", still_, previousStill_);
  dump("extensions, detections", extensions_, detections_);
}

}  // namespace Focus
