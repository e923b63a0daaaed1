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

inline constexpr SpiSensor kInertialUnit{.chipSelect = 0, .commandSequence = 0, .streamingSequence = 1, .dataPin = 35};

struct I2CSensor {
  std::uint8_t address;  // of 7 bits
  std::uint8_t commandSequence;
  std::uint8_t streamingSequence;
  std::uint8_t dataPin;
  std::uint8_t periodicSequence = 255;  // for writes at a steady pace; the boards so far have none
};

// On the second sensor bus. Boards have one of the two compasses, and one of the three barometers.
inline constexpr I2CSensor kCompass{.address = 0x0e, .commandSequence = 2, .streamingSequence = 5, .dataPin = 33};
inline constexpr I2CSensor kSecondCompass{.address = 0x0f, .commandSequence = 2, .streamingSequence = 5, .dataPin = 33};

inline constexpr I2CSensor kSecondBarometer{
    .address = 0x76, .commandSequence = 0, .streamingSequence = 1, .dataPin = 36};
inline constexpr I2CSensor kThirdBarometer{
    .address = 0x5c, .commandSequence = 3, .streamingSequence = 4, .dataPin = 36};

// On the first one.
inline constexpr I2CSensor kBarometer{.address = 0x77, .commandSequence = 1, .streamingSequence = 4, .dataPin = 36};

}  // namespace SensorWiring
