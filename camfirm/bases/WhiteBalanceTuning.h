#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

// The tuning of white balance as the host sends it. Positions are 8.8 fixed point, in bins of the 32 x 32 chroma
// histogram.

enum eAWBScheme : std::uint32_t {
  AWB_SCHEME_NONE = 0,
  AWB_SCHEME_2D_HISTOGRAM = 1,
  AWB_SCHEME_GRAYWORLD = 2,
  AWB_SCHEME_TAP_TO_WB = 3,
  AWB_SCHEME_MANUAL = 4,
};

enum eAWBColorspace : std::uint32_t { AWB_COLORSPACE_SRGB = 0, AWB_COLORSPACE_P3 = 1, AWB_COLORSPACE_REC2020 = 2 };

// The verdict of the ambient photometer's flicker detection.
enum eAWBFlickerDetectionStatus : std::uint32_t {
  AWB_FLICKER_UNKNOWN = 0,
  AWB_FLICKER_ARTIFICIAL = 1,
  AWB_FLICKER_UNCERTAIN = 2,
  AWB_FLICKER_DAYLIGHT = 3,
};

// R/G and B/G at 2800 K (pair A), then at 5000 K (pair B); 2.14.
using AWBCalibration = std::array<std::uint16_t, 4>;

// The six terms of the colour matrix as a function of the white point. Each is stored column by column.
using AWBMatrixBases = std::array<std::array<std::int16_t, 9>, 6>;

struct sCIspCmdVorteChAWBHistogramWeightEntry {
  std::uint16_t lux;
  std::array<std::uint8_t, 1024> weights;
};
static_assert(sizeof(sCIspCmdVorteChAWBHistogramWeightEntry) == 1026);

struct sCIspCmdVorteChAWBProjectionPointEntry {
  std::uint16_t x;
  std::uint16_t y;
};

struct sCIspCmdVorteChAWBHistogramXToCCTLutEntry {
  std::uint16_t x;
  std::uint16_t y;
  std::uint16_t cct;  // Kelvin
};

// The tint at one lux node is (offset - x * slope) / 256 bins.
struct sCIspCmdVorteChAWBPostTintParamEntry {
  std::int16_t offset;
  std::int16_t slope;
  std::int16_t reserved[2];
};

struct sCIspCmdVorteChAWBSkinToWhiteLUTEntry {
  std::uint16_t whiteX;
  std::uint16_t whiteY;
  std::uint16_t skinX;
  std::uint16_t skinY;
};

// The model of a flash; sDualLEDsWhitePointProjectionConfig explains the members. Numbers are 16.16, curves 2.14.
struct [[gnu::packed]] sCIspCmdVorteChAWBFlashProjectionConfigSetEntry {
  struct Curve {
    std::uint16_t count;
    std::int16_t x[6];
    std::int16_t y[6];
  };

  std::int32_t rgbToXyz[9];
  std::int32_t xyzToRgb[9];
  std::int32_t ccmModels[6][5];
  std::int32_t polynomials[6][6];  // By coefficient, then by polynomial.
  Curve shareWeight;
  Curve distanceWeight;
  Curve distanceExponent;
  Curve ratioCurve;
  std::uint8_t dualLed;
  std::uint8_t blendsCcm;
};
static_assert(sizeof(sCIspCmdVorteChAWBFlashProjectionConfigSetEntry) == 442);

// An affine map from the master's red and blue gains to the slave's, with a pair of scales for each sensor; 16.16.
struct sCIspCmdVorteChAWBSlaveCameraColorMatchingModelSetEntry {
  static constexpr std::uint32_t kSensorsMax = 4;
  static constexpr std::uint32_t kSensorIdMask = 0xfffff;

  struct Row {
    std::int32_t offset;
    std::int32_t fromRed;
    std::int32_t fromBlue;
  };
  struct Sensor {
    std::uint32_t id;
    std::int32_t redScale;
    std::int32_t blueScale;
  };

  Row red;
  Row blue;
  std::uint32_t sensorCount;
  Sensor sensors[kSensorsMax];
};
static_assert(sizeof(sCIspCmdVorteChAWBSlaveCameraColorMatchingModelSetEntry) == 76);

// The firmware accepts lists of models, but does not read them.
struct sCIspCmdVorteChAWBSlaveCameraListColorMatchingModelSetEntry;

// What one camera must know of another's colour tuning to compute a white balance for it.
struct sSlaveCameraColorConfig {
  std::array<std::int16_t, 9> lumaMatrix;    // 4.12
  std::array<std::int16_t, 9> chromaMatrix;  // 4.12
  std::int16_t offsetX;
  std::int16_t offsetY;
  std::uint32_t scaleX;  // 16.16
  std::uint32_t scaleY;
  std::uint16_t ccmLuxClip;
  AWBMatrixBases ccmBases;
  std::array<sCIspCmdVorteChAWBHistogramXToCCTLutEntry, 8> cctTable;
  std::array<sCIspCmdVorteChAWBProjectionPointEntry, 30> projectionPoints;
};
static_assert(sizeof(sSlaveCameraColorConfig) == 328 && offsetof(sSlaveCameraColorConfig, ccmBases) == 50 &&
              offsetof(sSlaveCameraColorConfig, cctTable) == 158);
using sCIspCmdVorteChAWBSlaveCameraColorConfigSetEntry = sSlaveCameraColorConfig;
