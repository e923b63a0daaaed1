/*
 * Splits an EIT, the light to collect in clock ticks at a gain of 1, into a time and an 8.8 gain.
 * Load has to run first, and again if the clock changes, since the look-ups use the tick values it
 * computes. LookUp turns away tables of the wrong size and leaves the choice to Split, which
 * answers short exposures directly and sends the rest through BuildCurve, PointOnCurve and
 * OnFlickerGrid. GainOnLogCurve is a separate reading of the same entries.
 */
#include "camfirm/drivers/Algorithm/3A/ExposureGainTable.h"

#include <algorithm>

#include "camfirm/bases/sAEMetaData.h"
#include "camfirm/drivers/Algorithm/3A/ExposureArithmetic.h"

// A table describes a staircase in the plane of time and gain. Each entry has two corners: its time at the gain of the
// entry before, and its time at its own gain. The look-up rounds the entries' times to flicker periods, walks to the
// first corner that collects enough light, and rounds the resulting time to flicker periods again, with the gain making
// up the difference. Gains need not ascend, so the result may jump to a longer time at a lower gain.

namespace AE {
namespace {

struct Point {
  std::uint64_t time;
  std::uint64_t gain;
};

struct Curve {
  Point steps[ExposureGainTable::kEntriesMax + 1];
  std::size_t count = 0;

