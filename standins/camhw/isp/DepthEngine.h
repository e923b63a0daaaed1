#pragma once

#include "standins/camhw/isp/InterruptLines.h"
#include "standins/camhw/scene/Scene.h"
#include "standins/machine/Machine.h"

namespace camhw {

// The depth engine. A pass takes a few milliseconds, and fills every enabled map: one with the scene's distances, and
// the others with the disparities that these have under the programmed geometry. It reads no pictures, and finds no
// depth in a subject right in front of the device.
class DepthEngine : public machine::Cells {
 public:
  static constexpr std::uint64_t kBase = 0x2'2BA0'0000;

  DepthEngine(machine::Machine& machine, InterruptLines lines, const Scene& scene);
  void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

  std::uint16_t sample = 1;  // the last one that it has written
  std::uint32_t pixelsWithDepth = 50'000;
  std::vector<std::uint64_t> points;  // what it matches between two cameras
  bool hangs = false;
  unsigned passes = 0;  // begun

 private:
  void finish();
  void output(unsigned channel);
  std::uint16_t sampleAt(unsigned channel, double metres);
  double disparityAt(double metres);

  machine::Machine& machine_;
  InterruptLines lines_;
  const Scene& scene_;
  bool running_ = false;
};

}  // namespace camhw
