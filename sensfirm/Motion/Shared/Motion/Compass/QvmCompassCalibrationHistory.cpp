/*
 * Collects compass fits and elects the one to use. A fit passes isAdmissible, then store, which
 * limits how fast entries accumulate, then elect, which compares groups of agreeing entries with
 * the present best. best_ is a copy with its own support_, so it outlives the entry it came from
 * when the ring overwrites that.
 */
#include "sensfirm/Motion/Shared/Motion/Compass/QvmCompassCalibrationHistory.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

using Record = QvmCompassCalibrationRecord;

constexpr std::size_t kConfirmingSupport = 3;
constexpr float kAgreeingDistance2 = 17.639997f;  // (4.2 µT)²
constexpr std::uint64_t kRecent = 7200 * kQvmSecond;

bool isAdmissible(const Record& record) {
  // Without an expected field the error is -1 and can't vouch for the fit, so the score must reach
  // 0.8 instead of 0.52.
  return record.magnitudeError < 0 ? record.score >= 0.8f : record.score >= 0.52f && record.magnitudeError <= 0.2f;
}

float squaredDistance(const Record& a, const Record& b) { return QvmVector3::squaredNorm(a.centre() - b.centre()); }

}  // namespace

void QvmCompassCalibrationHistory::clear() {
  entries_.clear();
  best_ = {};
  support_ = 0;
}

void QvmCompassCalibrationHistory::demoteBest() {
  entries_.clear();
  entries_.push(std::exchange(best_, {}));
  support_ = std::min<std::size_t>(support_, 1);
}

bool QvmCompassCalibrationHistory::add(const Record& record, std::uint64_t time) {
  if (isAdmissible(record)) {
    if (!store({record, time}) || !elect(time)) return false;
  } else {
    // A poor fit will do until there is a better one.
    if (!(record.score > std::max(best().score, 0.05f)) || support_ > 1) return false;
    // This fit doesn't enter entries_, and support_ stays at 0 or 1, so it can't count as
    // confirmed.
    best_ = {record, time};
  }
  best_.record.confirmed = support_ >= kConfirmingSupport;
  best_.record.source = Record::kHistory;
  return true;
}

// The better a fit, the sooner it may have an entry of its own.
bool QvmCompassCalibrationHistory::store(const Entry& entry) {
  if (entries_.empty() || entry.time >= nextAddTime_) {
    entries_.push(entry);
    nextAddTime_ = entry.time + 60 * kQvmSecond;
    return true;
  }
  const Record& record = entry.record;
  const std::uint64_t age = entry.time - entries_.newest().time;
  const bool isGood = record.score > 0.8f && record.magnitudeError >= 0;
  const bool isExcellent = record.score >= 0.95f || (isGood && record.magnitudeError <= 0.102f);
  // An entry added early leaves nextAddTime_ alone, so it doesn't delay the regular one. At 10 s
  // after the newest, a score of 0.85 with a known expected field earns an entry of its own; 0.7
  // merely replaces a newest entry that scores lower.
  if ((isGood && age >= 5 * kQvmSecond) || (isExcellent && age >= kQvmSecond))
    entries_.push(entry);
  else if (record.score > entries_.newest().record.score)
    entries_.newest() = entry;
  else
    return false;
  return true;
}

QvmCompassCalibrationHistory::Group QvmCompassCalibrationHistory::consistency(const Entry& anchor) const {
  // The anchor is one of entries_ and agrees with itself, so size reaches at least 1. The pointers
  // hold until the next push into the ring.
  Group group{&anchor, &anchor, 0};
  const float radius = anchor.record.radius();
  for (const Entry& entry : entries_) {
    if (squaredDistance(entry.record, anchor.record) >= kAgreeingDistance2 ||
        std::fabs(entry.record.radius() - radius) >= 0.2f * radius)
      continue;
    ++group.size;
    if (entry.record.score > group.candidate->record.score) group.candidate = &entry;
  }
  return group;
}

bool QvmCompassCalibrationHistory::elect(std::uint64_t time) {
  Group group = consistency(entries_.newest());
  const bool prefersNewest =
      group.size > support_ || (group.size == support_ && group.candidate->record.score >= best().score);

  // Older groups get their turn until one is large, recent and good.
  const auto convinces = [&] {
    return group.size >= kConfirmingSupport && time - group.anchor->time < kRecent &&
           group.candidate->record.score > 0.8f;
  };
  const bool hasChoice = entries_.count() >= kConfirmingSupport;
  for (std::size_t back = 1; hasChoice && back < entries_.count() && !convinces(); ++back) {
    const Group older = consistency(entries_.newest(back));
    // A lower score costs one member: against a group of 3 with 0.9, an older group with 0.8 needs
    // 5, since 0.8 is below 0.855.
    const bool scoresLower = older.candidate->record.score <= 0.95f * group.candidate->record.score;
    if (older.size > group.size + scoresLower) group = older;
  }

  const bool wins = !hasChoice                        ? prefersNewest && support_ <= kConfirmingSupport
                    : group.size < kConfirmingSupport ? prefersNewest
                                                      : beatsBest(group);
  if (!wins) return false;
  best_ = *group.candidate;
  support_ = group.size;
  return true;
}

// Close to the best a group must be larger or better. The farther away it is, the more it counts that it is newer,
// since the device's own field has then changed.
bool QvmCompassCalibrationHistory::beatsBest(const Group& group) const {
  constexpr float kNearDistance2 = 158.75998f;  // (12.6 µT)²
  const Record& candidate = group.candidate->record;
  const float gain = candidate.score - best().score;
  const bool isLarger = group.size > support_;
  const std::uint64_t time = std::max(group.candidate->time, group.anchor->time);
  const float distance2 = squaredDistance(candidate, best());

  // Against a best of 0.90 from 3 fits, 0.87 wins with a group of 4 and loses with one of 3.
  if (distance2 < kAgreeingDistance2) return (gain > -0.04f && isLarger) || (gain > 0 && group.size == support_);
  if (time <= best_.time) return false;
  // From 12.6 µT on, being newer is enough. Nearer, a group must also be two hours newer, larger,
  // or less than 0.1 worse in score.
  return distance2 >= kNearDistance2 || time > best_.time + kRecent || isLarger || gain > -0.1f;
}
