#pragma once

#include "sensfirm/Audio/nde/NdeMemory.h"

// Joins several past frames into one vector, the oldest first. The first frame after a reset also stands for some
// before it.
class NdeSplicer {
 public:
  struct Shape {
    std::uint32_t frames;  // of an output
    std::uint32_t width;   // values taken from each frame
    std::uint32_t newestAge = 0;
    std::uint32_t gap = 0;  // frames left out between two that are taken
  };

  bool init(Shape shape, NdeScratch& scratch);
  void reset() { next_ = pushes_ = 0; }

  void push(std::span<const float> frame, std::uint32_t copiesOfFirst);
  void write(float* out) const;

  std::uint32_t depth() const { return depth_; }    // frames that are kept
  std::uint32_t pushes() const { return pushes_; }  // counts up to the depth

 private:
  Shape shape_ = {};
  std::span<float> ring_;
  std::uint32_t depth_ = 0;
  std::uint32_t next_ = 0;
  std::uint32_t pushes_ = 0;
};
