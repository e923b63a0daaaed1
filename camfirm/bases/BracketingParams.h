#pragma once

#include <cstdint>

#include "camfirm/bases/ProjectorMode.h"

// A bracket is a burst of frames whose exposure, focus or illumination is prescribed frame by frame.
inline constexpr std::uint32_t kBracketFramesMax = 12;

enum eAEBracketingMode : std::uint32_t {
  // One camera.
  kBracketEV = 1,      // Steps around the current exposure; mode 0 is the same.
  kBracketSame = 2,    // One exposure from the table for stills.
  kBracketByKind = 3,  // Each frame chooses a short, a long or a newly metered exposure.
  kBracketNothing = 4,
  // A pair of cameras.
  kBracketPairEV = 5,
  kBracketPairEVAlternative = 6,
  kBracketPairSame = 7,
  kBracketPairByKind = 8,
  kBracketPairManual = 9,
  // The IR camera.
  kBracketVukManual = 10,
  kBracketVukProbePairs = 11,
  kBracketVukSecret = 12,
  kBracketVukCalibration = 13,
  kBracketProjectorManual = 14,
  kBracketVukCalibrationAndPairs = 100,
  // The unified formats.
  kBracketUnified = 15,
  kBracketUnifiedPair = 16,
  kBracketUnifiedMultiChannel = 17,
};

struct sAEBracketingSettings {
  std::uint32_t mode = 0;
  bool multiChannel = false;
  bool manual = false;
  bool rgbIr = false;                    // the front pair brackets together
  std::uint32_t maxIntegrationTime = 0;  // milliseconds
  std::uint16_t maxGain = 0;
  std::uint16_t gainBias = 0;
  std::uint8_t count = 0;  // frames
};

struct sAEBracketingExposures {
  union {
    std::uint32_t time[kBracketFramesMax] = {};  // manual modes: microseconds
    std::uint16_t value[2][kBracketFramesMax];   // list modes: by camera
  };
  std::uint16_t gain[kBracketFramesMax] = {};
  std::uint32_t secondTime[kBracketFramesMax] = {};  // of the second camera
  std::uint16_t secondGain[kBracketFramesMax] = {};
  std::uint32_t probe[kBracketFramesMax] = {};
};

struct sAEBracketingFocus {
  std::uint16_t position[2][kBracketFramesMax] = {};  // by camera
};

// The illumination of the IR camera's brackets.
struct sAEBracketingIllumination {
  static constexpr std::uint32_t kPairsMax = kBracketFramesMax / 2;

  // For a list of frames.
  std::uint32_t strobePattern[kBracketFramesMax];
  std::uint32_t extraTime[kBracketFramesMax];  // microseconds that the frame lasts beyond its exposure

  // For pairs of a flood frame and a projector frame. A probe capture has one pair.
  std::uint32_t projectorFirst[kPairsMax];
  std::uint32_t probePattern[kPairsMax];
  std::uint16_t randomOrder;
  std::uint16_t powerProfile;  // 1-6 chooses the patterns of ordinary pairs,
  std::uint16_t probeProfile;  // and 1-4 that of a pair with a probe pattern. Otherwise the face's distance decides.
};

union sAEBracketingProjector {
  ProjectorMode modes[kBracketFramesMax] = {};  // kBracketProjectorManual
  sAEBracketingIllumination illumination;       // the other modes
};

struct sAEBracketingParams {
  sAEBracketingSettings settings;
  sAEBracketingExposures exposures;
  sAEBracketingFocus focus;
  sAEBracketingProjector projector;
};
static_assert(sizeof(sAEBracketingParams) == 1124);

// The kinds of a unified bracket.
enum eAEBracketKind : std::uint8_t {
  kBracketKindStream = 0,          // Split by the stream's table.
  kBracketKindOnCurve = 1,         // Scaled by the camera's target curve.
  kBracketKindManual = 2,          // In the multi-channel format, the entry's own time and gain.
  kBracketKindMeteredOnCurve = 3,  // Metered anew, then scaled by the curve.
};

// One bracket of one camera. Stops are 8.8 fixed point.
struct sAEUnifiedBracket {
  std::int16_t evOffset = 0;
  std::int16_t sifrRatioEV = 0;  // Of the second exposure; a positive value counts as 0.
  std::uint8_t kind = kBracketKindStream;
  std::uint8_t sifrRatioValid = 0;
  std::uint8_t tag = 0;  // The capture frame type.
  std::uint8_t extendFrame = 0;
};
static_assert(sizeof(sAEUnifiedBracket) == 8);

struct sAEUnifiedBracketingParams {
  std::uint32_t mode = 0;
  bool captureFlag = false;  // The host's command was for several cameras.
  bool irFixed = false;      // The second camera is the IR camera.
  std::uint8_t count = 0;
  sAEUnifiedBracket primary[kBracketFramesMax];
  sAEUnifiedBracket secondary[kBracketFramesMax];
  std::uint32_t irWord[kBracketFramesMax] = {};  // Strobe patterns.
};

// The brackets of one camera, as the host sends them. For the IR camera `evOffset` holds the strobe pattern.
struct sCIspCmdChChannelBracketingParams {
  struct Entry {
    sAEUnifiedBracket bracket;
    float manualTotalGain = 0;
    std::uint32_t manualTimeUs = 0;
    std::uint32_t flickerRound = 0;
    std::uint32_t userWord0 = 0;  // A float: the ceiling of the analog gain.
    std::uint32_t userWord1 = 0;  // White balance's reflow value in byte 0, and its option in byte 1.
  };

  std::uint32_t channelId = 0;
  Entry entries[kBracketFramesMax];
};
static_assert(sizeof(sCIspCmdChChannelBracketingParams) == 340);

struct sAEMultiChUnifiedBracketingParams {
  static constexpr std::uint32_t kChannelsMax = 3;

  std::uint32_t mode = 0;
  std::uint16_t numChannels = 0;
  std::uint16_t numBrackets = 0;
  sCIspCmdChChannelBracketingParams channel[kChannelsMax];
  bool captureFlag = false;  // As above.
};
static_assert(sizeof(sAEMultiChUnifiedBracketingParams) == 1032);

// The illuminators that the IR camera's frames cycle through. A count of 0 ends the cycle.
struct sAEProjectorRepeatSequenceParams {
  std::uint8_t count = 0;
  std::uint8_t floodCount = 0;
  bool multiChannel = false;
  std::uint32_t strobePattern[kBracketFramesMax] = {};
};

struct sAWBBracketingParams {
  std::uint32_t count = 0;  // frames
  std::uint32_t value[8] = {};
};
