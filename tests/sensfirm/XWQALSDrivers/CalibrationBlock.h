#pragma once

#include <array>
#include <cstdint>

// The host's knowledge of a sensor whose channels all have the same weight.
struct [[gnu::packed]] CalibrationBlock {
  struct [[gnu::packed]] Channel {
    std::uint8_t zeroOffset = 0;
    std::int16_t darkOffset = 0;
    std::uint8_t unused[3] = {};
    std::array<std::uint16_t, 9> steps = {0x8000, 0x8000, 0x8000, 0x8000, 0x8000, 0x8000, 0x8000, 0x8000, 0x8000};
  };

  std::uint8_t unused[5] = {};
  std::uint32_t combination = 2;
  std::uint8_t unused1[3] = {};
  std::uint16_t fudge = 1 << 14;
  std::uint16_t thirdModeTime = 400;
  std::uint16_t secondModeTime = 200;
  std::uint16_t wakeHintTime = 100;
  std::uint16_t occlusionTime = 50;
  std::uint8_t gains[4] = {8, 6, 5, 3};
  std::uint8_t channels = 6;
  std::uint8_t unused2 = 0;
  float lux[6] = {0.5f, 0.25f, 0, 0, 1, 0};
  float color[6] = {1'000, 2'000, 3'000, 4'000, 5'000, 0};
  Channel channel[6];
};
static_assert(sizeof(CalibrationBlock) == 220);
