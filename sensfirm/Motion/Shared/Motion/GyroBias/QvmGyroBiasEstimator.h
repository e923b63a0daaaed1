#pragma once

#include <cstddef>
#include <cstdint>

#include "sensfirm/Motion/Shared/Math/QvmMath.h"
#include "sensfirm/Motion/Shared/Math/QvmStats.h"
#include "sensfirm/Motion/Shared/Motion/GyroBias/QvmGyroBiasRecord.h"

// Estimates the gyroscope's bias as a temperature model's value and a correction. Each axis has a scalar Kalman filter
// for its correction. Whenever an axis has hardly varied for 30 samples, their mean is taken as a measurement of the
// bias: a zero-velocity update. Rates are in rad/s, and samples come at 50 Hz.
class QvmGyroBiasEstimator {
 public:
  using Callback = void (*)(void* user);

  void start(Callback onUpdate, void* user);  // which is called whenever the estimate may have changed

  void setTemperatureBias(QvmVector3f bias, bool worstCase, float error);
  void biasFitReset();
  // Makes up for a change of the model, unless the host wants nothing but the model.
  void shiftCorrection(QvmVector3f delta) {
    if (!dynamicDisabled_) correction_ -= delta;
  }
  void setDynamicDisabled(bool disabled);
  void followActivity(bool isStatic, std::uint64_t time);

  // True when a still period has updated the correction.
  bool addSample(QvmVector3f rate, std::uint64_t time);
  // After a pause in the samples: a short one only widens the variances.
  void reset(std::uint64_t elapsed);
  void coldReset() { reset(kColdAfter); }

  bool isReady() const { return ready_; }
  bool isConverged() const { return converged_; }
  std::uint64_t lastTimestamp() const { return lastTimestamp_; }
  QvmVector3f correction() const { return correction_; }
  QvmVector3f variance() const { return variance_; }
  float uncertaintyDeg() const;
  QvmGyroBiasRecord record() const;  // without temperature, `updated` and gravity

 private:
  static constexpr std::uint64_t kColdAfter = 1800 * kQvmSecond;
  static constexpr QvmVector3f kColdVariance = QvmVector3::all(0.004f);

  void forgetCorrection();
  void addProcessNoise(std::uint64_t time);
  bool zupt(std::size_t axis, bool allStill);
  void feedGyro(std::uint64_t time);

  QvmRunningStats3<30> stats_;
  bool ready_ = false;
  bool converged_ = false;
  bool dynamicDisabled_ = false;
  bool worstCase_ = false;  // the model is unreliable, and the filter hasn't made up for it yet
  std::uint64_t lastTimestamp_ = 0;
  Callback onUpdate_ = nullptr;
  void* user_ = nullptr;
  QvmVector3f correction_{};
  QvmVector3f variance_ = kColdVariance;
  bool hasTemperatureBias_ = false;
  bool worstCaseInput_ = false;
  float modelError_ = 0;
  QvmVector3f temperatureBias_{};
  bool wasStatic_ = false;
  std::uint64_t staticSince_ = 0;
  bool relaxedMean_ = false;  // the device has lain still for so long that even a large mean must be bias
};
