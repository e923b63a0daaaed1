/*
 * Counts the floors climbed and descended on foot from altitudes and step counts. Altitudes are
 * brought onto a steady grid, and each step record then compares the newest with the one 5.12 s
 * before. A leg is a run in one direction and may hold several flights with level stretches
 * between them; a flight's height is credited only when enough steps go with it. Altitudes must be
 * fed before the step record that follows them in time, as a record that is not later than both
 * histories clears them.
 */
#include "sensfirm/Motion/Shared/Motion/Elevation/QvmFloorTracker.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "sensfirm/Motion/Shared/Math/QvmMath.h"
#include "sensfirm/Motion/Shared/QvmLogRing.h"

namespace {

constexpr float kFloorHeight = 3.4f;
constexpr std::uint64_t kGridStep = 320 * kQvmMillisecond;
constexpr std::uint64_t kLargestGap = 500 * kQvmMillisecond;
constexpr std::uint64_t kLookBack = 5120 * kQvmMillisecond;

float interpolate(const QvmTimedValue& before, const QvmTimedValue& after, std::uint64_t time) {
  return before.value +
         (after.value - before.value) * (static_cast<float>(time - before.time) / (after.time - before.time));
}

}  // namespace

void QvmFloorTracker::addAltitude(float altitude, std::uint64_t time) {
  const QvmTimedValue sample{altitude, time};
  // Remembered even when it is not stored, as the next sample may need it for interpolation.
  const std::optional<QvmTimedValue> previous = std::exchange(lastSample_, sample);
  if (elevationBuffer_.empty()) return elevationBuffer_.push(sample);
  const std::uint64_t due = elevationBuffer_.newest().time + kGridStep;
  if (time < due) return;
  // With the last entry at 0 ms, samples of 10.0 m at 300 ms and 10.2 m at 340 ms store 10.1 m at
  // 320 ms. Without a close neighbour before the due time, the sample itself is stored and the
  // grid goes on from there.
  const bool hasNeighbours = previous && previous->time < due && time - previous->time <= kLargestGap;
  elevationBuffer_.push(hasNeighbours ? QvmTimedValue{interpolate(*previous, sample, due), due} : sample);
}

void QvmFloorTracker::addSteps(const QvmStepRecord& record) {
  // The late record is dropped along with both histories, while the leg and the tallies stay.
  if (!isInOrder(record.time)) {
    elevationBuffer_.clear();
    stepHistory_.clear();
    return;
  }
  stepHistory_.push(record);
  if (!elevationBuffer_.empty()) track();
}

bool QvmFloorTracker::isInOrder(std::uint64_t time) const {
  if (!elevationBuffer_.empty() && time <= elevationBuffer_.newest().time) {
    QVM_LOG("fElevationBuffer timestamp did not move forward, timestamp, %llu", time);
    return false;
  }
  if (!stepHistory_.empty() && time <= stepHistory_.newest().time) {
    QVM_LOG("fStepHistory timestamp did not move forward, timestamp, %llu", time);
    return false;
  }
  return true;
}

// Nothing when the buffer does not reach back to the time, or when the entry before it is over 500
// ms older.
std::optional<float> QvmFloorTracker::altitudeAt(std::uint64_t time) const {
  for (std::size_t i = 1; i < elevationBuffer_.count(); ++i) {
    const QvmTimedValue& before = elevationBuffer_.at(i - 1);
    if (before.time <= time && time <= elevationBuffer_.at(i).time && time - before.time <= kLargestGap)
      return interpolate(before, elevationBuffer_.at(i), time);
  }
  return std::nullopt;
}

// Takes the first record at or after the time, else the newest, so the history must not be empty.
// With 10 steps at 1 s and 14 at 3 s, the count at 2 s is 14.
std::uint32_t QvmFloorTracker::stepsAt(std::uint64_t time) const {
  for (const QvmStepRecord& record : stepHistory_)
    if (record.time >= time) return record.totalSteps;
  return stepHistory_.newest().totalSteps;
}

