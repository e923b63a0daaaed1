#pragma once

#include "camfirm/filters/DCN/DetectorRecords.h"

// Double-exponential smoothing: it follows the level of a signal and the level's trend.
struct FwDetectorDblExpTemporalFilter {
  float filter(float sample);

  float alpha = 0.5f;
  float beta = 0.5f;
  sCIspFwDetectorTemporalFilterCheckpoint state = {};
};

// The same for angles. Samples are unwrapped, so the level is continuous; the output is in [base, base + 360).
struct FwDetectorDblExpTemporalDegreeAngleFilter : FwDetectorDblExpTemporalFilter {
  float filter(float degrees);

  float base = -180;
};
