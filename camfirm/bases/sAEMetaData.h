#pragma once

#include <cstdint>

#include "camfirm/bases/ProjectorMode.h"
#include "camfirm/common/misc/Rectangles.h"

// The results of auto-exposure, which reach capture on the pipe "AE2IC". Exposures are in ticks of the sensor's pixel
// clock, frame sizes in lines, and gains in 8.8 fixed point. An EIT (effective integration time) is an exposure
// multiplied by all of its gains.

// The bits of `updateFlags`.
enum eAEUpdateFlag : std::uint16_t {
  kAEUpdateFlashParams = 0x0001,
  kAEUpdateExposure = 0x0002,
  kAEUpdateAnalogGain = 0x0004,
  kAEUpdateIspGain = 0x0008,
  kAEUpdateFrameSize = 0x0010,
  kAEUpdateSensorDigitalGain = 0x0020,
  kAEUpdateBinningFactor = 0x0040,
  kAEUpdateForceGains = 0x0080,  // The gains are written even if they have not changed.
  kAEUpdateFocusPosition = 0x0100,
  kAEUpdateProjectorMode = 0x0200,
  kAEUpdateStrobe = 0x0400,
  kAEUpdateBracketMarker = 0x1000,     // The sequence's first frame is the one that is already being exposed.
  kAEUpdateBracketDropped = 0x2000,    // The bracket frame is only reported, not exposed.
  kAEUpdateMetaDataOnly = 0x4000,      // Nothing is written to the sensor.
  kAEUpdateIntermediateGain = 0x8000,  // `intermediateGain` smooths the frame before the new exposure.
};
// What an ordinary result changes (0x5e).
constexpr std::uint16_t kAEUpdateRegular =
    kAEUpdateExposure | kAEUpdateAnalogGain | kAEUpdateIspGain | kAEUpdateFrameSize | kAEUpdateBinningFactor;
constexpr std::uint16_t kAEUpdateGains = kAEUpdateAnalogGain | kAEUpdateIspGain | kAEUpdateSensorDigitalGain;

// The values of `aeSequenceMode`.
enum eAESequenceMode : std::uint32_t {
  kAESequenceRegular = 0,
  kAESequenceRepeatIR = 1,           // Starts a repeating IR pattern.
  kAESequenceRepeatIRExposure = 2,   // Changes an exposure within the running pattern.
  kAESequenceReadoutFrameSize = 3,   // Takes effect at the read-out sync and leaves the exposure as it is.
  kAESequenceBracketInRepeatIR = 4,  // A bracket that interrupts the running pattern.
  kAESequenceIRFrameSize = 5,        // Changes the frame size unless a pattern runs.
  kAESequenceRepeatIRCancel = 6,
  kAESequenceList = 0x100,         // The bracket entries are consecutive ordinary frames.
  kAESequenceReadoutSync = 0x101,  // A regular result that is written at the read-out sync.
  kAESequenceManual = 0x102,       // A regular result whose gain does not compensate for a clamped exposure.
};

constexpr std::uint16_t kUnityGain = 0x100;
constexpr std::uint32_t kAEBracketsMax = 12;
constexpr std::uint32_t kAEBracketChannelsMax = 3;
constexpr std::uint8_t kAEBracketModeProbe = 12;
constexpr std::uint8_t kAEBracketModeProjector = 13;  // One projector frame, which is not reported as a bracket.
constexpr std::uint8_t kAEBracketModeMultiChannel = 17;
constexpr std::uint8_t kAEBracketModeSilent = 101;  // Its frames are reported as ordinary ones.
constexpr std::uint8_t kAEBracketModeNone = 0xff;
enum eAEPreflashResult : std::uint8_t { kAEPreflashRunning = 0, kAEPreflashDone = 1, kAEMainFlashFollows = 2 };
constexpr std::uint32_t kAENoContextTransition = 0xffffffff;

// One exposure: the update that auto-exposure is building, or one entry of a bracket sequence.
struct EITUpdateParams {
  std::uint16_t updateFlags;
  std::uint32_t vFrameSize;  // Lines, with the blanking.
  std::uint32_t exposure;
  std::uint16_t analogGain;
  std::uint16_t ispGain;
  std::uint64_t eit;
  std::uint64_t prevEit;

  std::uint8_t bktMode;  // An eAEBracketingMode.
  std::uint8_t bktKind;  // The low byte of the host's EV step or bracket kind.
  std::uint8_t bktIndex;
  std::uint8_t bktFirst;
  std::uint8_t bktLast;
  std::uint32_t bktRatio;      // The base EIT over this bracket's EIT, 8.8.
  std::uint32_t bktNextRatio;  // The same of the next bracket.
  std::int16_t bktEV;          // Stops from the base EIT, 8.8.
  std::int16_t bktFocusPos;    // An offset from the current lens position.
  std::uint8_t bktFocusMove;   // The lens moves for this bracket.

