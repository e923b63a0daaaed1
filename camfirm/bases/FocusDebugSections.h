#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

#include "camfirm/common/math/Quaternion.h"
#include "interproc/HostMetaData.h"

// The two sections of the host's metadata that trace contrast focus. A `reservedN` starts at byte N.

// Holds a T, or an array, in a record that is only aligned to four bytes.
template <typename T>
struct sHostCopy {
  void operator=(const T& value) { std::memcpy(bytes, &value, sizeof value); }

  alignas(4) std::uint8_t bytes[sizeof(T)];
};

inline constexpr std::uint32_t kFocusDebugSteps = 16;  // of a scan; later ones are not reported

// The state of the adaptive step size over one kind of curve.
struct sFocusDebugStepSize {
  struct Measure {
    sHostCopy<double[3]> values;  // oldest first
    sHostCopy<double> slope;
    sHostCopy<double> curvature;
    sHostCopy<double> previousSlope;
    sHostCopy<double> previousCurvature;
  };

  std::int16_t positions[3];
  std::int16_t differences[2];
  std::uint8_t notConvex;
  std::uint8_t slopeTurned;
  Measure measures[3];
  sHostCopy<double> score;
  sHostCopy<double> previousScore;
  sHostCopy<double> largestScore;
  sHostCopy<double> scoreDifference;
};

struct sCIspMetaDataSharedCBAFDebug {
  static constexpr eCISPMetaDataField kIndex = kHostMetaCbafDebug;
  using PerWindowU64 = sHostCopy<std::uint64_t[16]>;
  using PerWindowFloat = sHostCopy<float[16]>;

  // The focus hint: motion.
  std::uint8_t reserved0[0x24];
  std::uint32_t hintWindowCount;
  std::uint8_t hintSixteenWindows;
  _sVector3d gravityNow;
  _sVector3d gravityPrev;
  sHostCopy<float[32]> motionRing;
  std::uint32_t motionIndex;
  sHostCopy<std::uint8_t[8]> orientationRing;
  std::uint32_t orientationIndex;
  std::uint8_t deviceOrientation;
  float motionStability;
  float gravityLog[3][kFocusDebugSteps];
  float maxScanAngle;
  float scanAngleLimit;
  std::uint32_t gravityLogCount;

  // Its bands and counters.
  sHostU64 bandSigmaLowU;
  sHostU64 bandSigmaHighU;
  sHostCopy<std::int64_t[16]> bandLowU;
  sHostCopy<std::int64_t[16]> bandHighU;
  PerWindowU64 windowWeight;
  std::uint8_t hintArmed;
  std::uint32_t readyCount;
  std::uint32_t warmupCount;
  std::uint32_t unusedCount;
  std::uint32_t outOfBandFrames;
  float minMotion20;
  float maxMotion3;
  std::uint32_t readyFrames;
  float hintGainProduct;
  std::uint32_t outOfBandRequired;
  float stableFraction;
  sHostU64 weightTotal;
  sHostU64 weightOutSteady;

  // The search that it prepared.
  std::uint32_t searchCount;
  std::uint32_t scanMinStart;
  std::uint32_t searchMax;
  std::uint32_t scanStart;
  std::uint32_t scanStop;
  std::uint32_t scanStart2;
  std::uint32_t scanStartFloor;
  std::uint8_t startsCoincide;
  std::uint16_t matrixParams[5];
  std::uint8_t searchPositions[kFocusDebugSteps];
  std::uint8_t peakPredictionEnable;
  float lensModelKnee;
  float lensModelSlope;
  float lensModelFarSlope;
  std::uint8_t hintRefocus;
  std::uint8_t preFlashFocusNeeded;
  std::uint8_t hintPairRequest;
  std::uint8_t hintPairPending;
  struct Constants {
    std::uint32_t percent = 85;
    std::uint8_t flag = 0;
    std::int32_t none[2] = {-1, -1};
    sHostU64 zero[2] = {};
  } constants;
  std::uint8_t hintRefocusHold;
  std::int16_t hintRefocusSum;
  std::uint32_t hintRefocusFrames;
  std::uint32_t hintRefocusFrameLimit;

  // The scan, by window and step.
  sHostU64 windowHistory[16][kFocusDebugSteps];
  sHostU64 filterHistory[10][16][kFocusDebugSteps];
  std::uint8_t reserved23532[2140];

  // The focus hint: samples and times.
  sHostU64 bandFloorU;
  float bandSigmaLowF;
  float bandSigmaHighF;
  float bandFloorF;
  sHostCopy<std::uint64_t[16][7]> scoreHistory;
  PerWindowU64 scoreMean;
  PerWindowU64 prevScoreMean;
  float meanToleranceU;
  sHostCopy<float[16][7]> sharpnessHistory;
  PerWindowFloat sharpMean;
  PerWindowFloat prevSharpMean;
  float meanToleranceF;
  PerWindowU64 bandScoreMean;
  PerWindowU64 bandScoreSd;
  PerWindowFloat bandSharpMean;
  PerWindowFloat bandSharpSd;
  PerWindowFloat bandLowF;
  PerWindowFloat bandHighF;
  std::uint32_t warmupFrames;
  std::uint32_t stableScoreFrames;
  std::uint32_t stableSharpFrames;
  std::uint32_t hintLowLight;
  sHostU64 weightSteadyU;
  sHostU64 weightSteadyF;
  float tensorGain;
  std::uint32_t tensorSelectMode;
  std::uint32_t hintInitScan;
  float motionLimit;
  std::uint32_t hintScanPrepared;
  float restrictLow;
  float restrictHigh;
  std::uint32_t rangeRestricted;
  sHostU64 lastScanStart;
  sHostU64 lastScanFinish;
  std::uint32_t lastScanFrames;
  sHostU64 holdStart;
  sHostU64 holdEnd;
  std::uint32_t holdDurationUs;
  sHostU64 hintFreezeTime;
  std::uint32_t hintFreezeDurationUs;
  std::uint32_t savedGravityLogCount;
  std::uint32_t hintGateLevel;
  sHostU64 hintRefocusTime;
  sHostU64 hintTriggerTime;
  std::uint32_t hintTriggerLatencyUs;
  std::uint32_t hintTriggerFocused;
  std::uint8_t reserved28088[2056];
  std::uint32_t hintSizePct;
  sHostCopy<double> hintBandFactor;
  std::uint32_t hintFrameMult;
  std::uint32_t objectSizeMatch;

