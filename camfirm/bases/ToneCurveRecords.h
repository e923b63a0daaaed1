#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "camfirm/bases/HostMetaSections.h"

// The global tone curve, as the hardware's table takes it.
struct sToneCurveMetaData {
  static constexpr std::uint32_t kEntries = 257;

  std::uint16_t curve[kEntries];
};
static_assert(sizeof(sToneCurveMetaData) == 514);

// The histograms that the host receives in the output section of its metadata.
struct sCIspHistMetaData {
  static constexpr std::uint32_t kBins = 256;

  std::uint8_t valid;
  std::uint8_t format[3];
  std::uint32_t red[kBins];
  std::uint32_t green[kBins];
  std::uint32_t blue[kBins];
  std::uint32_t sum[kBins];
};
static_assert(sizeof(sCIspHistMetaData) == 4100);

// The payload of the tone-curve filter's buffers, on the pipe "gammaOut".
struct sToneCurveOutput {
  sToneCurveMetaData toneCurve;
  bool toneCurveMetaValid;  // false while updates are suspended
  sCIspMetaDataSharedToneCurve toneCurveMeta;
  sCIspHistMetaData histogram;  // filled only if the frame's host metadata has no room for it
  std::uint32_t toneReport;     // the frame number's low byte, and above it flags of the frame's metadata
};
static_assert(sizeof(sToneCurveOutput) == 4644);

// The context of messages on "gammaOut".
struct sToneCurveContext {
  std::uint16_t id;  // of the curve; the next histogram acknowledges it
  std::array<std::uint32_t, 2> words;
  std::uint32_t frameNumber;
  bool reprocessed;  // It is for the host's stored frames.
};

// The tone-curve filter's advice to exposure, in the context of messages on the pipe "hdrOut". Its numbers are 8.8.
struct sAEHDRExposureOutputMeta {
  enum eKind : std::uint32_t { kBias = 0, kRatio = 1 };

  bool changed;
  bool held;
  eKind kind;
  std::uint16_t value;
  std::uint16_t alpha;
  std::uint16_t filteredScore;
  std::uint16_t target;
};
static_assert(sizeof(sAEHDRExposureOutputMeta) == 16);

enum eToneCurveParam : std::uint32_t {
  TONE_CURVE_PARAM_BLACKLEVEL,
  TONE_CURVE_PARAM_WHITEWEIGHT,
  TONE_CURVE_PARAM_LINEARITYWHITE,
  TONE_CURVE_PARAM_MAXADJUSTMENT,
  TONE_CURVE_PARAM_LINEARITYBLACK,
  kToneCurveParams
};

// How one parameter of the tone curve follows the light level.
struct sToneCurveLuxAdapationTable {
  static constexpr std::uint32_t kPointsMax = 8;

  std::uint16_t count = 0;
  std::uint16_t lux[kPointsMax] = {};  // ascending
  std::int16_t value[kPointsMax] = {};
};
static_assert(sizeof(sToneCurveLuxAdapationTable) == 34);

struct sToneCurveLuxAdapationTableBias {
  enum eMode : std::uint32_t { kNone, kLuxOffset, kLuxFactor, kValueOffset, kValueFactor };  // factors are 8.8

  std::uint32_t mode = kNone;
  std::int16_t value = 0;
};