  std::uint32_t sifrExposure;
  float sifrBlend;
  std::uint16_t sifrAnalogGain;
  std::uint16_t sifrIspGain;
  std::uint32_t sifrBlankLines;
  std::uint8_t bktTag;
  std::int32_t sifrOn;  // As in sAEMetaData.
  std::uint8_t sifrHeld;

  std::uint8_t splitPd;
  std::uint8_t bktExtendFrame;
  std::uint32_t gainRatio;  // 8.8
  std::uint32_t bktUser0;   // Capture reads these bits as a float: the ceiling of the analog gain, if above 1.
  std::uint32_t bktUser1;
};

// What the exposure algorithm found for the main flash. It is valid with kAEUpdateFlashParams.
struct sAEFlashParams {
  std::uint32_t result[2];          // Lux predicted under the main flash, and the part of it that the flash adds.
  std::uint32_t preflashFactor[2];  // The measured brightness, and the target of the main-flash frame.
  std::uint32_t mainFlashValue;     // The share of the flash's power to use, 8.8; 0 is all of it.
  std::uint8_t timedPulse;          // The flash lights only `flashOnTime`, and the brackets restore the exposure.
  std::uint32_t flashOnTime;        // Microseconds, as are the following.
  std::uint32_t exposure;
  std::uint32_t flashFrameLines;
  std::uint32_t margin;
};

// The illuminator of one frame. Types are eStrobeType: 0 none, 3 flood, 4-7 the projector's patterns.
struct sAEStrobe {
  std::uint32_t type;
  std::uint32_t type2;
  std::uint32_t value;   // The projector's parameter.
  std::uint32_t value2;  // The index in a repeating sequence, or 0xffffffff.
};

// What auto-exposure has measured in a frame.
struct sAEMeasurements {
  static constexpr std::uint32_t kTileRowsMax = 16;
  static constexpr std::uint32_t kTileColumnsMax = 16;
  static constexpr std::uint32_t kFlashMapTiles = 512;

  std::uint32_t flickerFreq;  // Hz, 16.16
  std::int32_t avgBrightness;
  std::uint16_t luxMean;  // These three are the scene's mean and quartiles.
  std::uint16_t luxP25;
  std::uint16_t luxP75;
  std::uint16_t flashLux[3];
  std::uint16_t maxHighAGC;  // The highest gain.
  std::uint32_t curSceneBrightnessEstimate;
  std::uint32_t targetSceneBrightness;
  std::uint32_t mainFlashTarget;
  std::uint8_t isStable;
  std::uint8_t gainAtCap;       // More gain would be needed, but isn't allowed.
  std::uint8_t csFlag;          // The sensor has switched its context within the last frames.
  std::uint8_t evMinusSettled;  // `evMinusGain` has converged.
  std::uint16_t numTilesX;
  std::uint16_t numTilesY;
  std::uint32_t tileBrightness[kTileRowsMax][kTileColumnsMax];
  std::uint32_t maxTileChange;  // The largest change of a tile since the last frame.
  std::uint32_t minTileBrightness;
  std::uint32_t maxTileBrightness;
  std::uint32_t expBiasState;  // As `requestId`.
  std::uint32_t faceDebug[12];
  std::uint16_t meteringMode;
  std::uint32_t flickerStatus;
  std::uint16_t flickerCount;
  std::uint32_t flickerFreqs[2];
  std::uint16_t flickerWordA[2];
  std::uint16_t flickerWordB[2];
  std::uint32_t luxCalcScale;
  std::uint32_t luxCalcShift;
  std::uint16_t pseudoYWeights[3];  // Of red, green and blue in the brightness; 4.12.
  std::uint16_t lockedEITRatio;     // The locked EIT over the last one, 8.8; 0 if it isn't locked.
  std::uint8_t flashRatioEnabled;
  float flashLTMRatio;
  float fdExposureRatio;
  std::uint32_t flashWords[2];
  std::uint16_t flashFractionMap[kFlashMapTiles];
  std::uint32_t flashValue;
};

// One result. The copy in sMetaData holds the settings that were in effect for that frame, and the measurements of the
// latest result.
struct sAEMetaData : sAEMeasurements {
  std::uint16_t updateFlags;     // In a frame: the updates that have been asked for so far.
  std::uint16_t status;          // In a frame: those that are still on their way.
  std::uint16_t sequenceNumber;  // Capture echoes it in the frame on which the update takes effect.

  // Settings of the main exposure.
  std::uint32_t exposure;
  std::uint32_t exposureTime;  // The exposure in microseconds; written by capture.
  std::uint16_t analogGain;
  std::uint16_t sensorDigitalGain;
  std::uint16_t ispGain;
  std::uint16_t rangeGain;  // Expands the range above the black level; written by capture.
  std::uint16_t intermediateGain;
  std::uint64_t intermediateEIT;  // The EIT with that gain.
  std::uint32_t vFrameSize;
  std::uint32_t requestedFrameSize;  // 0 if there is no request.
  std::uint16_t binningFactor;       // 256, 128 or 64.
  std::uint64_t currentEIT;
  std::uint16_t hdrExposureRatio;
  std::uint16_t evMinusGain;   // Makes up for an exposure that is kept short for the highlights.
  std::uint16_t exposureBias;  // What the host has asked for.
  std::uint32_t gainRatio;