void QvmFloorTracker::track() {
  constexpr float kStartsLeg = 0.75f;
  constexpr float kKeepsLeg = 0.5f;
  const auto [altitude, now] = elevationBuffer_.newest();
  const std::uint64_t from = std::exchange(trackedUntil_, now);
  const std::optional<float> earlier = altitudeAt(now - kLookBack);
  // An unknown earlier altitude makes the change 0. Any change other than 0 therefore proves that
  // earlier holds a value, which the lines below rely on.
  const float change = altitude - earlier.value_or(altitude);

  // Keeping on takes less than starting: a climb that began with 0.8 m goes on at 0.6 m, and its
  // flight ends at 0.4 m. What was still gained since the last record is added first.
  if (change * leg_.sign() < kKeepsLeg) {
    const bool hasLastSteps = leg_.flight.seconds && altitude * leg_.sign() > leg_.lastAltitude * leg_.sign();
    if (hasLastSteps) extendLeg(altitude, from, now);
    finishFlight();
  }
  // Only a clear reversal ends the leg, not a landing. Its flight is already finished by then, and
  // the opposite leg can start in this same call.
  if (change * leg_.sign() < -kStartsLeg) finishLeg();
  if (leg_.direction == kLevel && std::fabs(change) > kStartsLeg) {
    // The altitude further back counts, unless the device still went the other way then.
    const std::optional<float> first = altitudeAt(now - 2 * kLookBack);
    const bool hasFirst = first && (*earlier - *first) * change >= 0;
    leg_ = {.direction = change > 0 ? kUp : kDown,
            .start = now - (hasFirst ? 2 * kLookBack : kLookBack),
            .lastAltitude = hasFirst ? *first : *earlier};
    extendLeg(altitude, now - kLookBack, now);
  } else if (change * leg_.sign() >= kKeepsLeg) {
    const bool isNewFlight = leg_.flight.seconds == 0;
    // A further flight of the same leg also began before it was noticed, so it is counted from the
    // look-back on.
    if (isNewFlight) leg_.lastAltitude = *earlier;
    extendLeg(altitude, isNewFlight ? now - kLookBack : from, now);
  }
  leg_.lastAltitude = altitude;
}

// Height is credited one record late, since the start of a ride in a lift looks like stairs.
void QvmFloorTracker::extendLeg(float altitude, std::uint64_t from, std::uint64_t to) {
  Flight& flight = leg_.flight;
  const float previousHeight = flight.height;
  // The sign makes the height positive on the way down as well.
  flight.height += (altitude - leg_.lastAltitude) * leg_.sign();
  flight.seconds += QvmSeconds(to - from);
  flight.steps += stepsAt(to) - stepsAt(from);
  creditIfOnFoot(previousHeight);
}

// A floor of 3.4 m takes at least 10 steps up or 12 down, within some 28 s. Credit never falls, so
// a later stretch that fails the test leaves the height credited so far.
void QvmFloorTracker::creditIfOnFoot(float height) {
  constexpr float kLeastGrade = 0.12f;  // m/s
  const float leastStepsPerMetre = leg_.direction == kUp ? 2.73f : 3.3f;
  Flight& flight = leg_.flight;
  if (flight.steps > leastStepsPerMetre * flight.height && flight.height >= kLeastGrade * flight.seconds)
    flight.credited = std::max(flight.credited, height);
}

void QvmFloorTracker::finishFlight() {
  // No further record will confirm the last stretch, so the full height is tested now.
  creditIfOnFoot(leg_.flight.height);
  leg_.credited += std::exchange(leg_.flight, {}).credited;
}

// More than half a floor counts as a whole one; less is carried over.
void QvmFloorTracker::finishLeg() {
  Tally& tally = leg_.direction == kUp ? ascent_ : descent_;
  const float rest = std::fmod(tally.remainder + leg_.credited, kFloorHeight);
  const bool roundsUp = rest > kFloorHeight / 2;
  // A remainder of 0.5 m and 5 m credited leave 2.1 m, which makes 1 + 1 floors; with 4 m, 1.1 m
  // is carried over. floors() still needs the leg, so it is cleared only afterwards.
  tally = {floors(leg_.direction) + roundsUp, roundsUp ? 0 : rest};
  leg_ = {};
}

// Includes the leg under way, so the count rises during a climb, but only by whole floors;
// rounding up waits for the leg's end.
std::uint32_t QvmFloorTracker::floors(Direction direction) const {
  const Tally& tally = direction == kUp ? ascent_ : descent_;
  return tally.floors +
         QvmTruncate<std::uint32_t>(
             (tally.remainder + (leg_.direction == direction ? leg_.credited + leg_.flight.credited : 0)) /
             kFloorHeight);
}
