#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/bases/LensApsMode.h"

// The arguments and results of the lens controller's commands. Positions are µm in 8.8 fixed point unless noted.

// The remaining run modes of the focus loop.
inline constexpr eLCAbsolutePositionSystemMode LC_APS_MODE_MANUAL{2};
inline constexpr eLCAbsolutePositionSystemMode LC_APS_MODE_DISTANCE{3};  // closed loop, focused at a distance
inline constexpr eLCAbsolutePositionSystemMode LC_APS_MODE_MANUAL_ALT{4};
inline constexpr eLCAbsolutePositionSystemMode LC_APS_MODE_IDLE{5};
inline constexpr eLCAbsolutePositionSystemMode LC_APS_MODE_VELOCITY{7};  // open loop with a limit on the velocity
inline constexpr eLCAbsolutePositionSystemMode LC_APS_MODE_AUTO{8};      // resolves to the closed loop or to GCOL
inline constexpr eLCAbsolutePositionSystemMode LC_APS_MODE_VELOCITY_DAC{9};

enum eLCOpticalImageStabilizationMode : std::uint32_t {
  LC_OIS_MODE_MANUAL = 0,
  LC_OIS_MODE_STILL = 1,  // holds the image at a reference attitude
  LC_OIS_MODE_HOLD = 2,   // holds the lens where gravity leaves it
  LC_OIS_MODE_CENTER = 3,
  LC_OIS_MODE_OFF = 4,
  LC_OIS_MODE_VIDEO = 5,  // follows slow turns of the device
  LC_OIS_MODE_POSITION = 6,
  LC_OIS_MODE_GRAVITY_HOLD = 7,
  LC_OIS_MODE_STILL_DEGRADED = 8,
  LC_OIS_MODE_PREVIEW = 9,  // as video, within the preview limit
  LC_OIS_MODES = 10,
};

enum eLCOpticalImageStabilizationBoostMode : std::uint32_t { LC_OIS_BOOST_OFF = 0, LC_OIS_BOOST_ON = 1 };
enum eLCAPSClampingMode : std::uint32_t { LC_APS_CLAMPING_MODES = 3 };

enum eLCAPSOffsetCorrScheme : std::uint32_t {
  LC_APS_OFFSET_CORR_NONE = 0,
  LC_APS_OFFSET_CORR_END_STOP = 1,
  LC_APS_OFFSET_CORR_ESTIMATE = 2,
  LC_APS_OFFSET_CORR_BOTH_TOLERANT = 3,  // a large estimate does not end the closed loop
  LC_APS_OFFSET_CORR_BOTH = 4,
  LC_APS_OFFSET_CORR_SCHEMES = 5,
};

struct sLCOISPosition {
  std::int32_t x = 0, y = 0;
};

struct sLCOisPosition {
  std::int32_t x = 0, y = 0;
  std::uint32_t status = 0;
};

struct sLCOisEndstops {
  std::int32_t maxX = 25600, minX = -25600, maxY = 25600, minY = -25600;
};

// What the host knows about how a stabiliser is built in.
struct sLCOisMounting {
  float alignment[3] = {};          // The camera's turns about the device's axes, in degrees.
  std::uint8_t hardStopSelect = 1;  // 1: in a video the lens may use its whole travel.
};

struct sLCApsPosition {
  std::int32_t position = 0;
  std::int32_t zFeedback = 0;
  std::int16_t rawEast = 0, rawWest = 0;
  std::uint32_t reserved[2] = {};
  std::int32_t recalibratedOffset = 0;
  std::int32_t temperature = 0;  // °C, 8.8
  sLCOISPosition ois;
};
static_assert(sizeof(sLCApsPosition) == 36);

struct sLCApsDistance {
  std::int32_t objectDistance = 0;
  std::int32_t opticalFocusPosition = 0;  // 16.16
};

struct sLCPflDacGet {
  std::uint32_t fit[3] = {};
};

using sLCModuleSerial = char[18];

// The flags of the factory calibrations. What counts as the first and the second deviation is noted at each record.
enum eLCCalibrationFlag : std::uint32_t {
  LC_CAL_SECOND_DEVIATION = 0x4,
  LC_CAL_FIRST_DEVIATION = 0x8,
  LC_CAL_TEMPERATURE = 0x10,
  LC_CAL_MOVED = 0x80,  // the device moved; nothing else is filled
  LC_CAL_COMMON_MODE = 0x100,
};

