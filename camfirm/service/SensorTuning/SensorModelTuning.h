#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>

#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/common/misc/BoardDesign.h"

// What the firmware knows of a sensor model, besides its driver: how its tuning differs from the defaults of
// CSensorTuningParam, at which every member starts, and the light of its module.
namespace tuning {

// A set of sensor configurations.
class UseCases {
 public:
  constexpr UseCases() = default;
  constexpr UseCases(std::initializer_list<std::uint32_t> members) {
    for (const std::uint32_t member : members) bits_ |= 1u << member;
  }
  static constexpr UseCases AllBut(UseCases others) { return FromBits(~others.bits_); }
  static constexpr UseCases Above(std::uint32_t last) { return FromBits(~1u << last); }

  constexpr bool Has(std::uint32_t useCase) const { return bits_ >> (useCase < kLast ? useCase : kLast) & 1; }

 private:
  static constexpr std::uint32_t kLast = 31;  // stands for all that follow, too

  static constexpr UseCases FromBits(std::uint32_t bits) {
    UseCases set;
    set.bits_ = bits;
    return set;
  }

  std::uint32_t bits_ = 0;
};

using Boards = std::span<const eBoard>;

// The tables that a model can have of its own. Where a pointer is null, the default table serves.
struct Tables {
  const sLuxCalcParams* luxCalc = nullptr;
  const sAWBTuningParams* whiteBalance = nullptr;
  const sToneCurveLuxAdapationTable* toneCurveLuxAdaptation = nullptr;
  const sLSCModulationTable* shadingModulation = nullptr;
  const sLSCLuxModulationTable* shadingLuxModulation = nullptr;
  std::span<const double* const> shadingPolynomials = {};  // by use case; the last also serves those beyond
  const sHRDSetting* highlightRecovery[2] = {};            // full and binned
  const sBCFPurpleFringeCoeff* purpleFringe = nullptr;
  const void* defectsTq6 = nullptr;
  const void* defectsTq7 = nullptr;
  const void* spatialNoise = nullptr;
  const void* chromaNoise = nullptr;
  const void* temporalNoise[2] = {};  // video and still
  const void* demosaic = nullptr;
  const sRVFSetting* rvf = nullptr;
  const sFSCLSetting* frontScaler = nullptr;
  const sLATable* luxAdaptation[2] = {};  // for lux scale 0, and for the others
  const sFocusPeakTrackingSpeedTable* peakTrackingSpeed = nullptr;
  sAfStatsConfig* afStats = nullptr;  // shared by all objects that return it
};

// Tables that take the place of the model's on some platforms.
struct PlatformTables {
  Boards boards;
  Tables tables;
};

struct CropOption {
  bool sensorCrop = false;
  bool ispCrop = false;
  std::uint16_t sensorAlignX = 0;
  std::uint16_t sensorAlignY = 0;
  std::uint16_t ispAlignX = 0;
  std::uint16_t ispAlignY = 0;
};

struct CropRule {
  UseCases useCases;
  CropOption option;
  Boards onlyOn = {};
};

// The knobs of video frames without temporal filtering. 0 leaves a knob alone.
struct NoiseKnobs {
  std::uint8_t baseLuma = 0;
  std::uint8_t lumaLevels[3] = {};
  std::uint8_t sharpening = 0;
  std::uint8_t binnedMultiScale = 0;  // these two apply when both directions are binned
  std::uint8_t binnedSharpening = 0;
  bool sharpeningFollowsGain = false;
};

struct FocusEstimator {
  bool hasSlope = false;
  bool hasConfiguration = false;
  Boards withShorterSlave = {};  // their second camera has another range of focus
};

enum class SpatialNoiseKnob { kFixed, kFollowsGain, kFollowsGainOutsideBursts };

enum class Light { kUnknown, kNone, kFlash, kScreen, kProjector, kLaser };

struct Model {
  std::uint32_t id;
  Light light = Light::kUnknown;
  Tables tables = {};
  std::span<const PlatformTables> platformTables = {};

  // Exposure.
  UseCases highGainUseCases = {};
  std::uint32_t highGainCap = 0;  // 8.8
  bool limitsHdrRatio = false;
  std::uint32_t evMinusConnections = 0;  // a bit for each type of connection that underexposes by half a stop

  // Black level, noise and colour.
  const sBLCTuningCurvePoint* blackLevelCurve = nullptr;
  bool doubleZeroBias = false;
  UseCases dynamicBlackLevel = {};
  UseCases moreDynamicBlackLevel = {};
  Boards withMoreDynamicBlackLevel = {};
  bool unscaledNoiseModel = false;
  NoiseKnobs noiseKnobs = {};
  SpatialNoiseKnob spatialNoiseKnob = SpatialNoiseKnob::kFixed;
  Boards staticClut = {};

  // The path through the ISP.
  UseCases preScaledStatistics = {};
  UseCases statisticsInEngine = {};
  UseCases decimatedAcross = {};
  UseCases decimatedDown = {};
  bool decimationCanBeForced = false;
  UseCases sbs = {};
  UseCases fhs = {};
  UseCases algoControlDecimation = {};

  // Cropping.
  std::span<const CropRule> cropRules = {};  // the first that applies holds
  UseCases cropFollowsZoom = {};
  Boards withWiderPadding = {};
  bool keepsSensorCrop = false;

  // Focus.
  UseCases afFrameSkipping = {};
  FocusEstimator estimator = {};
};

Light LightOf(std::uint32_t sensorId);

}  // namespace tuning