  // Settings of the second exposure, which is read out within the same frame (SIFR).
  std::uint8_t sifrEnabled;  // The sensor's configuration has one.
  float sifrBlend;
  std::uint32_t sifrBlankLines;
  std::uint32_t sifrExposure;
  std::uint32_t sifrExposureTime;  // In microseconds; written by capture.
  std::uint16_t sifrAnalogGain;
  std::uint16_t sifrSensorDigitalGain;
  std::uint16_t sifrIspGain;
  std::int32_t sifrOn;  // The sensor's skip ratio; 0 is off.
  std::uint8_t sifrHeld;
  std::uint8_t splitPd;

  // Requests to capture.
  std::uint32_t aeSequenceMode;
  std::uint32_t csTransition;  // The sensor context to go to; in a frame, the context in effect.
  std::uint8_t preflashDone;   // 0 running, 1 done, 2 the main flash or a full-resolution still follows.
  std::uint16_t focusPosition;
  float analogGainCeiling;  // It applies if it is above 1.
  std::uint32_t requestId;  // Identifies the host's request; 0xdeadbeef if there is none.
  std::uint32_t hostTag;    // Given with a manual exposure and reported with its frame.
  sAEFlashParams flashParams;

  // Bracketing; see EITUpdateParams.
  std::uint8_t bktMode;
  std::uint8_t bktKind;
  std::uint8_t bktValid;
  std::uint8_t bktIndex;
  std::uint8_t bktFirst;
  std::uint8_t bktLast;
  std::uint32_t bktRatio;
  std::uint32_t bktNextRatio;
  std::int16_t bktEV;
  std::uint8_t bktFocusMove;
  std::uint8_t bktDuplicate;  // The frame only waits for the lens; written by capture.
  // The next frame is a sequence's first, and this one is kept with them; written by capture.
  std::uint8_t bktStartsNext;
  std::uint8_t bktHdr;       // That sequence is an HDR bracket; written by capture.
  std::uint8_t bktHostByte;  // Not 0: the cameras that the host has left out bring no photographs of the sequence.
  std::uint8_t bktTag;
  std::uint8_t bktExtendFrame;
  std::uint32_t bktUser1;

  // The IR camera's illuminator.
  sAEStrobe strobe;           // Valid with kAEUpdateStrobe.
  ProjectorMode projector;    // Valid with kAEUpdateProjectorMode.
  std::uint32_t strobeMode;   // 1 keeps the illuminator for the frame that follows a bracket sequence.
  std::uint32_t irParameter;  // The kind of face identification that the frame is for.

  sBTRect meteringRegion;  // Valid if its width is not 0.
  std::uint32_t meteringRegionWeight;
};

// The brackets of one camera in a sequence for several cameras.
struct sAEBracketChannel {
  std::uint32_t channelId;
  EITUpdateParams records[kAEBracketsMax];
};

// The whole payload of a buffer on "AE2IC".
struct sAEMetaDataExt : sAEMetaData {
  static constexpr std::uint32_t kSlavesMax = 3;
  static constexpr std::uint32_t kBracketSlavesMax = 2;

  // Makes this an ordinary result.
  void BracketsClear() {
    bktValid = bktIndex = bktFirst = bktLast = bktCount = bktFocusMoveCount = bktHostByte = bktTag = bktExtendFrame = 0;
    bktEV = 0;
    analogGainCeiling = 0;
    bktUser1 = 0;
  }

  // The cameras that are to follow this result: `slaveChannel` for an ordinary one, `slaveFrameChannel` for brackets.
  std::uint32_t slaveCount;
  std::uint8_t slaveChannel[kSlavesMax];
  std::uint8_t slaveFrameChannel[kBracketSlavesMax][kAEBracketsMax];

  std::uint8_t bktCount;
  std::uint8_t bktFocusMoveCount;
  union {
    struct {
      EITUpdateParams bktPrimary[kAEBracketsMax];    // For the channel's own camera.
      EITUpdateParams bktSecondary[kAEBracketsMax];  // For the other camera of the pair.
    };
    struct {  // Used by the multi-channel bracketing mode (17).
      std::uint32_t bktChannelCount;
      sAEBracketChannel bktChannel[kAEBracketChannelsMax];
    };
  };
  std::uint32_t irFixedExposure;
  sAEStrobe bktStrobe[kAEBracketsMax];  // For the entries with kAEUpdateStrobe.
};

// The payload that the IR camera's exposure filter sends.
struct sAEMetaDataIR : sAEMetaDataExt {
  ProjectorMode bktProjector[kAEBracketsMax];  // For the entries with kAEUpdateProjectorMode.
};
