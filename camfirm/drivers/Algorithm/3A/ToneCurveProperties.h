#pragma once

#include <cstdint>

// The properties of the tone curve, which steer the ratio between an HDR sensor's exposures. Ratios and factors
// are 8.8.
enum eToneCurveProperty : std::uint32_t {
  TONE_CURVE_PROPERTY_HOLD = 0xa01,
  TONE_CURVE_PROPERTY_RELEASE = 0xa02,
  TONE_CURVE_PROPERTY_MANUAL_UNITY = 0xa03,
  TONE_CURVE_PROPERTY_UP_THRESHOLD = 0xa11,  // frames
  TONE_CURVE_PROPERTY_DOWN_THRESHOLD = 0xa12,
  TONE_CURVE_PROPERTY_MIN_RATIO = 0xa21,
  TONE_CURVE_PROPERTY_MAX_RATIO = 0xa22,
  TONE_CURVE_PROPERTY_ALPHA = 0xa41,
  TONE_CURVE_PROPERTY_TARGET = 0xa42,
  TONE_CURVE_PROPERTY_MANUAL_VALUE = 0xa51,
  TONE_CURVE_PROPERTY_RATIO = 0xa52,  // the only one that can be read
  TONE_CURVE_PROPERTY_SEARCH_MODE = 0xa60,
};
