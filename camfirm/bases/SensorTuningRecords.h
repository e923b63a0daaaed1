#pragma once

#include <cstddef>
#include <cstdint>

// Records that a sensor's tuning hands to the algorithms.

struct sAWBTuningCurve {
  std::uint32_t points = 0;
  std::uint32_t x[8] = {};
  std::uint32_t y[8] = {};
};

struct sAWBTuningParams {
  std::uint16_t desaturationThreshold[3] = {1023, 0, 128};
  std::uint16_t mixThreshold[2] = {1023, 0};
  bool faces = false;             // The host has properties for this and the next one.
  bool spatialMatrix = false;     // Faces then have a white point of their own, and the picture's isn't drawn to them.
  bool flicker = false;           // The photometer, as the host reports it, tells daylight from lamps.
  bool unlockWhitePoint = false;  // The white point moves on even if few colours of the scene can be a light's.
  sAWBTuningCurve lowLightBlending = {3, {10, 20, 30}, {256, 256, 256}};
  sAWBTuningCurve matrixStrength = {4, {5, 10, 30, 100}, {313, 341, 392, 455}};
  bool desaturateSkin = false;     // in bright light, when skin and scene disagree about the white point
  std::uint16_t skinStrength = 0;  // of that, in 1/256
};

// A curve from light levels to knob levels.
struct sLATable {
  static constexpr std::uint32_t kPointsMax = 8;

  std::uint8_t count = 0;
  std::uint8_t pad = 0;
  std::uint16_t lightLevel[kPointsMax] = {};  // ascending
  std::uint8_t knobLevel[kPointsMax] = {};
};
static_assert(sizeof(sLATable) == 26);

struct sIspConfigurationParam {
  std::uint32_t preScaleX = 0;  // shifts of the statistics
  std::uint32_t preScaleY = 0;
  std::uint32_t flowType = 1;
};

// Offsets of the black level over the gain, which ascends.
struct sBLCTuningCurvePoint {
  std::uint16_t count;
  std::uint16_t x[3];
  std::int16_t y[3];
};

// The noise filter of the colour pipe. Strengths and gains have 10 fractional bits.
struct sCLRProcNFConfig {
  static constexpr std::size_t kCurveEntries = 65;

  std::uint8_t mode = 0;
  std::uint32_t strength[4] = {716, 716, 614, 512};
  std::uint8_t enable = 1;
  std::uint16_t lumaGain = 716;
  std::uint32_t chromaGain = 1024;
  std::uint8_t level = 0;  // 0 to 2
  std::uint8_t bypass = 0;
};

struct sCLRProcNFConfigTq10 {
  std::int32_t lumaScale = 0;
  std::int32_t chromaGain = 0;
  std::uint32_t strength[4] = {};
  std::uint16_t lumaGain = 0;
};

// How much of the previous picture the temporal filter keeps: the more, the noisier gain and exposure make the frame.
// The arrays of five without a gain or an exposure are by band, the coarsest last.
struct sCTFTuning {
  struct Curves {
    float gains[5] = {1, 2, 4, 8, 16};
    float gainFactors[5] = {1, 0.85f, 0.7f, 0.55f, 0.4f};
    float exposures[3] = {8000, 33000, 66000};  // microseconds
    float exposureFactors[3] = {1, 0.9f, 0.8f};
  };

  Curves curves;
  float peaks[5] = {0.9f, 0.85f, 0.8f, 0.75f, 0.7f};  // the weight of an equal pixel
  float slopes[5] = {1, 1.1f, 1.2f, 1.3f, 1.4f};      // how fast it falls with the difference
};

// Overrides of the noise and sharpening knobs for one frame.
struct sIspNrSharpeningTuning {
  struct Knob {
    std::uint8_t value = 0;
    std::uint8_t valid = 0;
  };
  Knob knobs[17];
};

// The tuning of the contrast search with the filter bank. Steps are micrometres of lens travel.
struct sAfSearchTuning {
  // Search positions are evenly spaced on a scale that is stretched by `slope` below the position `knee`.
  struct LensModel {
    float step = 24;
    float scale = 1;
    float knee = 70;
    float slope = 1.2f;
  };

