#pragma once

#include <cstddef>
#include <cstdint>

#include "sensfirm/Motion/Shared/Math/QvmRingBuffer.h"
#include "sensfirm/Motion/Shared/Motion/Compass/QvmCompassCalibrationRecord.h"

// The last good fits, about one a minute, among which the best is elected: the highest score within the largest group
// of fits that agree. A single fit in a disturbed place thus cannot replace a calibration that many have confirmed.
class QvmCompassCalibrationHistory {
 public:
  // True when a new best was elected.
  bool add(const QvmCompassCalibrationRecord& record, std::uint64_t time);
  const QvmCompassCalibrationRecord& best() const { return best_.record; }

  void clear();
  // Keeps the best fit as the only entry, but no longer as the best.
  void demoteBest();

 private:
  struct Entry {
    QvmCompassCalibrationRecord record;
    std::uint64_t time = 0;
  };
  // The entries that agree with one of them.
  struct Group {
    const Entry* anchor;
    const Entry* candidate;  // the one with the highest score
    std::size_t size;
  };

  bool store(const Entry& entry);
  Group consistency(const Entry& anchor) const;
  bool elect(std::uint64_t time);
  bool beatsBest(const Group& group) const;

  std::uint64_t nextAddTime_ = 0;
  QvmRingBuffer<Entry, 15> entries_;
  Entry best_;
  std::size_t support_ = 0;  // the size of the best's group
};