  // The frame's windows.
  sHostU64 filterValues[10][16];
  std::uint16_t bayerToLuma[4];  // the last is unused
  sHostCopy<float[16][6]> channelWeights;
  sHostCopy<float[5][16]> channelMeans;
  sHostCopy<float[16][6]> validPercent;

  // The scan.
  sHostU64 scanStartTime;
  sHostU64 scanEndTime;
  std::uint32_t scanDurationUs;
  std::uint8_t flashOneShot;
  std::uint8_t options[3];      // new statistics, adaptive steps, direction phase
  std::uint8_t jitterFlags[4];  // from the low end, from the high end, continued, reused
  std::uint16_t jitterStep;
  std::uint16_t jitterDuration;
  std::int16_t stepTable[6];  // minimum, middle, maximum, increment, direction, current
  std::uint16_t fallingCount;
  std::uint16_t fallingLimit;
  std::uint8_t reduced;
  std::uint8_t peakPassed;
  std::uint16_t stepParameters[2];
  std::uint16_t blurStep;
  sHostCopy<_sVector3d[65]> scanGravity;
  sHostCopy<std::uint64_t[10]> filterScores;
  sHostCopy<std::uint64_t[10]> recordedFilterScores;
  std::uint32_t recordedPosition;
  std::uint32_t lastResult[4];  // target, sequence number, one-shot state, peak-tracking state
  sHostCopy<std::uint32_t[4]> tileObjectValid;
  sHostCopy<std::uint32_t[4]> tileCounts;
  std::uint32_t tileGrid[6];  // its corners, and the size of a cell
  std::uint32_t scanSteps;
  std::uint16_t scanPositions[kFocusDebugSteps];
  std::uint32_t wordHistory[4][16][kFocusDebugSteps];
  sHostU64 filterCurves[10][kFocusDebugSteps];
  sFocusDebugStepSize focusStepSize;
  sFocusDebugStepSize blurStepSize;
  sHostU64 jitterScores[2][3][16];  // filters 2 and 3, by probe and window
  sHostCopy<double[2][16]> jitterGradients;
  sHostCopy<float[2]> jitterFalling;
  sHostCopy<float[2]> jitterRising;
  sHostU64 tileHistory[10][kFocusDebugSteps][16][4];  // by filter, step, tile and object
  std::uint8_t reserved122408[6828];
};
static_assert(sizeof(sCIspMetaDataSharedCBAFDebug) == kHostMetaSectionSizes[kHostMetaCbafDebug]);
static_assert(offsetof(sCIspMetaDataSharedCBAFDebug, bandSigmaLowU) == 0x1a8 &&
              offsetof(sCIspMetaDataSharedCBAFDebug, matrixParams) == 0x392 &&
              offsetof(sCIspMetaDataSharedCBAFDebug, hintRefocusFrameLimit) == 0x3e8 &&
              offsetof(sCIspMetaDataSharedCBAFDebug, bandFloorU) == 0x6448 &&
              offsetof(sCIspMetaDataSharedCBAFDebug, hintTriggerFocused) == 0x6db4 &&
              offsetof(sCIspMetaDataSharedCBAFDebug, objectSizeMatch) == 0x75d0);

struct sCIspMetaDataSharedBlurAFDebug {
  static constexpr eCISPMetaDataField kIndex = kHostMetaBlurAFDebug;
  using PerWindow = sHostCopy<double[16]>;

  // The focus hint's series A, B and C.
  std::uint32_t version;
  std::uint32_t blurMAssistActive;
  sHostCopy<double[5]> bandParameters;  // A low, A high, B and C low, B and C high, floor of B and C
  struct {
    sHostCopy<double[16][7]> history;
    PerWindow mean;
    PerWindow prevMean;
  } series[3];
  struct {
    PerWindow mean;
    PerWindow sd;
  } armed[3];
  struct {
    PerWindow low;
    PerWindow high;
  } bands[3];
  std::uint32_t stableSeriesFrames[3];
  sHostU64 weightOut[3];
  sHostU64 weightSteady[3];
  std::uint32_t hintMotionFlag;

  // The scan over the chosen object, each step with the four measures.
  std::uint32_t object;
  sHostCopy<double[16][4]> tileHistory[kFocusDebugSteps];
  sHostCopy<double[4]> curves[kFocusDebugSteps];
  sHostCopy<double[16][4]> jitterTiles[3];
  sHostCopy<double[4]> jitterMeans[3];
  sHostCopy<double> lineSlope;
  sHostCopy<double> lineIntercept;
  sHostCopy<double> crossing;
  std::uint32_t blurStep;
  sFocusDebugStepSize stepSize;
  std::uint8_t reserved15684[32584];
};
static_assert(sizeof(sCIspMetaDataSharedBlurAFDebug) == kHostMetaSectionSizes[kHostMetaBlurAFDebug]);
static_assert(offsetof(sCIspMetaDataSharedBlurAFDebug, armed) == 0xdb0 &&
              offsetof(sCIspMetaDataSharedBlurAFDebug, hintMotionFlag) == 0x13ec);
