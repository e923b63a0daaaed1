#include "sensfirm/Vnx/imu/LowPassFilter.h"

float LowPassFilter::apply(float value) {
  constexpr float kB[] = {0.029954582f, 0.059909165f, 0.029954582f};
  constexpr float kA[] = {-1.4542435f, 0.57406193f};
  const float result =
      kB[0] * value + kB[1] * inputs_[0] + kB[2] * inputs_[1] - kA[0] * outputs_[0] - kA[1] * outputs_[1];
  inputs_[1] = inputs_[0];
  inputs_[0] = value;
  outputs_[1] = outputs_[0];
  outputs_[0] = result;
  if (!hasSettled()) ++samples_;
  return result;
}
