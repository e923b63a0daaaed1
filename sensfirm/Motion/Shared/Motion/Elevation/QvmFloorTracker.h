#pragma once

#include <cstdint>
#include <optional>

#include "sensfirm/Motion/Shared/Math/QvmRingBuffer.h"
#include "sensfirm/Motion/Shared/QvmActivityRecords.h"

// Counts the floors that the user climbs and descends on foot. A leg begins when the altitude has changed enough within
// two step records, and lasts until it changes the other way. A pause ends one of its flights and settles what that is
// worth, since a lift may follow stairs. The height of a flight counts only if there were steps enough for it, which
// rules out a lift, and if it was steep enough, which rules out the weather. Altitudes are in metres.
class QvmFloorTracker {
 public:
  enum Direction : std::int8_t { kDown = -1, kLevel = 0, kUp = 1 };

  void addAltitude(float altitude, std::uint64_t time);
  void addSteps(const QvmStepRecord& record);  // every 2.56 s

  std::uint32_t floorsAscended() const { return floors(kUp); }
  std::uint32_t floorsDescended() const { return floors(kDown); }
  Direction direction() const { return leg_.direction; }
  std::uint64_t legStart() const { return leg_.start; }

 private:
  struct Tally {
    std::uint32_t floors = 0;
    float remainder = 0;
  };
  struct Flight {
    float height = 0;
    float seconds = 0;
    std::uint32_t steps = 0;
    float credited = 0;  // of the height
  };
  struct Leg {
    float sign() const { return direction; }

    Direction direction = kLevel;
    std::uint64_t start = 0;
    float lastAltitude = 0;
    float credited = 0;  // of the flights before this one
    Flight flight{};
  };

  bool isInOrder(std::uint64_t time) const;
  std::optional<float> altitudeAt(std::uint64_t time) const;
  std::uint32_t stepsAt(std::uint64_t time) const;
  void track();
  void extendLeg(float altitude, std::uint64_t from, std::uint64_t to);
  void creditIfOnFoot(float height);
  void finishFlight();
  void finishLeg();
  std::uint32_t floors(Direction direction) const;

  std::optional<QvmTimedValue> lastSample_;
  QvmTimedRing<48> elevationBuffer_;  // every 320 ms
  QvmRingBuffer<QvmStepRecord, 16> stepHistory_;
  std::uint64_t trackedUntil_ = 0;
  Leg leg_;
  Tally ascent_;
  Tally descent_;
};
