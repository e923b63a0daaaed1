#pragma once

#include <cstdint>

// Where the board's sensors sit, as far as no bus address tells.
namespace SensorWiring {

struct SpiSensor {
  std::uint16_t chipSelect;
  std::uint16_t commandSequence;  // of the bus sequencer
  std::uint16_t streamingSequence;
  std::uint16_t dataPin;  // rises when the sensor has data, and starts the streaming sequence
};

inline constexpr SpiSensor kInertialUnit{.chipSelect = 0, .commandSequence = 0, .streamingSequence = 1, .dataPin = 34};

}  // namespace SensorWiring
