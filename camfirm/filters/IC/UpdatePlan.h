#pragma once

#include <cstdint>

#include "camfirm/filters/IC/CImageCaptureMultiQ.h"

namespace ic {

// How many sync points before its frame each kind of setting must be written.
struct UpdateLatencies {
  int exposure = 0;
  int gain = 0;
  int hdrRatio = 0;
  int strobe = 0;  // 1 if the update drives an illuminator. Each frame then has two sync points.
};

// The entries that one exposure result adds to a queue.
//
// The last entry describes the frame on which all settings are in effect, and each setting goes into the entry that
// lies its latency before that one. Entries that are already queued shorten the plan: a setting that falls before the
// plan's first entry is inserted into one of them. This way consecutive results take effect on consecutive frames.
class UpdatePlan {
 public:
  static constexpr int kEntriesMax = 5;

  // `readoutSlot` puts one more entry in front, which waits for the read-out sync. A plan that `joins` adds none, but
  // writes into the last update that is queued, whose latencies the queue must cover.
  UpdatePlan(CImageCaptureMultiQ& queue, const UpdateLatencies& latencies, bool readoutSlot, bool joins = false);
  UpdatePlan(const UpdatePlan&) = delete;
  UpdatePlan& operator=(const UpdatePlan&) = delete;
  ~UpdatePlan();  // Appends new entries to the queue.

  // Returns false if the queue has no room; nothing may be placed then.
  explicit operator bool() const { return count_ != 0; }

  // Returns the plan's own entry that lies `latency` before the last one, or null if there is none.
  const sUpdateEntry* Entry(int latency) const;

  // Puts a unit `latency` entries before the last one.
  template <class Payload>
  void Place(int latency, const Payload& payload) {
    UnitPlace(latency, sUpdateUnit(payload), false);
  }
  // Like Place, and makes that entry wait for the sync point at which the sensor's registers may be written.
  template <class Payload>
  void PlaceSynced(int latency, const Payload& payload) {
    UnitPlace(latency, sUpdateUnit(payload), true);
  }

 private:
  void UnitPlace(int latency, const sUpdateUnit& unit, bool synced);

  CImageCaptureMultiQ& queue_;
  const int queued_;
  const bool atReadoutSync_;
  const bool joins_;
  int count_ = 0;
  sUpdateEntry entries_[kEntriesMax];
};

}  // namespace ic
