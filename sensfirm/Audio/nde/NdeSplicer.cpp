#include "sensfirm/Audio/nde/NdeSplicer.h"

#include <algorithm>
#include <utility>

bool NdeSplicer::init(Shape shape, NdeScratch& scratch) {
  if (!shape.frames || !shape.width) return false;
  const std::uint64_t depth = shape.newestAge + (shape.frames - 1) * (std::uint64_t{shape.gap} + 1) + 1;
  if (!std::in_range<std::uint32_t>(depth) || !depth) return false;
  shape_ = shape;
  depth_ = static_cast<std::uint32_t>(depth);
  ring_ = scratch.nde_alloc<float>(depth * shape.width);
  return scratch.isGood();
}

void NdeSplicer::push(std::span<const float> frame, std::uint32_t copiesOfFirst) {
  for (std::uint32_t copies = pushes_ ? 1 : copiesOfFirst; copies; --copies) {
    std::copy_n(frame.begin(), shape_.width, &ring_[next_ * shape_.width]);
    next_ = (next_ + 1) % depth_;
  }
  pushes_ = std::min(pushes_ + 1, depth_);
}

// The oldest frame of the output is the oldest that is kept, which is the next to be overwritten.
void NdeSplicer::write(float* out) const {
  for (std::uint32_t i = 0; i < shape_.frames; ++i)
    out = std::copy_n(&ring_[(next_ + i * (shape_.gap + 1)) % depth_ * shape_.width], shape_.width, out);
}
