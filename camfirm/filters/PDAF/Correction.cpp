// Notices a change of scene while the main estimate has no data, and plans the contrast sweep that finds the focus
// again.

#include <algorithm>
#include <span>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/PDAF/Controller.h"

namespace PDAF {
namespace {

struct Bounds {
  float min = kLensPositionMax, max = -kLensPositionMax;
};

Bounds BoundsOf(std::span<const float> values) {
  Bounds bounds;
  for (const float value : values) bounds = {std::min(bounds.min, value), std::max(bounds.max, value)};
  return bounds;
}

// How far the estimate may wander without a sweep. Video in the dark is more patient.
int RangeFor(Intent intent, const FrameInfo& frame) {
  const int position = frame.focusPos;
  const int range = position > 150 ? 20 : position > 100 ? 18 : position > 65 ? 16 : position > 45 ? 14 : 12;
  return intent == VIDEO ? range * Clamp(7 - 3 * frame.lux / 5.0f, 1, 4) : range;
}

// From near an end, the sweep covers the whole range.
void SweepPlan(bool nearer, Output& output) {
  constexpr int kStep = 20;
  int position = output.frame.focusPos;
  if (position < kStep || position > kLensPositionMax - kStep) {
    nearer = position < kStep;
    position = nearer ? 0 : kLensPositionMax;
  }
  const int end = nearer ? kLensPositionMax : 0;
  for (; nearer ? position < end : position > end; position += nearer ? kStep : -kStep)
    output.searchPositions[output.searchCount++] = position;
  output.searchPositions[output.searchCount++] = end;
  output.forcedTrigger = true;
}

void SweepLog(Intent intent, const Output& output) {
  const unsigned channel = output.frame.channel;
  CLogger::Print("PDAF:CH%u:Corr [2] triggering contrast AF, intent = %d pos[%d] = [\n", channel, intent,
                 output.searchCount);
  const std::uint8_t* p = output.searchPositions;
  int left = output.searchCount;
  for (; left >= 5; left -= 5, p += 5)
    CLogger::Print("PDAF:CH%u:Corr [2]  %3d, %3d, %3d, %3d, %3d%s\n", channel, p[0], p[1], p[2], p[3], p[4],
                   left == 5 ? " ]" : ",");
  if (left == 1) CLogger::Print("PDAF:CH%u:Corr [2]  %3d ]\n", channel, p[0]);
  if (left == 2) CLogger::Print("PDAF:CH%u:Corr [2]  %3d, %3d ]\n", channel, p[0], p[1]);
  if (left == 3) CLogger::Print("PDAF:CH%u:Corr [2]  %3d, %3d, %3d ]\n", channel, p[0], p[1], p[2]);
  if (left == 4) CLogger::Print("PDAF:CH%u:Corr [2]  %3d, %3d, %3d, %3d ]\n", channel, p[0], p[1], p[2], p[3]);
}

}  // namespace

void Correction::Restart() {
  std::ranges::fill(history, 0);
  std::ranges::fill(stableHistory, 0);
  stableIndex = counter = triggerCount = 0;
}

// Confidence is harder to gain than to keep.
void Correction::LimitsSet(Intent intent, bool confident) {
  constexpr struct { int confidence, valid; } kLimits[kIntents][2] = {{{3750, 9}, {2250, 6}}, {{2500, 6}, {1500, 4}}};
  minConf = kLimits[intent][confident].confidence;
  minValid = kLimits[intent][confident].valid;
}

void Correction::Bypass(Intent intent, const SceneDefocus& estimate) {
  Restart();
  last = {};
  totalConf = estimate.confidence;
  totalValid = estimate.validTiles;
  LimitsSet(intent, /*confident=*/true);
}

void Correction::Watch(Intent intent, const SceneDefocus& estimate, bool logs, Output& output) {
  constexpr int kSettledWithin = 15, kTriggersNeeded = 5, kUpdatesNeeded = 11;
  const float defocus = estimate.defocus;
  totalConf = estimate.confidence;
  totalValid = estimate.validTiles;
  if (counter < std::ssize(history)) {
    history[counter++] = defocus;
    return;
  }

  const Bounds before = BoundsOf(std::span(history).subspan(1)), lately = BoundsOf(stableHistory);
  const int range = RangeFor(intent, output.frame);
  last = {Saturate<int>(before.max), Saturate<int>(before.min), range, Saturate<int>(lately.max),
          Saturate<int>(lately.min)};
  stableHistory[stableIndex] = defocus;
  stableIndex = (stableIndex + 1) % std::size(stableHistory);
  const bool nearer = defocus > before.max + range, farther = defocus < before.min - range;
  const bool settled = defocus < lately.max + kSettledWithin && defocus > lately.min - kSettledWithin;
  const bool counts =
      (nearer || farther) && settled && totalConf >= minConf && totalValid >= minValid && estimate.peaked;
  triggerCount = counts ? triggerCount + 1 : 0;
  if (logs) {
    const unsigned channel = output.frame.channel;
    CLogger::Print("PDAF:CH%u:Corr [1] defocus = %f max = %f min = %f range = %d triggerCount = %d counter = %d\n",
                   channel, defocus, before.max, before.min, range, triggerCount, counter);
    CLogger::Print("PDAF:CH%u:Corr [1] totalConf = %d totalValid = %d total = %d minConf = %d minValid = %d\n", channel,
                   totalConf, totalValid, estimate.tiles, minConf, minValid);
    CLogger::Print("PDAF:CH%u:Corr [1] max_stable = %f min_stable = %f stableCount = %d\n", channel, lately.max,
                   lately.min, stableIndex);
  }
  if (triggerCount >= kTriggersNeeded && counter >= kUpdatesNeeded) {
    SweepPlan(nearer, output);
    if (logs) SweepLog(intent, output);
  }
  ++counter;
}

void Correction::Run(Intent intent, const SceneDefocus& estimate, bool logs, Output& output) {
  const FrameInfo& frame = output.frame;
  output.PositionHold();
  output.targetPos = frame.focusPos;
  output.minStep = output.maxStep = 0;
  output.controlWord = Output::kNoControlWord;
  std::ranges::fill(output.blendCurve, CurvePoint{});
  output.validPercent = output.confidencePercent = 100;
  output.available = true;
  if (logs) {
    CLogger::Print("PDAF:CH%u:Corr [0] running  defocus = %f focusPos = %d focusMethod = %d\n", frame.channel,
                   estimate.defocus, frame.focusPos, frame.focusMethod);
    CLogger::Print(
        "PDAF:CH%u:Corr [0] running  totalConf = %d totalValid = %d total = %d minConf = %d minValid = %d corrhisto = "
        "%d\n",
        frame.channel, estimate.confidence, estimate.validTiles, estimate.tiles, minConf, minValid, estimate.peaked);
  }
  if (frame.IsContrastRunning()) {
    if (logs) CLogger::Print("PDAF:CH%u:Corr [1] contrast sweep in progress\n", frame.channel);
    Restart();
  } else {
    Watch(intent, estimate, logs, output);
  }

  // While the correlation can tell a change of scene, the focus filter's own hint is not needed.
  output.muteFocusHint = totalConf >= minConf && totalValid >= minValid;
  LimitsSet(intent, output.muteFocusHint);
  if (output.muteFocusHint) {
    if (logs)
      CLogger::Print("PDAF:CH%u:Corr [3] enough confident, muteFocusHint = true, searchPosCount = %d\n", frame.channel,
                     output.searchCount);
    return;
  }
  if (logs)
    CLogger::Print("PDAF:CH%u:Corr [3] not confident, muteFocusHint = false, searchPosCount = 0\n", frame.channel);
  Restart();
  output.searchCount = 0;
  std::ranges::fill(output.searchPositions, 0);
}

}  // namespace PDAF
