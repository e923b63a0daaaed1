#pragma once

#include <cstdint>

// The spatial filters' settings, named by where they go in the registers. The defaults are those after a reset.

struct sNFConfiguration {
  std::uint8_t chromaFilter = 1;  // control bit 2
  std::uint8_t chromaOutput = 1;  // control bit 8
  std::uint32_t mode = 1;         // control bit 16
  std::uint8_t options[2] = {};   // control bits 17 and 18
  std::uint32_t lowLimits[3] = {0x1'DF00, 0, 0};
  std::uint16_t highLimits[3] = {0xDEFF, 0xFFFF, 0xFFFF};
  std::uint16_t threshold = 0;
};

struct sCNFConfiguration {
  struct Taps {
    std::uint8_t enable[2] = {1, 1};
    std::uint8_t spacing[2] = {};
  };

  std::uint8_t stages[3] = {1, 1, 1};  // control bits 5 to 7
  std::uint32_t modes[2] = {1, 1};     // control bits 14 and 15
  std::uint32_t firstOptions[2] = {};  // bits 4 and 3 of the first stage's control
  std::uint8_t firstMode = 0;
  std::uint32_t firstFlag = 0;
  Taps firstTaps;
  std::uint8_t firstScales[2] = {1, 1};
  std::uint32_t lowLimits[2] = {};
  std::uint16_t highLimits[2] = {0xFFFF, 0xFFFF};
  std::uint32_t secondOptions[4] = {};  // bits 7 down to 4 of the second stage's control
  std::uint8_t secondMode = 0;
  Taps secondTaps[2];  // in the order of their registers
  std::uint8_t secondShifts[2] = {1, 1};
  std::uint16_t secondScale = 1;
  std::uint8_t verticalWeights[3] = {16, 12, 12};
};
