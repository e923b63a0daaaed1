#include "camfirm/filters/DCN/modules/fd/FwDetectorTemporalFilter.h"

#include <cmath>

float FwDetectorDblExpTemporalFilter::filter(float sample) {
  if (state.count == 0) {
    state = {1, sample, 0};
    return sample;
  }
  const float output = alpha * sample + (1 - alpha) * (state.level + state.trend);
  const float change = output - state.level;
  state = {2, output, state.count == 1 ? change : beta * change + (1 - beta) * state.trend};
  return output;
}

float FwDetectorDblExpTemporalDegreeAngleFilter::filter(float degrees) {
  const double level = state.level;
  double offset = std::fmod(degrees - level, 360.0);
  if (std::abs(offset) > 180) offset -= std::copysign(360.0, offset);
  const double output =
      FwDetectorDblExpTemporalFilter::filter(state.count ? static_cast<float>(level + offset) : degrees);
  const double wrapped = std::fmod(output - base, 360.0);
  return static_cast<float>(base + (wrapped < 0 ? wrapped + 360 : wrapped));
}
