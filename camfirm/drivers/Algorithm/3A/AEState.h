#pragma once

#include <algorithm>
#include <cstdint>

#include "camfirm/bases/sCICConfigurationGet.h"
#include "camfirm/drivers/Algorithm/3A/AEParams.h"
#include "camfirm/drivers/Algorithm/3A/ExposureGainTable.h"
#include "camfirm/drivers/Algorithm/3A/FaceMetering.h"
#include "camfirm/drivers/Algorithm/3A/SlowSync.h"
#include "camfirm/drivers/Algorithm/3A/TileMetering.h"

struct sMetaData;

// The EITs at which the split of an exposure passes from one region to the next.
struct EITModeRanges {
  std::uint64_t maxShutterEIT;
  std::uint64_t expLimitEIT;
  std::uint64_t gainCapHighEIT;
  std::uint64_t gainCapLowEIT;
  std::uint64_t maxFlickerEIT;
  std::uint64_t maxAGCEIT;
  std::uint64_t maxFrameEIT;
  std::uint64_t maxHighEIT;
};

// A saved state of the exposure.
struct sFlashAEParams {
  std::uint32_t luxMean = 0;
  std::uint32_t luxP25 = 0;
  std::uint32_t luxP75 = 0;
  std::uint32_t weightedBrightness = 0;
  std::uint32_t virtFrmHeight = 0;
  std::uint32_t maxVirtFrmHeight = 0;
  EITUpdateParams eitUpdate = {};  // Only its exposures, gains, sizes and EITs.
  std::uint16_t evMinusGain = kUnityGain;
  std::uint16_t binningFactor = kUnityGain;
  eContextSwitchConfiguration csConfig = CONTEXT_NORMAL;
  std::uint32_t inputTargetBrightness = 0;
  sNonFilterParameters fdNonFilter;
  std::uint32_t fdDebugWord = 0;
};

// The state of CAEAFE by topic, with its initial values. Times and EITs are in ticks of `eitClock`, frames in lines,
// gains and ratios in 8.8 fixed point, and brightness runs from 0 to 1023 at unity gain.
namespace AE {

// The sensor's frame, and the limits of time and gain.
struct Limits {
  std::uint32_t eitClock = 46'700'000;  // Hz
  std::uint32_t eitClockPerUs = 47;
  std::uint32_t virtFrmOffset1 = 4;
  std::uint32_t virtFrmOffset2 = 3;
  std::uint32_t virtFrmWidth = 2348;   // The length of a line.
  std::uint32_t virtFrmHeight = 1632;  // The frame at the nominal rate.
  std::uint32_t maxVirtFrmHeight = 1632;
  std::uint32_t frameLines30fps = 0;
  std::uint32_t expMarginLines = 0;  // Lines that must follow the integration.
  std::uint32_t minVBlankLines = 0;

  std::uint32_t minAG = kUnityGain;
  std::uint32_t maxAGC = 1920;            // At the nominal frame rate.
  std::uint32_t maxAGCWithoutCap = 1920;  // What the host or the sensor's context allows there, whatever the gain cap.
  std::uint32_t maxHighAGC = 4096;        // At any frame rate.
  std::uint32_t blankGainCap = 0;         // For an exposure that is cut to fit its frame; 0 means `maxHighAGC`.
  std::uint32_t maxGainCapInIntegration = 0;
  std::uint32_t minEITwGainCapInMicroSec = 0;
  std::uint64_t minEITwGainCap = 0;

  std::uint32_t expTimeLimitGain = kUnityGain;  // Gain is spent up to this before the time exceeds `expTimeLimit`.
  std::uint32_t expTimeLimitUs = 0;
  std::uint64_t expTimeLimit = 0;
  std::uint64_t expTimeLimitFlicker = 0;
  std::uint32_t maxIntegrationTimeUs = 0;
  bool useBoundariesCap = false;  // Configure does not raise the two maxima below.

  std::uint64_t minEIT = 157;
  std::uint64_t maxEITOfOneFrame = 3'832'093;
  std::uint64_t maxEITExtFrame = 3'832'093;
  std::uint64_t maxFrameEITFlicker = 0;
  std::uint64_t maxHighEIT = 0;
  std::uint32_t frameEIT = 3'831'936;
  std::uint32_t maxEITScaleDefault = kUnityGain;
  std::uint32_t maxEITScale = kUnityGain;  // The usable share of `maxHighEIT`.
  EITModeRanges modeRanges = {};

  std::uint64_t Lines(std::uint64_t count) const { return count * virtFrmWidth; }
  std::uint32_t GainCap() const { return blankGainCap != 0 ? blankGainCap : maxHighAGC; }
};

// The multiples of a flicker period that fit into a frame.
struct FlickerTable {
  struct Entry {
    std::uint32_t eit;
    std::int32_t slope;  // The relative step to the next entry, over the period.
  };

