#pragma once

#include <algorithm>
#include <numbers>

namespace camhw {

// A lens on its spring, moved by a voice coil between two end stops. Heights are µm.
struct LensModel {
  // Lets time pass with a constant current.
  void run(double milliamperes, double seconds) {
    constexpr int kSteps = 100;
    const double omega = 2 * std::numbers::pi * resonanceHz, dt = seconds / kSteps;
    const double resting = neutral + halfSag * (1 - gravityZ) + micrometresPerMa * milliamperes;
    for (int i = 0; i < kSteps; ++i) {
      velocity += (omega * omega * (resting - height) - omega / quality * velocity) * dt;
      const double free = height + velocity * dt;
      height = std::clamp(free, bottomStop, topStop);
      if (height != free) velocity = 0;
    }
  }

  // The hall sensor's reading, which is half the sum or difference of its two channels.
  double reading() const { return (height - heightAtZeroReading) / micrometresPerCount; }

  double neutral = 100;  // without current, facing up
  double halfSag = 30;
  double micrometresPerMa = 2.5;
  double resonanceHz = 75, quality = 20;
  double bottomStop = -20, topStop = 380;
  double heightAtZeroReading = 180, micrometresPerCount = 0.25;

  double gravityZ = 1;
  double height = neutral, velocity = 0;
};

}  // namespace camhw