  const Point& Last() const { return steps[count - 1]; }
  std::uint64_t LastGain() const { return count == 0 ? kUnityGain : Last().gain; }
};

Point AtTime(std::uint64_t eit, std::uint64_t time) { return {time, NearestGainFor(eit, time)}; }

Curve BuildCurve(std::span<const sExposureGainLUTEntry> table, const LookUpLimits& limits) {
  const std::uint32_t ceiling = std::min(std::max<std::uint32_t>(limits.gainCap, kUnityGain), table.back().gain);
  Curve curve;
  for (const sExposureGainLUTEntry& entry : table) {
    Point step{entry.eitTicks, std::min(entry.gain, ceiling)};
    if (limits.flickerPeriod != 0 && step.time >= limits.flickerPeriod) {
      const std::uint16_t periods = limits.flicker.Periods(step.time);
      const std::uint64_t up = limits.flicker.Ticks(periods + 1);
      // `count` is still this entry's own index here, so the test picks the last but one. After a
      // higher gain, or with the limit in the way, the time is rounded down, but not to zero
      // periods.
      const bool isLimited =
          curve.count + 2 == table.size() && limits.penultimateTime != 0 && up > limits.penultimateTime;
      const bool roundsUp = (curve.LastGain() <= step.gain && !isLimited) || periods == 0;
      step.time = roundsUp ? up : limits.flicker.Ticks(periods);
    }
    curve.steps[curve.count++] = step;
  }

  // One more step reaches the sensor's limits where the table ends short of them.
  const Point last = curve.Last();
  // The last 1/256 of maxTime is ignored, so 25500 of 25600 ticks counts as reaching it. A maxTime
  // of 0 adds no time.
  const bool hasMoreTime = last.time < limits.maxTime * 255 / 256;
  const bool hasMoreGain = limits.gainCap > ceiling;
  if (hasMoreTime || hasMoreGain)
    curve.steps[curve.count++] = {hasMoreTime ? limits.maxTime : last.time, hasMoreGain ? limits.gainCap : last.gain};
  return curve;
}

Point PointOnCurve(std::uint64_t eit, const Curve& curve) {
  std::uint64_t gain = kUnityGain;
  for (const Point& step : std::span(curve.steps, curve.count)) {
    // Light is spent on time at the gain before, then on gain. With steps {1000, 512} and {2000,
    // 1024}, an EIT of 800 gives 800 ticks at 256, 1500 gives 1000 at 384, and 3000 gives 1500 at
    // 512.
    if (eit <= WithGain(step.time, gain)) return {Quotient((eit << 8) + gain / 2, gain), gain};
    if (eit <= WithGain(step.time, step.gain)) return AtTime(eit, step.time);
    gain = step.gain;
  }
  return curve.Last();
}

Point OnFlickerGrid(std::uint64_t eit, Point point, const LookUpLimits& limits) {
  if (limits.flickerPeriod == 0) return point;
  const std::uint16_t periods = limits.flicker.Periods(point.time);
  const std::uint64_t up = limits.flicker.Ticks(periods + 1);
  const bool upFits = up <= eit && (limits.maxTime == 0 || up <= limits.maxTime);
  if (periods == 0) return upFits ? AtTime(eit, up) : point;
  const Point down = AtTime(eit, limits.flicker.Ticks(periods));
  // Goes up where rounding down would need more gain than the curve gave. With periods of 1000
  // ticks, an EIT of 5000 at 2500 ticks and gain 512 becomes 3000 ticks at 427, not 2000 at 640.
  return point.gain < down.gain && upFits ? AtTime(eit, up) : down;
}

Point Split(std::uint64_t eit, std::span<const sExposureGainLUTEntry> table, const LookUpLimits& limits) {
  const std::uint64_t wholeLines = Quotient(eit, limits.lineLength) * limits.lineLength;
  if (eit <= limits.flickerPeriod) return AtTime(eit, wholeLines);
  if (table.back().eitTicks < limits.flickerPeriod) {
    const Point point = AtTime(eit, std::min(table.back().eitTicks, wholeLines));
    return {point.time, std::min<std::uint64_t>(point.gain, limits.maxHighGain)};
  }

  const Curve curve = BuildCurve(table, limits);
  // Without this, an EIT beyond the curve's end would get too high a gain when its time is changed
  // below.
  eit = std::min(eit, WithGain(curve.Last().time, curve.Last().gain));
  Point point = PointOnCurve(eit, curve);
  if (point.time < limits.minTime) point = AtTime(eit, limits.minTime);
  if (limits.maxTime != 0 && point.time > limits.maxTime) point = AtTime(eit, limits.maxTime);
  return OnFlickerGrid(eit, point, limits);
}

}  // namespace

void ExposureGainTable::Load(std::span<const sCAEExpGainEntry> from, std::uint8_t newSource, std::uint32_t clock) {
  constexpr std::uint64_t kNanosecondsPerSecond = 1'000'000'000;
  source = newSource;
  count = static_cast<std::uint16_t>(std::min<std::size_t>(from.size(), kEntriesMax));
  for (std::uint32_t i = 0; i < count; ++i)
    entries[i] = {from[i].nanoseconds, from[i].gain,
                  QuotientNearest(from[i].nanoseconds * clock, kNanosecondsPerSecond)};
}

TimeAndGain LookUp(std::uint64_t eit, std::span<const sExposureGainLUTEntry> table, const LookUpLimits& limits) {
  if (table.empty() || table.size() > ExposureGainTable::kEntriesMax) return {};
  const Point point = Split(eit, table, limits);
  // Split's early returns do not look at gainCap, so it is applied here for all paths.
  return {Saturate<std::uint32_t>(point.time),
          Saturate<std::uint16_t>(std::min<std::uint64_t>(point.gain, limits.gainCap))};
}

float GainOnLogCurve(std::uint64_t eit, std::span<const sExposureGainLUTEntry> table) {
  if (table.empty()) return kUnityGain;
  if (eit <= table.front().eitTicks) return static_cast<float>(table.front().gain);
  if (eit >= table.back().eitTicks) return static_cast<float>(table.back().gain);

  const auto above = std::ranges::find_if(table, [eit](const auto& entry) { return entry.eitTicks >= eit; });
  const auto below = above - 1;
  const auto logRatio = [](std::uint64_t a, std::uint64_t b) {
    return std::log10(static_cast<float>(a) / static_cast<float>(b));
  };
  // Between 1000 ticks at 256 and 4000 at 1024, an EIT of 2000 gives t = 0.5 and a gain of 512.
  const float t = logRatio(eit, below->eitTicks) / logRatio(above->eitTicks, below->eitTicks);
  return std::pow(10.f, t * logRatio(above->gain, kUnityGain) + (1 - t) * logRatio(below->gain, kUnityGain)) *
         kUnityGain;
}

}  // namespace AE