  Entry entries[16] = {};
  std::uint32_t count = 0;
  std::uint32_t header = 0x0008001c;
};

struct Flicker {
  static constexpr std::uint32_t k50Hz = 50 << 16;
  static constexpr std::uint32_t k60Hz = 60 << 16;
  static constexpr std::uint32_t kReportsMax = 2;

  struct Report {
    std::uint32_t frequency;
    std::uint16_t wordA;
    std::uint16_t wordB;
  };

  std::uint32_t flickerFreq = k60Hz;  // Of the mains: Hz, 16.16.
  std::uint64_t flickerPeriod = 389'167;
  bool sceneChangeRecompute = false;  // The frequency changed in this frame.

  // The photometer's report.
  std::uint32_t flickerCount = 1;
  Report flickerData[kReportsMax] = {{k60Hz, 0, 0}, {}};
  eAEPhotometerDataStatus flickerStatus = kPhotometerNoData;

  FlickerTable flickerTable120;
  FlickerTable flickerTable100;
  const FlickerTable* flickerTable = nullptr;
};

// The brightness to aim at.
struct Target {
  static constexpr std::uint32_t kNoBiasRequest = 0xdeadbeef;

  std::uint32_t inputTargetBrightness = 200;
  std::uint32_t normalTargetBrightness = 200;  // Restored when the low-light context ends.
  std::uint32_t targetSceneBrightness = 1;     // With the modifiers below.

  bool luxTargetEnable = false;
  std::uint8_t luxTargetCount = 8;
  std::uint16_t luxTargetLux[8] = {20, 80, 160, 320, 2600, 2600, 2600, 2600};
  std::uint16_t luxTargetGain[8] = {161, 222, 256, 296, 442, 442, 442, 442};

  std::uint32_t hostExposureBias = kUnityGain;  // As the host last set it.
  std::uint32_t exposureBias = kUnityGain;
  std::uint32_t exposureBiasRef = kUnityGain;   // The bias at which the exposure was frozen.
  std::uint32_t exposureBiasStep = kUnityGain;  // The bias relative to that.
  std::uint32_t expBiasState = kNoBiasRequest;

  std::uint32_t aeMode = AE_MODE_NORMAL;
  std::uint32_t aeLockMode = 0xffffffff;
  std::uint64_t lockedEIT = 0;
  std::int16_t evBias[2] = {256, -256};  // Stops above and below `lockedEIT`.
  bool lockAwaitsScene = false;          // `lockedEIT` follows until exposure has first settled.
  std::uint16_t hdrExposureRatio = kUnityGain;
};

struct GainSpeeds {
  std::uint8_t gainConvSpeedL2S = 255;  // From long to short exposures; 255 is the fastest.
  std::uint8_t gainConvSpeedS2L = 255;
};

struct Convergence {
  GainSpeeds speeds;
  GainSpeeds gainConvSpeedSaved;
  bool frameTimeGainNorm = false;  // Longer frames take larger steps.
  bool oneStepConvergence = false;
  std::uint8_t convFramesPrimary = 2;    // Frames over which a change of time is spread.
  std::uint8_t convFramesSecondary = 1;  // The same for a change of gain.
  std::uint32_t stableRangeGoIn = 8;
  std::uint32_t stableRangeGoOut = 8;

  bool firstFrame = true;
  bool forceUpdate = false;  // A parameter changed, so the next update is sent even if the scene is stable.
  bool keepExposureFlag = false;
  bool isStable = false;
  bool convergingDown = false;
  bool convergingUp = false;
};

// Returns how many updates later `number` is than `reference`, both values of sAEMetaData::sequenceNumber, which wraps.
constexpr std::int16_t UpdatesLater(std::uint16_t number, std::uint16_t reference) {
  return static_cast<std::int16_t>(number - reference);
}

// The updates on their way to the sensor. Counters are values of sAEMetaData::sequenceNumber.
struct Updates {
  std::uint16_t updateFrameCounter = 0;  // Of the last update sent; the filter writes it.
  std::uint16_t noUpdateCount = 0;
  bool pendingUpdateValid = false;
  std::uint16_t pendingUpdateFrame = 0;  // The counter from which `pendingUpdate` is in force.
  EITUpdateParams pendingUpdate = {};
};

enum eExposureMode : std::uint32_t {
  kExposureShort = 0,         // Less than a flicker period at the lowest gain.
  kExposurePeriods = 1,       // Whole flicker periods at a low gain.
  kExposureOneFrame = 2,      // The nominal frame; the gain rises.
  kExposureLongerFrame = 3,   // `maxAGC`; the frame grows.
  kExposureLongestFrame = 4,  // The analog gain rises to `maxHighAGC`.
  kExposureDigitalGain = 5,
  kExposureManual = 6,
  kExposureShortFixed = 8,  // `expTimeLimit` is less than a flicker period.
};

// How the last EIT was split.
struct Split {
  struct Settings {
    std::uint32_t exposure;
    std::uint32_t analogGain;
    std::uint32_t ispGain;
  };

