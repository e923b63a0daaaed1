#pragma once

#include <cstdint>

#include "camfirm/common/misc/Rectangles.h"

// Contexts that one stream can switch between.
enum eContextSwitchConfiguration : std::uint32_t {
  CONTEXT_NORMAL = 0,
  CONTEXT_LOW_LIGHT = 1,
  CONTEXT_HIGH_FPS = 2,
  CONTEXT_AE_HIGH_FPS = 3,
  CONTEXT_FULL_RES = 4,
  CONTEXT_NONE = 0xffffffff
};
inline constexpr std::uint32_t kContexts = 5;

// What a capture filter tells about one of its sensor's configurations.
struct sCICConfigurationGet {
  static constexpr std::uint16_t kNoContextSwitch = 0xffff;

  std::uint32_t width = 0;  // of the sensor's output
  std::uint32_t height = 0;
  sBTRect crop;
  std::uint32_t rawWidth = 0;  // of the raw buffer
  std::uint32_t rawHeight = 0;
  bool rawSized = false;  // the raw buffer's size counts, not the output's
  std::uint8_t pixelFormat = 0;
  std::uint8_t packType = 0;
  std::uint16_t horizontalBinning = 0;  // shifts
  std::uint16_t verticalBinning = 0;
  std::uint16_t frameRate = 0;  // 8.8 frames per second, as the next two
  std::uint16_t minFrameRate = 0;
  std::uint16_t maxFrameRate = 0;
  std::uint32_t frameSize = 0;   // lines, with blanking
  std::uint16_t lineLength = 0;  // ticks of the pixel clock
  std::uint32_t pixelClock = 0;  // Hz
  std::uint32_t lanes = 0;       // beyond the first
  bool interleaved = false;      // two exposures alternate by lines
  std::uint16_t contextSwitchMode = kNoContextSwitch;
  std::uint16_t contextGain[kContexts] = {};  // factor of each context
  bool highFrameRateFocus = false;
  std::uint32_t fixedPatternBytes = 0;
};
