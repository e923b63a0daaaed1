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

struct I2CSensor {
  std::uint8_t address;  // of 7 bits
  std::uint8_t commandSequence;
  std::uint8_t streamingSequence;
  std::uint8_t dataPin;
};

// On the second sensor bus. Boards have one of the two.
inline constexpr I2CSensor kCompass{.address = 0x0e, .commandSequence = 2, .streamingSequence = 5, .dataPin = 33};
inline constexpr I2CSensor kSecondCompass{.address = 0x0f, .commandSequence = 2, .streamingSequence = 5, .dataPin = 33};

}  // namespace SensorWiring
