#pragma once

#include <cstdint>

struct sDynamicVoltageCurrent;

// The resistances, in ohms, between the actuators' supply and the coils of the rear cameras on one board.
struct sDynamicVoltageConfig {
  struct Camera {
    float coilR[3] = {};  // the stabiliser's two, then the focus coil
    float pathR[5] = {};  // in series
  };

  Camera wide, tele;
  float commonR = 0;
};

// Returns the supply's code for the lowest voltage that drives these currents through warm copper, plus `margin` volts.
std::uint32_t DynamicVoltage(const sDynamicVoltageConfig& config, const sDynamicVoltageCurrent& wide,
                             const sDynamicVoltageCurrent& tele, float celsius, float margin);
