#pragma once

#include <cstdint>

#include "sensfirm/Motion/Shared/Math/QvmRingBuffer.h"

// Judges from the strength of the calibrated field whether its direction can be trusted. A good field keeps its
// strength, so the verdict changes only while the device turns, which is when a disturbance would show. Where the field
// is never quiet, the threshold slowly rises to what is usual there.
class QvmMagneticDisturbance {
 public:
  // `deviation` is the calibrated field's length less 1, at 100 Hz. `stability` is the tracker's.
  void feed(float deviation, float stability, std::uint64_t time);

  bool isFieldGood() const { return good_; }
  bool isConfirmed() const { return confirmed_; }  // the last sample spoke for a good field

 private:
  static constexpr float kLeastThreshold = 0.1f;

  float smooth(float deviation);
  float adaptThreshold(float top, std::uint64_t time);
  void followRotation(float deviation, float threshold, float stability);

  QvmRingBuffer<float, 5> inputs_;
  QvmRingBuffer<float, 4> outputs_;
  QvmRingBuffer<float, 10> recent_;
  QvmRingBuffer<float, 10> decimated_;
  std::uint32_t sinceDecimated_ = 0;
  float threshold_ = kLeastThreshold;
  std::uint64_t lastTime_ = 0;
  std::uint64_t quietTime_ = 0;
  bool rotating_ = false;
  float reference_ = 0;  // the deviation when the device came to rest
  bool good_ = false;
  bool confirmed_ = false;
};
