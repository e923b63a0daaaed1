#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/common/misc/PixelFormats.h"

// What defect-pixel correction control receives on "AlgoOutDPCStat" and answers on "dpcSettingsOut".

// White-balance gains.
struct sBTRGGB16 {
  std::uint16_t r = 0;
  std::uint16_t gr = 0;
  std::uint16_t gb = 0;
  std::uint16_t b = 0;
};

// The frame that a buffer of defect statistics belongs to. Gains are 8.8.
struct sDPCRequest {
  std::uint16_t rawWidth;
  std::uint16_t rawHeight;
  std::uint16_t lux;
  std::uint16_t luxCompanion;
  std::uint32_t exposure;      // ticks of the sensor's clock
  std::uint32_t exposureTime;  // microseconds
  std::uint32_t frameSize;     // lines
  std::uint16_t analogGain;
  std::uint16_t sensorDigitalGain;
  std::uint16_t ispGain;
  std::uint16_t rangeGain;
  std::uint32_t frameNumber;
  std::uint32_t defectCount;
  sBTRGGB16 wbGains;
  std::uint16_t exposureGainA;
  bool slinEnable;
  bool binned;
  bool noiseModelFlag;
  std::uint16_t gainCapMode;
  std::uint32_t sensorId;
  eFEFirstPixelType firstPixel;
};

struct sDPCStatBuffer {
  std::uint8_t engineData[16384];
  sDPCRequest request;
};
static_assert(sizeof(sDPCStatBuffer) == 16444 && offsetof(sDPCStatBuffer, request.frameNumber) == 16412);

inline constexpr std::uint32_t kDPCBayerChannels = 4;

struct sRawProcDPCTq8Config {
  static constexpr std::uint32_t kStaticTableInUse = 1u << 1;

  std::uint32_t flags;
};

// Arrays of four are by position in the Bayer pattern.
struct sRawProcDPCTq8Settings {
  static constexpr std::uint32_t kLutEntries = 33;  // at the intensities 0, 32, ..., 1024
  static constexpr std::uint32_t kNeighbours = 24;  // the 5 x 5 window row by row, without its centre
  using Lut = std::uint16_t[kDPCBayerChannels][kLutEntries];

  // One kind of detection: a pixel stands out when it differs from its neighbours by more than these allow.
  struct Thresholds {
    Lut offset;
    Lut slope;
    Lut noise;
  };

  std::uint32_t staticDefectCount;
  sRawProcDPCTq8Config config;
  std::uint32_t maxDynamicCount;
  Thresholds dynamic;    // the hardware's tables A to C
  Thresholds despeckle;  // tables D to F
  std::uint8_t edgeLimit[kDPCBayerChannels];
  std::uint8_t cornerLimit[kDPCBayerChannels];
  std::uint8_t centerLimit[kDPCBayerChannels];
  std::uint16_t saturation[kDPCBayerChannels];
  std::int16_t coefficients[kDPCBayerChannels][kNeighbours];
  Lut highlight;  // table G
  std::uint8_t highlightLimits[2][3];
  std::uint16_t highlightWeight;
};
static_assert(sizeof(sRawProcDPCTq8Settings) == 2080 && offsetof(sRawProcDPCTq8Settings, edgeLimit) == 1596 &&
              offsetof(sRawProcDPCTq8Settings, coefficients) == 1616 &&
              offsetof(sRawProcDPCTq8Settings, highlightLimits) == 2072);

// The settings of the earlier generation.
struct sRawProcDPCSettings {
  static constexpr std::uint32_t kIntensities = 5;
  static constexpr std::uint32_t kCoefficients = 32;  // eight neighbours for each Bayer position
  using Thresholds = std::uint16_t[kDPCBayerChannels][kIntensities];

  std::uint32_t staticDefectCount;
  std::uint32_t control;
  std::uint32_t maxDynamicCount;
  Thresholds dynamic0;
  Thresholds dynamic1;
  Thresholds despeckle0;
  Thresholds despeckle1;
  std::uint8_t edgeLimit[kDPCBayerChannels];
  std::uint8_t cornerLimit[kDPCBayerChannels];
  std::uint8_t centerLimit[kDPCBayerChannels];
  std::uint16_t saturation[kDPCBayerChannels];
  std::int16_t coefficients[kCoefficients];
};
static_assert(sizeof(sRawProcDPCSettings) == 256);

struct sDPCLux2KnobTable {
  static constexpr std::uint32_t kPointsMax = 8;

  std::uint16_t count = 0;
  std::uint16_t lux[kPointsMax] = {};  // ascending
  std::uint8_t knob[kPointsMax] = {};
  std::uint8_t reserved[10] = {};
};
static_assert(sizeof(sDPCLux2KnobTable) == 36);

struct sDPCKnob2SettingsTable {
  std::uint8_t bytes[36] = {};
};

inline constexpr std::uint32_t kDPCOutputDefectsMax = 512;

// A buffer of "DpcPool".
template <typename Settings>
struct sDPCOutputOf {
  std::uint32_t staticDefects[kDPCOutputDefectsMax];  // read by the hardware
  std::uint16_t knob;
  std::uint16_t pad;
  Settings settings;
  std::uint32_t nextFrame;  // the request's frame number plus one
};
using sDPCOutput = sDPCOutputOf<sRawProcDPCSettings>;
using sDPCTq8Output = sDPCOutputOf<sRawProcDPCTq8Settings>;
static_assert(sizeof(sDPCOutput) == 2312 && sizeof(sDPCTq8Output) == 4136);
