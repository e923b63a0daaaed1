#pragma once

#include "standins/camhw/isp/InterruptLines.h"
#include "standins/camhw/scene/Scene.h"
#include "standins/machine/Machine.h"

namespace camhw {

// The depth engine, in front of a flat wall. A pass takes a few milliseconds, reads nothing, and fills every enabled
// map with one disparity, which falls with the subject's distance. It finds no depth in a subject right in front of the
// device.
class DepthEngine : public machine::Cells {
 public:
  static constexpr std::uint64_t kBase = 0x2'2BA0'0000;

  DepthEngine(machine::Machine& machine, InterruptLines lines, const Scene& scene);
  void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

  std::uint16_t sample = 400;  // the disparity at 1 m
  std::uint32_t pixelsWithDepth = 50'000;
  std::vector<std::uint64_t> points;  // what it matches between two cameras
  bool hangs = false;
  unsigned passes = 0;  // begun

 private:
  void finish();
  void output(unsigned channel);

  machine::Machine& machine_;
  InterruptLines lines_;
  const Scene& scene_;
  bool running_ = false;
};

}  // namespace camhw
