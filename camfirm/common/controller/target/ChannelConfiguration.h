#pragma once

#include <cstdint>
#include <optional>

#include "camfirm/bases/PDAF/Sensor.h"
#include "camfirm/bases/sCICConfigurationGet.h"
#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/common/misc/sSensorNoiseModel.h"

inline constexpr std::uint16_t kNoConfiguration = 0xffff;
inline constexpr std::uint16_t k120FramesPerSecond = 120 << 8;

struct sContextSwitchParams {
  std::uint32_t words[2] = {};
};

// How the sensor interface stores raw frames.
struct sDSCInterfaceFormat {
  std::uint8_t pixelFormat;
  std::uint8_t packType;
  bool compressed;
};

// The selected camera configuration. Binnings are shifts.
struct sDSCConfiguration {
  std::uint16_t selected = kNoConfiguration;
  std::uint16_t requested = kNoConfiguration;  // by the last reset of the channel
  bool chosen = false;
  sCICConfigurationGet answer;  // of the capture object

  sBTRect sensor;              // the sensor's output
  std::uint16_t rawWidth = 0;  // the same as the front-end scaler sees it
  std::uint16_t rawHeight = 0;
  std::uint16_t frameRate = 0;  // 8.8 frames per second
  std::uint16_t blackLevel = 0;
  std::uint32_t whiteLevel = 0;
  std::uint16_t horizontalBinning = 0;
  std::uint16_t verticalBinning = 0;
  std::uint8_t binningPattern = 0;
  bool hdr = false;
  bool nonQuadra = false;
  bool sensorVariant = false;

  std::uint8_t pixelFormat = 0;  // of the sensor interface, as the next three
  std::uint8_t packType = 0;
  bool dmaCompressed = false;
  bool companded = false;
  std::optional<sDSCInterfaceFormat> hostFormat;  // holds from the next stream on

  PDAF::Sensor pdaf;
  sSensorNoiseModel noiseModel[13];  // by sensor configuration mode
  std::uint32_t iso[14][2] = {};     // the host's characterisation of each gain step

  std::uint32_t context = CONTEXT_NORMAL;  // as last given to the exposure filter
  sContextSwitchParams contextSwitch;
};
