#pragma once

#include <cstdint>

// The tuning of the Kalman filter that estimates the slave camera's focus position as a line over the master's.
struct MasterSlaveAFEstimatorConfigParams {
  std::uint32_t enable = 1;
  std::uint32_t modeLock = 1;  // 1: estimates only the offset; 0: alternates between offset and slope
  float slopeProcessNoise = 2.25e-6f;
  float offsetProcessNoise = 2.5e-5f;
  float slopeVarianceGrowth = 1.5e-6f;  // per second
  float offsetVarianceGrowth = 1e-7f;
  float slopeVarianceThreshold = 0.012f;  // for returning to the offset
  float offsetVarianceThreshold = 2e-5f;  // for changing to the slope
  float slopeVarianceMin = 1e-4f;
  float offsetVarianceMin = 2.25e-6f;
  float slopeVarianceMax = 0.02f;  // the two maxima are also the initial variances
  float offsetVarianceMax = 0.01f;
  float masterMin = 3.95f;
  float masterMax = 4.04f;
  float slaveMin = 6.55f;
  float slaveMax = 6.75f;
  float initialSlope = 2.72f;
  float initialOffset = -4.2f;
  float masterReference = 0;  // subtracted from the inputs
  float slaveReference = 0;
  float innovationGate = 9;
  std::uint32_t outlierWindow = 3;  // 3 to 5 samples
  float outlierVarianceThreshold = 1e-4f;
  float reinitVarianceFactor = 2;
  float reinitVarianceCap = 0.01f;
};
static_assert(sizeof(MasterSlaveAFEstimatorConfigParams) == 100);
