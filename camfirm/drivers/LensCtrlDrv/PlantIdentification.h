#pragma once

#include <cstdint>
#include <optional>
#include <span>

// The arithmetic of the factory calibrations. Samples are 1 ms apart, and positions are µm in 8.8 fixed point.
namespace Lens {

struct Resonance {
  float frequency = 0;  // Hz
  float quality = 0;
};

struct StepRecord {
  static constexpr int kSamples = 400;

  float Before() const { return position[0]; }

  float position[kSamples + 1] = {};  // the first is the mean before the step
  float settled = 0;
};

struct Ringing {
  float frequency;         // natural
  float decayDamping;      // from the first peak to the second
  float overshootDamping;  // from the height of the first peak
};

// Measures the first two peaks of a step response. Gives nothing if there are none.
std::optional<Ringing> RingingOf(const StepRecord& step);

// Finds where the phase of the frequency response passes 90 degrees, among `bins` frequencies around `centre`, spaced
// by 1000 / 4096 Hz. Gives nothing if there is no such crossing near the peak.
std::optional<Resonance> ResonanceScan(const StepRecord& step, float centre, int bins);

// Fits the four parameters of the damping gel's creep. Returns 1 if they are not finite.
int AFPlantGelCal(const StepRecord& step, Resonance nominal, float (&parameters)[4]);

// Returns the index, plus 10, at which the slope of `data` in units of `scale` ends; 10 if it does not.
int Convolution(std::span<const float> data, float scale);

}  // namespace Lens
