#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "standins/camhw/scene/Png.h"
#include "standins/camhw/scene/RawGrid.h"

namespace camhw {

// Reflectances in linear sRGB, from 0 to 1.
using Reflectances = Grid<float>;
inline constexpr float kMidGrey = 0.18f;

// A mid-grey ground with six colour patches along the top, stripes in the centre and grey steps along the bottom. It
// averages to neutral, and the left and right tenths are plain ground.
std::shared_ptr<const Reflectances> testChart();

// A picture stretched over the whole field of view.
std::shared_ptr<const Reflectances> reflectancesOf(const RgbPicture& picture);

// What all cameras look at: a flat subject in one light, of which a part may be at another distance.
struct Scene {
  static constexpr double kShakeHz = 5;
  struct Block {
    Region region;
    double metres;
  };

  std::shared_ptr<const Reflectances> subject = testChart();
  double lux = 1000;
  double kelvin = 5000;
  double metres = 1;
  double flickerHz = 0;  // of the mains; the light pulses twice as fast. 0 is steady light.
  std::vector<Region> faces;
  std::optional<Block> block;
  bool fineTexture = false;  // The subject has detail far below a cell of the grid, which only phase pixels resolve.
  double noisePercent = 0;   // of the level in each cell of the grid, as a standard deviation
  double shakeDegrees = 0;   // amplitude of the device's yaw, which turns the rear cameras to the left
  double gravityZ = 0;       // what gravity adds along the lenses: 1 when they face up, -1 when they face down

  double yawDegrees(double seconds) const;
};

}  // namespace camhw
