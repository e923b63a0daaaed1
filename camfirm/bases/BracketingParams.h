#pragma once

#include <cstdint>

// A bracket is a burst of frames whose exposure, focus or illumination is prescribed frame by frame.
inline constexpr std::uint32_t kBracketFramesMax = 12;

struct sAEBracketingSettings {
  std::uint32_t mode = 0;
  bool multiChannel = false;
  bool manual = false;
  bool rgbIr = false;                    // the front pair brackets together
  std::uint32_t maxIntegrationTime = 0;  // microseconds
  std::uint16_t maxGain = 0;
  std::uint16_t gainBias = 0;
  std::uint8_t count = 0;  // frames
};

struct sAEBracketingExposures {
  union {
    std::uint32_t time[kBracketFramesMax] = {};  // manual modes: microseconds
    std::uint16_t value[2][kBracketFramesMax];   // list modes: by camera
  };
  std::uint16_t gain[kBracketFramesMax] = {};
  std::uint32_t secondTime[kBracketFramesMax] = {};  // of the second camera
  std::uint16_t secondGain[kBracketFramesMax] = {};
  std::uint32_t probe[kBracketFramesMax] = {};
};

struct sAEBracketingFocus {
  std::uint16_t position[2][kBracketFramesMax] = {};  // by camera
};

// By mode: a ProjectorMode for each frame, or an IR strobe pattern for each frame followed by further values.
struct sAEBracketingProjector {
  static constexpr std::uint32_t kModeWords = 18;
  std::uint32_t words[kBracketFramesMax * kModeWords] = {};
};

struct sAEBracketingParams {
  sAEBracketingSettings settings;
  sAEBracketingExposures exposures;
  sAEBracketingFocus focus;
  sAEBracketingProjector projector;
};
static_assert(sizeof(sAEBracketingParams) == 1124);

struct sAWBBracketingParams {
  std::uint32_t count = 0;  // frames
  std::uint32_t value[8] = {};
};
