#pragma once

#include "sensfirm/Motion/Shared/Math/QvmRingBuffer.h"

// Averages pace and cadence over a run of step records whose paces agree, or change steadily.
class QvmStepConsistency {
 public:
  void update(float steps, float seconds, float metres);

  float pace() const { return pace_; }        // s/m; 0 while unknown
  float cadence() const { return cadence_; }  // steps/s

 private:
  struct Entry {
    float pace() const { return seconds / metres; }

    float steps;
    float seconds;
    float metres;
  };

  bool continuesRun() const;
  void average();

  bool established_ = false;
  int misses_ = 0;  // records in a row without a distance
  int breaks_ = 0;  // records in a row that fitted no run
  QvmRingBuffer<Entry, 3> recent_;
  QvmRingBuffer<Entry, 4> run_;
  float pace_ = 0;
  float cadence_ = 0;
};
