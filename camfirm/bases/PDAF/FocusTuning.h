#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/bases/PDAFTypes.h"

namespace PDAF {

enum Intent : std::uint32_t { VIDEO, PHOTO, kIntents };

inline constexpr int kObjectCategories = 4;  // human face, human, pet, saliency
inline constexpr int kCurvePoints = 8;

template <std::size_t N>
float EstimateCurve(const CurvePoint (&points)[N], float x) {
  return EstimateCurve(points, N, x);
}

using LinearPoint = CurvePoint;
inline float LinearInterp(const LinearPoint* points, std::uint32_t count, float x) {
  return EstimateCurve(points, count, x);
}

// How the correlation's result corrects that of the histogram. The host's engine reads this record.
struct CrossCheck {
  bool on = false;
  bool requireCorrelation = false;
  CurvePoint scoreWeight[kCurvePoints];      // over the correlation's score
  CurvePoint exponentSmaller[kCurvePoints];  // over the defocus, where the correlation's is the smaller one
  CurvePoint exponentLarger[kCurvePoints];
};
static_assert(sizeof(CrossCheck) == 196);

// A sensor's tuning of phase detection. Sizes are in sensor pixels, and a limit of 0 is no limit.
struct FocusTuning {
  struct RoiLimit {
    Vector2 maxSize;
    std::int32_t margin = 0;
  };

  struct Engine {
    std::int32_t blockSize0 = 0;  // tiles that share a histogram result, in the two passes
    std::int32_t blockSize1 = 0;
    CrossCheck crossCheck;
    CurvePoint scoreWeightGain[kCurvePoints];  // factors on the cross-check's curves, over the noise gain
    CurvePoint exponentGain[kCurvePoints];
    float correlationNoiseGain = 0;  // from here on the correlation must confirm a result; 0: never
    std::int8_t correlationChecks = 0;
    bool correlationAvailable = false;
    std::uint16_t aggregationSize = 0;  // the correlation's neighbourhood, in tiles
  };

  // How many tiles an update may take, by how far the lens is from its target.
  struct Power {
    struct Level {
      float maxDelta = 0;
      std::uint16_t workload = 0;
      bool correlation = false;
    };

    bool enabled = false;
    std::uint8_t dutyLimit = 0;
    std::uint8_t levelCount = 0;
    Level levels[5];
    std::uint16_t brightnessLimit = 0;
    float gainLimit = 0;
    Level lowLight;
  };

  struct ObjectParams {
    static constexpr std::int32_t kDisabled = 0x7FFF'FFFF;

    std::int32_t minArea = kDisabled;
    bool addDefault = false;  // the default region is measured beside the object
    bool sizeConstraint = false;
    std::uint8_t visibleScale = 128;  // in 1/128
    CurvePoint sizeCurve[4];          // the smallest size over the distance from the centre, both in thousandths
    std::uint8_t minVisible = 0;      // in 1/256, like the next
    std::uint8_t sizeSlack = 0;
  };

  struct Control {
    CurvePoint blendCurve[kCurvePoints];  // for the focus filter
    bool useGain = false;                 // the smoothing follows the noise gain, and not the brightness word
    CurvePoint smoothingCurve[kCurvePoints];
    CurvePoint maxStepCurve[kCurvePoints];
    std::int16_t minStep = 0;
    std::uint16_t controlWord = 0;
  };

  const RoiLimit& RoiLimitFor(std::uint32_t verticalMode) const { return roiLimits[verticalMode != 0]; }

  Vector2 minTileSize;
  Vector2 defaultMinSize;
  Vector2 defaultMaxSize;
  Vector2 maxActiveSize;
  RoiLimit roiLimits[2];  // The second is for the extraction's alternative mode.
  Engine engine;
  Power power[kIntents];
  ObjectParams objectParams[kObjectCategories][kIntents];
  Control control[kIntents];
  Control tapControl[kIntents];
  Vector2 focusMapSize;  // empty: the sensor has no focus map
  std::uint32_t focusMapVerticalMode = 0;
  std::uint8_t focusMapMergeMethod = 0;
  std::uint8_t focusMapCorrelation = 0;
  std::int16_t focusMapWorkload = 0;
};

}  // namespace PDAF