  eExposureMode exposureMode = kExposurePeriods;
  bool exposureAtFrameMax = false;
  bool frameSizeAtMax = false;
  bool gainAtCap = false;
  Settings lastSplit = {};
  std::uint64_t manualFrameLimit = 0;
  std::uint32_t manualGain = 1024;
};

// The short second exposure within a frame.
struct Sifr {
  float sifrRatio = 0;  // Its share of the main exposure.
  float sifrRatioMeta = 0;
  std::uint32_t sifrBlankLines = 0;
  std::uint64_t sifrTurnoffEIT = 0;
  bool boundariesChanged = false;  // `sifrTurnoffEIT` is out of date.
};

// In bright light the sensor is underexposed to keep highlights, and a later gain makes up for it.
struct EVMinus {
  struct Window {
    std::uint16_t lowerUs;  // The whole ratio applies below this EIT,
    std::uint16_t upperUs;  // and none above this.
  };

  bool evMinusEnable = false;  // It belongs to the camera's stream, in which exposure control may stop and start.
  bool evMinusConverging = false;
  std::uint32_t evMinusGain = kUnityGain;
  std::uint32_t evMinusRatio = 362;
  Window evMinusLimits = {2083, 7692};
};

// Switching between the sensor's normal context and its binned one for low light.
struct ContextSwitch {
  enum eState : std::uint32_t { kNormal = 0, kLowLight = 1, kJustSwitched = 2 };
  static constexpr std::uint32_t kTransitionByEIT = 0xffffffff;

  eContextSwitchMode contextSwitchMode = CONTEXT_SWITCH_OFF;
  eContextSwitchConfiguration csConfig = CONTEXT_NORMAL;
  std::uint32_t csTransition = kAENoContextTransition;
  eState state = kNormal;
  std::uint16_t framesSinceSwitch = 0;
  bool csFlag = false;                   // Set for the first frames after a switch.
  std::uint32_t csTransitionPoint = 50;  // A value of `csBrightness`, or kTransitionByEIT.
  std::uint32_t csBrightness = 0;        // Predicted for the low-light context at its limits.
  std::uint16_t binningFactor = kUnityGain;
  std::uint16_t binningFactorCfg = kUnityGain;
  std::uint32_t binningGainLuxThresholds[2] = {};
  std::int16_t savedSceneTargetBase = 0;
  std::int16_t savedFaceTarget = 0;
};

struct Metering {
  std::uint32_t meteringMode = kMeteringWeighted;
  std::uint32_t outlierClipCnt = 0;  // The brightest tiles that the weighted mean leaves out.
  std::uint8_t brightnessConvSpeed = 255;
  std::uint16_t pseudoYWeights[3] = {1024, 2560, 512};  // Red, green, blue; 4.12.
  std::uint32_t forcedLux = 0;                          // 0 measures.
  bool floatingWindowEnabled = false;
  bool tilesMatrixMetaDataEnable = false;
  sCAESceneDynamicMeteringParams sceneMeteringParams;
  sBTRect weightsWindow = {0, 0, 1000, 1000};  // The crop for which the centre weights were made.

  TileGrid grid = {16, 16};
  std::uint32_t numTilePixels = 0;
  TileMatrix tileBrightness = {};
  TileMatrix prevTileBrightness = {};
  TileMatrix tileRank = {};
  TileMatrix tileWeights = {};
  TileMatrix sceneZoneWeights = {};
  std::uint32_t maxTileChange = 0;
  std::uint32_t minTileBrightness = 0;
  std::uint32_t maxTileBrightness = 1023;

  Averages avgBrightness = {};
  Averages prevAvgBrightness = {};
  std::uint32_t luxMean = 1000;
  std::uint32_t luxP25 = 1000;
  std::uint32_t luxP75 = 1000;
  SceneResult sceneAEResult = {};
  std::uint32_t weightedBrightness = 0;
  std::uint32_t prevSceneBrightnessEstimate = 0;
  std::uint32_t curSceneBrightnessEstimate = 0;
};

// The frame in work. The pointers are valid from SetStats to ReleaseStats.
struct Frame {
  const sMetaData* curMetaData = nullptr;
  const _FE_3A_Stats_Tq11* curStats = nullptr;
  const _TILE_Stat_Elem* curTiles = nullptr;
  const _AEAWB_Stat_Elem* windows = nullptr;
  const std::uint32_t* lumaHistogram = nullptr;
  const std::uint16_t* thumbnail = nullptr;
  std::uint32_t thumbnailChannels = 0;

