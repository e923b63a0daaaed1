#pragma once

#include "camfirm/common/math/Quaternion.h"

// Rotations as 3x3 matrices, row by row.

// Writes the matrix that turns by the opposite of the quaternion, and returns `out`. Its terms have single precision.
double* GVSRotationMatrixFromQuaternion(double* out, double w, double x, double y, double z);
// Turns about the axis that `matrix` makes of the quaternion's own.
_sQuaternion GVSAlignQuaternion(_sQuaternion q, const double* matrix);
// Combines the turns about the three axes, in degrees, and returns `out`.
double* RotationMatrixFromAngles(double* out, float a, float b, float c);
