#pragma once

#include "camfirm/drivers/Algorithm/3A/Focus/MasterSlaveAFEstimator.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// The estimator with which the rear pair predicts one camera's focus position from the other's. It ignores
// measurements until it is initialised.
class CAMSAFWrapper : public CObject {
 public:
  using CObject::CObject;

  // Null takes the default parameters.
  void Initialize(const MasterSlaveAFEstimatorConfigParams* params) {
    params ? estimator_.setConfigParams(*params) : estimator_.setDefaultConfigParams();
    estimator_.reset();
  }
  // Both positions are in the same unit, and the time is in seconds since Initialize.
  void Update(float master, float slave, float time) { estimator_.update({master, slave, time}); }

  float GetSlope() const { return estimator_.outputs().estimate.slope; }
  float GetOffset() const { return estimator_.outputs().estimate.offset; }
  float GetOffsetCovariance() const { return estimator_.outputs().estimate.offsetVariance; }
  MasterSlaveAFEstimator::eStatus GetMeasurementStatus() const { return estimator_.outputs().status; }

 private:
  MasterSlaveAFEstimator estimator_;
};
