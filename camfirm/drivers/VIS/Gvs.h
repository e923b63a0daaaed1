#pragma once

#include <span>

#include "camfirm/drivers/VIS/GvsRecords.h"

// Electronic video stabilisation. The camera's attitude, as the gyroscope gives it, is smoothed into that of a virtual
// camera, and each frame is warped into what the virtual camera would have seen. A rolling shutter exposes the rows one
// after the other, so the frame is cut into slices with attitudes of their own, and the output into bands with matrices
// of their own. The correction is limited to what the margins around the output allow.
//
// The caller owns one storage core for each camera and calls, from one task:
//   once       GVSProessInitCore, GVSProessInitCore2, GVSInitHallContext
//   per frame  GVSSetupValidInputRect, GVSSetupParameters, GVSGetPicIn, GVSProcessOneFrame

// Returns -1 for an impossible number of slices or band height, and -2 for an unknown input mode.
int GVSProessInitCore(_sGVSStorageCore& core, const _sGVSOptionIn& options);
int GVSProessInitCore2(_sGVSStorageCore& core, const _sGVSOptionIn& options);
inline void GVSPrintOptionIn(const _sGVSOptionIn&) {}

// Restarts the mean of the lens shift, or leaves the mean in the samples.
void GVSUpdateHallContext(_sGVSStorageCore& core, bool first, bool raw);
inline void GVSInitHallContext(_sGVSStorageCore& core) { GVSUpdateHallContext(core, true, true); }

void GVSSetupValidInputRect(_sGVSStorageCore& core, const _sGvsRect& valid);
// Sets the size of the frame, and of the output in its middle.
void GVSSetupParameters(_sGVSStorageCore& core, std::int32_t width, std::int32_t height, std::int32_t cropWidth,
                        std::int32_t cropHeight);
void GVSGetPicIn(const _sGVSFrameIn& in, _sGVSPicInData& pic);
// Writes the matrix of each band, from the output's first row to its last. The first frame, and one without attitudes,
// gets the pure zoom.
int GVSProcessOneFrame(_sGVSStorageCore& core, _sGVSPicInData& pic, std::span<GvsMatrix, kGvsBandsMax> out);

// The steps of GVSProcessOneFrame.

// Interpolates between the samples around a time; one that has no neighbour stands for itself. Without any sample
// within a second it gives the identity, and `motion.found` is cleared.
_sQuaternion GVSComputeQuaternionForTimeStamp(_sMotionDataContext& motion, double time);
// Does the same for the lens shift, which is 0 without a sample.
_sPosition GVSComputeLensMovementForTimeStamp(const _sHallDataContext& hall, double time);
void GVSAddRawHallDataIntoRing(_sGVSStorageCore& core, const _sGVSPicInData& pic);
// Finds when each slice was exposed, and the attitude and the lens shift at that time.
void GVSUpdateCaptureTimes(_sGVSStorageCore& core, _sGVSPicInData& pic);

float GVSFocalLength(const _sCameraCharacterizationData& camera, float focusPosition);
// The warp that turns the camera by `rotation`, shifts it by `shift`, if it is given, and zooms.
GvsMatrix GVSComputeTransformFromCameraMotion(_sQuaternion rotation, const _sGVSStorageCore& core,
                                              const _sGVSPicInData& pic, const _sPosition* shift);
// How far a rotation moves the picture. Leaves `out` alone if the camera has turned by a right angle.
void GVSComputeTranslationFromCameraMotion(_sQuaternion rotation, const _sCameraCharacterizationData& camera,
                                           const _sPicMetadata& pic, _sPosition& out);
// Blends the transform with the pure zoom until the output's corners lie in the valid input. Returns -1 and changes
// nothing if no blend does that, which includes a transform that is not finite.
int GVSFindBestPerspectiveTransform(GvsMatrix& transform, std::int32_t width, std::int32_t height, std::int32_t insetX,
                                    std::int32_t insetY, const _sGvsRect& valid, bool affine, float zoom,
                                    float* alphaOut);
void GVSComputeTransforms(const _sGVSStorageCore& core, const _sGVSPicInData& pic,
                          std::span<GvsMatrix, kGvsBandsMax> out);
