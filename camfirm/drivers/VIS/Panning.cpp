#include "camfirm/drivers/VIS/Panning.h"

#include <algorithm>
#include <cmath>

bool GVSDetectPanningSimple(_sPanningRingBuffer* ring, const _sQuaternion* previous, const _sQuaternion* current,
                            float focalPx, float threshold) {
  using Ring = _sPanningRingBuffer;
  const _sQuaternion turn = QuaternionProduct(QuaternionConjugate(*previous), *current);
  const float w = turn.w, x = turn.x, y = turn.y, z = turn.z, depth = 1 - 2 * y * y - 2 * x * x;
  ring->shift[ring->index] = {(2 * y * z - 2 * w * x) * focalPx / depth, (2 * x * z + 2 * w * y) * focalPx / depth};
  ring->count = std::min(ring->count + 1, Ring::kFrames);
  if (ring->count < Ring::kFrames) return false;

  const auto pans = [&](float _sPosition::*axis) {
    float sum = 0;
    for (const _sPosition& shift : ring->shift) {
      if ((shift.*axis >= 0) != (ring->shift[0].*axis >= 0)) return false;
      sum += shift.*axis;
    }
    return std::abs(sum) / ring->count >= threshold;
  };
  return pans(&_sPosition::x) || pans(&_sPosition::y);
}
