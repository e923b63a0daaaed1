#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "sensfirm/Motion/Shared/Math/QvmLowPassFilter.h"
#include "sensfirm/Motion/Shared/Math/QvmStats.h"

// Smooths the barometer's pressure, in Pa, with a moving average of about five seconds. The window's length is chosen
// when the sample rate is known; until then a low-pass filter stands in. A gap in the samples starts it over.
class QvmAltitudeFilter {
 public:
  struct Output {
    float pressure;
    std::uint64_t time;  // for which it holds, which is some seconds ago
    float range;         // of the newest samples, in metres; -1 when unknown
  };

  static float altitudeOf(float pressure);  // metres, in the standard atmosphere

  // Nothing until the low-pass filter has settled.
  std::optional<Output> feed(float pressure, std::uint64_t time);
  void clear();  // also forgets the last output

  // Of the last outputs, for as long as they have followed each other closely.
  float meanPressure() const { return smoothed_.mean(); }
  float meanSpread() const { return spread_.mean(); }

 private:
  void restart(float pressure, std::uint64_t time);
  void chooseWindow(std::uint64_t time);
  float withoutSpike(float pressure);
  Output average(std::uint64_t time) const;
  void updateStatistics(const Output& output);

  QvmRingBuffer<float, 164> pressures_;
  QvmRingBuffer<float, 3> newest_;
  QvmLowPassFilter1 lowPass_;
  std::uint64_t startTime_ = 0;
  std::uint64_t lastTime_ = 0;  // 0: no sample yet
  float rate_ = 0;              // Hz; 0 until the ring is full
  std::size_t windowLength_ = 0;
  std::uint64_t delay_ = 0;
  std::optional<Output> last_;
  QvmRunningStats<6> smoothed_;
  QvmRunningStats<6> spread_;
};
