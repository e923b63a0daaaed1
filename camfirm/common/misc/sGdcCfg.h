#pragma once

#include <cstdint>

// The lens model of geometric distortion correction (GDC). Lengths are in mm on the sensor.
struct sGdcCfg {
  // Distortion in percent, as coefficients of r^0, r^2, ..., r^14.
  struct Model {
    double polynomial[2][8] = {};
    std::uint8_t flags[8] = {};
  };

  float centreX = 0;  // The optical centre's offset from the sensor's centre.
  float centreY = 0;
  Model model[2];   // The second is weighted by `weight` and added to the first.
  float pitch = 0;  // µm for each pixel
  float further[2] = {};
  float strength = 1;
  float weight = 0;  // The image distance of an object 1000 mm away.
};
