#pragma once

#include <cstdint>

#include "camfirm/common/math/Quaternion.h"

// A shift of the image, in pixels.
struct _sPosition {
  float x = 0;
  float y = 0;
};

// How far the image shifted in each of the last frames.
struct _sPanningRingBuffer {
  static constexpr std::int32_t kFrames = 10;

  _sPosition shift[kFrames];
  std::uint32_t index = 0;  // where the next shift goes; the caller advances it
  std::int32_t count = 0;
};

// Records the shift that the turn between two attitudes causes. Returns true if all of the last ten shifts along one
// axis have the same sign and average at least `threshold` pixels.
bool GVSDetectPanningSimple(_sPanningRingBuffer* ring, const _sQuaternion* previous, const _sQuaternion* current,
                            float focalPx, float threshold);
