#pragma once

#include "camfirm/common/math/Quaternion.h"

// Returns conj(b) * a, normalised: the rotation that leads from b to a.
inline _sQuaternion GVSMultiplyByInverseOfQuaternion(const _sQuaternion* a, const _sQuaternion* b) {
  return QuaternionProduct(QuaternionConjugate(*b), *a);
}
inline _sQuaternion GVSMultiplyQuaternions(const _sQuaternion* a, const _sQuaternion* b) {
  return QuaternionProduct(*a, *b);
}

// Radians about Z, X and Y.
struct sEulerAngles {
  double attitude, bank, heading;
};
sEulerAngles QuaternionToEulerAngle(_sQuaternion q);

struct ABWC_Worker {
  float threshold = 0.0261799f;  // radians
  float gain = 1.5f;
  float minBandwidth = 0.6f, maxBandwidth = 15;  // Hz
  float bandwidth = 0;
};

// One for each of the three Euler angles.
struct ABWC_Worker_Parameters {
  ABWC_Worker axes[3];
};
struct ABWC_WorkerStruct {
  ABWC_Worker axes[3];
};

void initAdaptiveBandwidthControllerWorkers(ABWC_WorkerStruct* workers, const ABWC_Worker_Parameters* parameters);
void cleanAdaptiveBandwidthControllerWorkers(ABWC_WorkerStruct* workers);

// A first-order low-pass of the attitude, whose bandwidth about each axis rises while the filter lags by more than the
// threshold and falls otherwise. So `filtered` follows a pan, and `residual` is the shake. `seconds` is the time step.
void perAxisAdaptiveBandwidthController(const _sQuaternion* attitude, _sQuaternion* filtered, double seconds,
                                        ABWC_WorkerStruct* workers, _sQuaternion* residual);