struct sLCApsFieldCalibration {
  // The means of the normal equations that fit the rest position to gravity.
  struct Means {
    float a00, a01, a10, a11, b0, b1;
    std::int32_t count;
  };

  std::uint16_t version;
  std::int16_t east, west, drive;  // at the end stop
  std::int16_t temperature;        // °C, 8.8
  std::int16_t reserved0;
  std::int32_t oisX, oisY;
  std::int32_t reserved1;
  std::int32_t endStopBefore;
  std::int32_t bottomEndStop;
  std::int32_t endStopAfter;
  std::int32_t reserved2;
  sLCModuleSerial moduleSerialNumString;
  std::uint16_t reserved3;
  std::uint32_t flags;    // deviations: the end stop's position; a hall reading
  std::int32_t gravityZ;  // 16.16
  Means means;
  float sag, restPosition, restOffset;
  std::int32_t endStopRecalibrated;
  float commonMode;
  float sagDeviation;
};
static_assert(sizeof(sLCApsFieldCalibration) == 120 && offsetof(sLCApsFieldCalibration, means) == 68);

// The floats of the two identifications are scaled by 256. Their deviations are the frequency and the quality factor.
struct sLCAfIdentCalibration {
  std::uint16_t gelIdentified;
  std::uint16_t reserved0;
  float frequency, quality, gain;
  float frequencyDeviation, qualityDeviation;
  float gel[4];  // not scaled
  sLCModuleSerial moduleSerialNumString;
  std::uint16_t reserved1;
  std::uint32_t flags;
};
static_assert(sizeof(sLCAfIdentCalibration) == 64);

struct sLCVkfIdentCalibration {
  std::uint32_t reserved0;
  struct {
    float frequency, quality, gain;
  } measured[2];
  struct {
    float frequency, quality;
  } deviation[2];
  sLCModuleSerial moduleSerialNumString;
  std::uint16_t reserved1;
  std::uint32_t flags;
};
static_assert(sizeof(sLCVkfIdentCalibration) == 68);

struct sLCApsVkfIntrCalibration {
  std::uint32_t reserved0;
  float atHeightN[5], atHeightM[5];  // of x, x², y, xy and y²
  float height[2];                   // of the two passes
  float spread[2];
  sLCModuleSerial moduleSerialNumString;
  std::uint16_t reserved1;
  std::uint32_t flags;  // deviations: the spreads of the two passes
};
static_assert(sizeof(sLCApsVkfIntrCalibration) == 84);

struct sLCVkfEndStopCalibration {
  std::uint32_t reserved0;
  std::int32_t stops[4];  // +X, -X, +Y, -Y
  std::int32_t deviation[4];
  sLCModuleSerial moduleSerialNumString;
  std::uint16_t reserved1;
  std::uint32_t flags;
};
static_assert(sizeof(sLCVkfEndStopCalibration) == 60);

// The settings of the start-up calibration. Times are samples. The two limits are set in 8.8 and read as whole numbers.
struct sLCApsOffsetEstCal {
  eLCAPSOffsetCorrScheme scheme;
  std::uint8_t forceBackupMode;
  std::uint8_t endStopCalRequested;
  std::uint16_t reserved;
  std::int32_t offsetTimeout;
  std::int32_t offsetLimit;
  std::uint32_t saturationMarginHigh, saturationMarginLow;
  std::uint32_t endStopTimeout, endStopSettleSamples, endStopCommandWindow, endStopStep;
  std::uint32_t endStopVarianceLimit;
};
static_assert(sizeof(sLCApsOffsetEstCal) == 44);

struct sLCApsStartupCalStats {
  std::uint16_t reserved0;
  std::uint8_t calibrated;
  std::uint8_t reserved1;
  eLCAbsolutePositionSystemMode mode;
  std::uint8_t sensorsHardSaturated;
  std::uint8_t reserved2[3];
  float offsetEstimate[4];  // µm; the first two are the same
  float gyroVariance, accelVariance, accelMagnitudeMax, gravityRange;
  std::uint32_t status;
  std::int32_t rawPeak, rawPeakE, rawPeakW;
};
static_assert(sizeof(sLCApsStartupCalStats) == 60 && offsetof(sLCApsStartupCalStats, status) == 44);