  std::int16_t steps[3] = {12, 18, 24};  // small, medium and large
  LensModel lens[8];                     // by the gain band of the band-pass filters
  float tensorGain = 1000;               // the least quality of a peak, out of 10000
  std::uint16_t jitterLux = 5;           // from here on, a search first probes for its direction
  std::uint16_t defaultPosition = 42;
};

// The filters of the focus statistics. A band applies to the frames whose gain lies in its range.
struct sAfStatsConfig {
  static constexpr std::size_t kBands = 8;
  static constexpr std::size_t kLutEntries = 257;

  struct GainRange {
    std::uint32_t low;
    std::uint32_t high;
  };
  struct HorizontalBand {
    GainRange gain;
    std::int16_t coefficients[4];
    std::uint32_t threshold;
    std::uint32_t unused[5];
  };
  struct Filter2DBand {
    GainRange gain;
    std::int16_t coefficients[2][9];
    std::uint32_t bayerYThreshold;
    std::uint32_t cameraYThreshold;
    std::uint32_t unused[5];
  };
  struct BandPassBand {
    GainRange gain;
    std::int16_t horizontal[8];
    std::int16_t vertical[3];
    std::uint32_t threshold;
    std::uint32_t unused[5];
  };
  struct IirBand {
    GainRange gain;
    std::int16_t coefficients[6];
    std::uint32_t threshold;
    std::uint32_t unused[5];
  };

  std::uint32_t sumFlags;
  std::uint32_t thresholdModes;
  std::uint32_t filterEnables;
  std::uint32_t iirBoundaryMode;
  std::uint32_t bandPassConfig;
  std::int16_t bayerToLuma[3];  // 16384 is 1.0
  std::uint32_t horizontalClip;
  std::uint32_t cameraYClip;
  std::uint32_t bayerYClip;
  std::uint32_t cameraYOutputFunctions;
  std::uint32_t bayerYOutputFunctions;
  std::uint32_t lut[kLutEntries];
  std::uint32_t unused[2];
  HorizontalBand horizontal;
  Filter2DBand filter2D;
  BandPassBand bandPass[2][kBands];  // the ranges of the first filter hold for both
  IirBand iir[2][kBands];            // horizontal and vertical, likewise
};
static_assert(sizeof(sAfStatsConfig) == 699 * 4 && offsetof(sAfStatsConfig, bandPass) == 299 * 4);

// Gentle band-pass filters for every gain, a linear look-up table and the luma weights of ITU-R BT.709.
constexpr sAfStatsConfig AfStatsConfigDefault() {
  constexpr std::uint32_t kClip = 0xFF9C;
  constexpr sAfStatsConfig::GainRange kAnyGain = {0, 0xFFFF'FFFF};
  sAfStatsConfig config = {};
  config.sumFlags = 0x8000'070F;
  config.thresholdModes = 0x3F;
  config.filterEnables = 0xFFF0;
  config.iirBoundaryMode = 1;
  config.bandPassConfig = 0x1'0001;
  config.bayerToLuma[0] = 3483;
  config.bayerToLuma[1] = 11718;
  config.bayerToLuma[2] = 1183;
  config.horizontalClip = config.cameraYClip = config.bayerYClip = kClip;
  for (std::uint32_t i = 0; i < sAfStatsConfig::kLutEntries; ++i) config.lut[i] = i < 256 ? i << 8 : 0xFFFF;
  config.horizontal = {kAnyGain, {0, -16, 0, 32}, 0, {}};
  config.filter2D = {kAnyGain, {{-16, 0, 16, -32, 0, 32, -16, 0, 16}, {-16, -32, -16, 0, 0, 0, 16, 32, 16}}, 0, 0, {}};
  for (std::size_t filter = 0; filter < 2; ++filter) {
    for (std::size_t band = 0; band < sAfStatsConfig::kBands; ++band) {
      config.bandPass[filter][band] = {kAnyGain, {0, 0, 0, -8, -16, 0, 16, 16}, {16, 32, 16}, 0, {}};
      config.iir[filter][band] = {kAnyGain, {64, 0, -64, 0, 0, 0}, 0, {}};
    }
  }
  return config;
}
