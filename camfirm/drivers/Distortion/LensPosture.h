#pragma once

#include <cstdint>

#include "camfirm/common/math/Quaternion.h"
#include "camfirm/drivers/Distortion/LensPairRecords.h"

// Gravity pulls a lens off the axis that was calibrated, by an amount that depends on how the device is held. The
// shifts are fitted to trigonometric functions of gravity's azimuth and elevation.

struct LensShift {
  float x = 0;
  float y = 0;
};

// The shift under that gravity, in micrometres from an arbitrary origin.
LensShift unshifted_pc(eDistLens lens, const _sVector3d& gravity);

// The shift since the calibration, in pixels. The record may be null. The second is for the modules whose pose is of
// version sExtBaseCalData::kFloatPoseVersion, which the first calls it for.
LensShift PostureCorrection(eDistLens lens, const sDistortionCalData* record, const sDistExtCalData& pose,
                            const _sVector3d& gravity, float pixelSizeMm);
LensShift PostureCorrection_12616(eDistLens lens, const _sVector3d& gravity);
