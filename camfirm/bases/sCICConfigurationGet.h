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

// What a capture filter tells about one of its sensor's configurations. "Reply" names the byte at which the answer to
// CISP_CMD_CH_CAMERA_CONFIG_GET reports a field.
struct sCICConfigurationGet {
  static constexpr std::uint16_t kNoContextSwitch = 0xffff;

  // Geometry.
  std::uint32_t width = 0;   // of the sensor's output; reply 16
  std::uint32_t height = 0;  // reply 20
  sBTRect crop;
  sBTRect imageData;           // the part of the output that is image; reply 140-152
  std::uint32_t rawWidth = 0;  // of the raw buffer
  std::uint32_t rawHeight = 0;
  bool rawSized = false;         // the raw buffer's size counts, not the output's
  std::uint8_t pixelFormat = 0;  // reply 28
  std::uint8_t packType = 0;
  std::uint16_t blackLevel = 0;
  std::uint32_t pixelMaxValue = 0;
  std::uint16_t horizontalBinning = 0;  // a shift; reply 24
  std::uint16_t verticalBinning = 0;    // reply 26
  std::uint8_t binningPattern = 0;      // how the sensor combines binned pixels
  bool hdr = false;                     // reply 104
  bool nonQuadra = false;               // reply 106

  // Timing.
  std::uint16_t frameRate = 0;           // 8.8 frames per second, as are the next two; reply 76
  std::uint16_t minFrameRate = 0;        // reply 80
  std::uint16_t maxFrameRate = 0;        // reply 84
  std::uint32_t frameSize = 0;           // lines, with blanking
  std::uint32_t frameSizeAlignment = 1;  // A frame has a multiple of this many lines.
  std::uint16_t lineLength = 0;          // ticks of the pixel clock
  std::uint16_t splitPdLineLength = 0;   // while the halves of the pixels are read apart; 0 if they never are
  std::uint32_t pixelClock = 0;          // Hz; reply 92
  std::uint16_t unityGain = 256;         // 8.8; less where binned pixels can be summed
  std::uint32_t fineIntegration = 0;
  std::uint16_t integrationMargin = 0;  // lines between the longest integration and the frame size
  std::uint32_t minExposure = 0;        // ticks of the pixel clock; reply 116 in microseconds
  std::uint32_t maxExposure = 0;        // reply 112
  std::uint32_t lanes = 0;              // beyond the first
  std::uint32_t interfaceType = 0;      // reply 168

  // The second exposure (SIFR) and its thumbnail.
  bool interleaved = false;             // a second exposure lies below the image; reply 105
  std::uint8_t sifrBinning[2] = {};     // horizontal, vertical; reply 156 and 158
  std::uint32_t sifrReadoutOffset = 0;  // lines
  std::uint32_t sifrHeightOffset = 0;   // lines
  bool thumbnail = false;               // reply 160
  std::uint32_t thumbnailWidth = 0;     // reply 162
  std::uint32_t thumbnailHeight = 0;    // reply 164
  std::uint32_t thumbnailFormat = 0;    // reply 166

  // Contexts.
  std::uint16_t contextSwitchMode = kNoContextSwitch;
  std::uint16_t contextGain[kContexts] = {};  // factor of each context

  // Buffers that come with a frame.
  std::uint32_t nonImageBytes = 0;
  std::uint32_t fpcBytes = 0;             // of the focus pixels' correction data
  std::uint32_t afeBytes = 0;             // of the extracted focus pixels
  std::uint32_t alternativeFpcBytes = 0;  // in the other focus-pixel mode
  std::uint32_t alternativeAfeBytes = 0;
};
