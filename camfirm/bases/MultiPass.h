#pragma once

#include <cstdint>

// A frame may go through the engine in several passes, and each pass in several steps.

enum eMultiPassMode : std::uint32_t {
  MULTI_PASS_NONE = 0,
  MULTI_PASS_RAW_FIRST = 1,  // the first pass writes a Bayer image
  MULTI_PASS_FLASH = 2,
  MULTI_PASS_HELD_OUTPUT = 3,  // the first pass writes the output, which leaves with the last pass
  MULTI_PASS_BRACKET = 4,
};
inline constexpr std::uint32_t kMultiPassModes = 5;

// Only two of the modes give their steps different work.
enum eMultiStepMode : std::uint32_t {
  MULTI_STEP_NONE = 0,
  MULTI_STEP_HUE_MAP = 2,          // the hue map, then the image
  MULTI_STEP_HUE_MAP_PYRAMID = 3,  // the hue map, the image, then its pyramid
};
inline constexpr std::uint32_t kMultiStepModes = 6;

constexpr bool HasHueMapStep(eMultiStepMode mode) {
  return mode == MULTI_STEP_HUE_MAP || mode == MULTI_STEP_HUE_MAP_PYRAMID;
}

enum eMultiStep : std::uint8_t { STEP_HUE_MAP = 0, STEP_IMAGE = 1, STEP_PYRAMID = 2 };