  // Copies from the last frame's metadata, for commands that arrive between frames.
  bool isKnown = false;
  std::uint8_t camera = 0;
  std::uint32_t activeLines = 0;
  bool sifrEnabled = false;
  bool sifrOn = false;
};

struct Tables {
  static constexpr std::uint32_t kNoTable = 255;

  ExposureGainTable byType[AE_TABLES];
  ExposureGainTable secondExposure;
  const ExposureGainTable* sifrTables[AE_TABLES] = {};
  std::uint32_t sifrTableType = kNoTable;  // The table that splits a stream's exposures while `tableSplitMode` is 0.
  bool usesOtherTables = false;

  std::uint8_t tableSplitMode() const { return byType[AE_TABLE_CUSTOM].source; }
};

// Settings that Initialize leaves alone.
struct Options {
  bool customTileWeights = false;
  bool oneFrameAEEnable = true;  // An update may be sent while earlier ones are still on their way.
  std::uint32_t luxCalcScale = sLuxCalcParams{}.luxCalcScale;
  std::uint32_t luxCalcShift = sLuxCalcParams{}.luxCalcShift;
};

// The limits that a bracket sequence has replaced.
struct Bracket {
  bool bktTimeLimited = false;
  bool bktGainLimited = false;
  std::uint64_t savedMaxEITOfOneFrame = 0;
  std::uint64_t savedMaxEITExtFrame = 0;
  std::uint32_t savedMaxHighAGC = 0;
  std::uint32_t savedMaxAGC = 0;
  std::uint32_t savedEvMinusGain = kUnityGain;
  EITUpdateParams savedUpdate = {};
};

// What the preflash says about the main flash, in lux.
struct FlashEstimate {
  float flashAmbientLux = 0;
  float flashPreflashLux = 0;
  float flashDeltaLux = 0;      // What the main flash adds.
  float flashPredictedLux = 0;  // Ambient light and main flash.
  float flashPredictedWeighted = 0;
};

struct Flash {
  sAEMainFlashParams params;  // The estimate replaces its target.
  std::uint32_t mainFlashTargetHost = 0;
  sAEFlashManualExposure manual;
  std::uint32_t brightSceneLux = 0xffffffff;
  std::uint32_t flashRestoreWord = 0;
  bool slowSyncFlash = false;

  bool preflashMetering = false;     // From the start of a sequence until the main flash's exposure is computed.
  bool manualFlashOverride = false;  // From then until the restore.
  bool flashFrameExtended = false;   // The sequence has limited the frame's length.
  sFlashAEParams ambientParams;
  sFlashAEParams flashOffParams;
  sFlashAEParams preflashParams;
  TileMatrix flashOffTiles = {};
  TileMatrix preflashTiles = {};
  std::int32_t flashOffMotion[2] = {};
  std::uint32_t flashOffFaceCount = 0;

  // Their product is the main flash's light over the preflash's.
  std::uint32_t mainFlashRatio = 0;
  std::uint16_t mainFlashScale = 0;
  std::uint32_t flashConfigWord = 0;
  bool slowSyncSupported = false;
  FlashEstimate estimate;
  SlowSyncDecision slowSync;
  std::uint32_t mainFlashTargetBrightness = 0;
  float mainFlashTargetLux = 0;

  TileMatrix flashTileDelta = {};
  TileMatrix flashTilePredicted = {};
  TileMatrix flashTileWeights = {};
  std::uint16_t flashFractionMap[kTilesMax] =
      {};  // The flash's share of each tile's light, 6.10; no gaps between rows.
  float flashLTMRatio = 1;
};

struct Face {
  FaceBlock* fdAEBlock = nullptr;           // Null if the heap was exhausted.
  sCIspFDRect fdFaceRects[kFacesMax] = {};  // In pixels of the statistics.
  std::uint32_t fdFaceCountHold = 0;        // The most faces seen during a flash sequence.
  FaceResults results;
  float fdWeightMultiplierHost = 1;
  float fdWeightMultiplier = 1;
  bool bodyDetectionEnable = false;
  bool stageDetectEnable = false;
  bool stageDetectAllowed = false;
  std::uint16_t fdStageActive = 0;
  float fdClassConfidence = 0;
  std::uint32_t fdClassFrame = 0;
  std::uint32_t fdPctRatio = 0;
  bool restart = true;
  std::int32_t motion[2] = {};  // Of the image since the previous frame, 24.8.

  std::uint32_t Count() const { return fdAEBlock ? std::min(fdAEBlock->fdFaceDescr.faceCount, kFacesMax) : 0; }
};

}  // namespace AE
