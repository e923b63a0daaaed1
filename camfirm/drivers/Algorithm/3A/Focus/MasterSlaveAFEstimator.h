#pragma once

#include <cstdint>

#include "camfirm/bases/MasterSlaveAFEstimatorConfigParams.h"

struct MasterSlaveAFEstimatorInputs {
  float master;
  float slave;
  float time;  // seconds
};

// Estimates the line slave = slope x master + offset between the focus positions of two cameras.
//
// It is a scalar Kalman filter that corrects either the offset or the slope with each measurement; both variances grow
// with time. A measurement too far from the prediction is rejected. When several rejected ones in a row agree with each
// other, the offset has jumped, as after a drop of the device, and starts again from their mean.
class MasterSlaveAFEstimator {
 public:
  enum eStatus : std::uint32_t { kAccepted = 0, kRejected = 3, kReinitialised = 4 };
  enum eMode : std::uint32_t { kOffsetMode = 0, kSlopeMode = 1 };
  enum eError : std::uint32_t { kDisabled = 0x10, kMasterOutOfRange = 0x20, kSlaveOutOfRange = 0x40 };
  enum eDiagnostic : std::uint32_t { kWindowTooLong = 1, kWindowTooShort = 2, kWindowDisabled = 4, kWindowNotFull = 8 };

  struct Estimate {
    float slope = 0;
    float offset = 0;
    float slopeVariance = 0;
    float offsetVariance = 0;
  };
  struct Outputs {
    Estimate estimate;
    float slopeGain = 0;  // 0 while the other is estimated, like the next
    float offsetGain = 0;
    eMode mode = kOffsetMode;
    float innovation = 0;
    float innovationVariance = 0;
    float normalisedInnovation = 0;  // squared
    float acceptedTime = 0;
    eStatus status = kAccepted;
    std::uint32_t errors = 0;  // they accumulate
    std::uint32_t diagnostics = 0;
    std::uint32_t updates = 0;
  };

  // Either one enables the estimator. An outlier window of an invalid length leaves the window as it was.
  void setDefaultConfigParams() { setConfigParams({}); }
  void setConfigParams(const MasterSlaveAFEstimatorConfigParams& params);
  void reset();
  // Inputs outside their ranges only set an error.
  void update(const MasterSlaveAFEstimatorInputs& inputs);
  const Outputs& outputs() const { return outputs_; }

 private:
  static constexpr std::uint32_t kWindowMin = 3, kWindowMax = 5;

  struct Outliers {
    float master[kWindowMax];
    float slave[kWindowMax];
    std::uint32_t count;
    float meanResidual;
    float residualVariance;
  };

  Estimate initialEstimate() const;
  Estimate predict(float time);
  void outlierTake(const MasterSlaveAFEstimatorInputs& inputs);
  void modeChoose();

  MasterSlaveAFEstimatorConfigParams config_;
  bool enabled_ = false;
  Outputs outputs_;
  Estimate state_;
  float largestMaster_ = 0;  // of the accepted measurements
  Outliers outliers_ = {};
  std::uint32_t windowLength_ = kWindowMin;
  float windowSlope_ = 0;
  bool windowEnabled_ = false;
};
