#pragma once

#include <array>
#include <cstdint>

#include "sensfirm/Vnx/service/Vnx_status.h"

// How a chip measures in the device that it was built into. The first values hold until the host loads those of this
// device.
struct TarvekDetection {
  struct Fit {  // two levels, the signal there, and without any level
    float signals[2] = {283.4f, 282.1f};
    float levels[2] = {7155.2f, 4008.1f};
    float reducedSignals[2] = {184.8f, 229.0f};
    float lowLevel = 0;  // at which the first signals were measured; 0: no fit
  };
  enum Model : std::uint8_t { kExponential = 1, kLeastSquares = 2, kLeastSquaresToo = 3 };

  std::uint16_t zero = 0;
  std::uint8_t unused[18] = {};
  float factors[4] = {1, 1, 1, 1};
  float unused2 = 14.7f;
  float lowReference = 12.95f;  // signals without anything near, at the near distance, and close to it
  float baselineDistance = 9.05f;
  float nearReference = 128.5f;
  float highReference = 127;
  Fit fit;
  std::uint8_t unused3 = 0;
  Model model = kLeastSquaresToo;
  std::uint8_t unused4[2] = {2, 0};
};
static_assert(sizeof(TarvekDetection) == 88);

struct TarvekCalibration {
  static constexpr std::uint16_t kMagic = 0x7a7f;
  static constexpr std::uint16_t kFirstWithOverride = 0x500;

  bool isKnown() const;
  bool hasGoodSum() const;
  bool hasOverride() const { return version >= kFirstWithOverride; }
  // The gain code at which the references were measured.
  int referenceGain() const { return gain ? gain : gainParts[0] + gainParts[1]; }

  std::uint16_t magic = 0;
  std::uint16_t version = 0;
  TarvekDetection detection;
  float distanceOffset = 0;
  float crosstalk[2] = {};      // signal of the device itself
  float crosstalkDistance = 0;  // at which that seems to be
  float referenceRate = 0;      // 0: unknown
  std::uint8_t gain = 0;
  std::uint8_t gainParts[2] = {};
  std::uint8_t overrideByte = 0;  // for single chirps
  std::uint8_t unused[27] = {};
  std::uint8_t checksum = 0;  // makes the sum of all bytes 0
};
static_assert(sizeof(TarvekCalibration) == 144);
