#pragma once

#include <cstdint>

#include "camfirm/bases/ExposureModes.h"
#include "camfirm/bases/ExposureParams.h"
#include "camfirm/bases/sAEMetaData.h"

// What the exposure filter hands to the algorithm. Gains are 8.8 fixed point.

enum MeteringMode : std::uint32_t {
  kMeteringWeighted = 0,
  kMeteringScene = 1,
  kMeteringWindows = 2,
  kMeteringFaces = 3,
};

enum HDRexposureAdjustmentMode : std::uint32_t { kAdjustEVMinusRatio = 0, kAdjustHdrRatio = 1 };

enum eAEPhotometerDataStatus : std::uint32_t {
  kPhotometerInvalid = 0,
  kPhotometerFlickers = 1,
  kPhotometerSteady = 3,
  kPhotometerNoData = 4
};

// The weights of scene metering's zones, and how far from the centre's brightness a zone counts as bright or dark.
struct sCAESceneDynamicMeteringParams {
  std::uint32_t centreWeight = 96;
  std::uint32_t brightZoneWeight = 48;
  std::uint32_t normalZoneWeight = 64;
  std::uint32_t darkZoneWeightBase = 96;
  std::uint32_t darkZoneCentrePenalty = 12;
  std::uint32_t ringPenalty = 8;
  std::uint32_t brightThresholdDiv = 2;
  std::uint32_t darkThresholdDiv = 2;
  std::uint32_t reserved[2] = {};
};

// The host's tuning of face metering. Slopes, ratios, the face weight and percentiles have 10 fraction bits.
struct sCAEFDExposureParameters {
  std::int16_t sceneTargetBase = 184;
  std::int16_t contrastSlopeLow = 614;
  std::int16_t contrastSlopeHigh = 716;
  std::int16_t contrastRatioMin = 512;
  std::int16_t contrastRatioMax = 2048;
  std::int16_t lowCutWeight = 20;
  std::int16_t highCutWeight = 51;
  std::int16_t faceTarget = 225;
  std::int16_t maxFaceWeight = 768;
  std::int16_t histPctLow = 10;
  std::int16_t histPctMid = 665;
  std::int16_t histPctHigh = 972;
};
static_assert(sizeof(sCAEFDExposureParameters) == 24);

// What the host can change of a locked exposure by itself. A new analogue gain takes the place of all gains.
enum eAEManualPart : std::uint32_t {
  kAEManualTime = 1 << 0,  // microseconds
  kAEManualAnalogGain = 1 << 1,
  kAEManualSensorDigitalGain = 1 << 2,
  kAEManualIspGain = 1 << 3,
  kAEManualFrameRate = 1 << 4,
  kAEManualProjector = 1 << 5,  // Comes with a whole exposure, and can end by itself.
};
constexpr std::uint32_t kAEManualGains = kAEManualAnalogGain | kAEManualSensorDigitalGain | kAEManualIspGain;
constexpr std::uint32_t kAEManualWhole = kAEManualTime | kAEManualGains | kAEManualFrameRate;

struct CAEManualExposureGainSet {
  bool operator==(const CAEManualExposureGainSet&) const = default;

  bool IsWhole() const { return (parts & kAEManualWhole) == kAEManualWhole; }
  bool HasProjector() const { return (parts & kAEManualProjector) != 0; }
  std::uint32_t TotalGain() const {
    return (std::uint64_t{analogGain} * ispGain >> 8) * sensorDigitalGain >> 8 & 0xffffff;
  }
  void Set(eAEManualPart part, std::uint32_t value) {
    if (part == kAEManualProjector) {
      if (value == 0) parts &= ~kAEManualProjector;
      return;
    }
    parts |= part == kAEManualAnalogGain ? kAEManualGains : part;
    if (part == kAEManualTime) frameRate = 0;  // The frame follows the time.
    if (part == kAEManualTime) manualTimeUs = value;
    if (part == kAEManualAnalogGain) sensorDigitalGain = ispGain = kUnityGain;
    if (part == kAEManualAnalogGain) analogGain = value;
    if (part == kAEManualSensorDigitalGain) sensorDigitalGain = value;
    if (part == kAEManualIspGain) ispGain = value;
    if (part == kAEManualFrameRate) frameRate = value;
  }

  std::uint32_t parts = 0;  // A bit for each eAEManualPart that is set.
  std::uint32_t manualTimeUs = 0;
  std::uint16_t analogGain = kUnityGain;
  std::uint16_t sensorDigitalGain = kUnityGain;
  std::uint16_t ispGain = kUnityGain;
  std::uint32_t frameRate = 0;  // Frames per second, 8.8; 0 lets the frame follow the exposure.
  std::uint32_t hostTag = 0;
  ProjectorMode projector = {};
};

// A camera's timing, which the filter derives from sEITParams. Times are in microseconds.
struct SensorConfigParams {
  float baseExposureScale = 1;
  float currentExposureScale = 1;
  std::uint16_t maxFrameRate = 0;  // Frames per second, 8.8.
  std::uint16_t minFrameRate = 0;
  std::uint16_t lineLength = 0;  // Ticks.
  std::uint32_t frameLines = 0;  // Of the shortest frame.
  bool sifrEnabled = false;
  bool hasSecondLineLength = false;
  std::uint16_t secondLineLength = 0;
  std::uint32_t clock = 0;  // Hz; 0 until the channel is configured.
  std::uint8_t binningH = 0;
  std::uint8_t binningV = 0;
  std::uint32_t frameSizeAlignment = 0;
  std::uint32_t sifrOffset[2] = {};
  float lineTime = 0;
  float frameTime = 0;
  float secondLineTime = 0;
  std::uint32_t sifrBlankLines = 0;
};
