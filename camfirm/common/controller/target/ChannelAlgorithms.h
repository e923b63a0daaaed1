#pragma once

#include <cstdint>

#include "camfirm/bases/BracketingParams.h"
#include "camfirm/bases/ExposureParams.h"
#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/drivers/Algorithm/3A/AEParams.h"
#include "camfirm/drivers/FE/FEStats.h"

inline constexpr std::uint32_t kExposureGain1x = 4096;
inline constexpr std::uint32_t kBrackets = 12;  // at most, in one series

struct sDSCFocusDeltas {
  std::uint16_t count = 0;
  std::int16_t delta[2][kBrackets] = {};  // of the first and the second camera
};

struct sDSCExposure {
  static constexpr std::int32_t kNoBracketing = -1;

  bool Runs() const { return enabled && !suspendedByHost; }
  std::uint32_t BracketingMode() const { return bracketingMode == kNoBracketing ? 1 : bracketingMode; }
  bool IsBracketArmed() const { return bracketSequence >> 16 & 1; }
  // In a unified mode a list of brackets repeats the last unified series. A still without brackets has left none.
  bool TakesBracketLists() const {
    const bool isUnified = bracketingMode >= int{kBracketUnified} && bracketingMode <= int{kBracketUnifiedMultiChannel};
    return !isUnified || IsBracketArmed();
  }
  bool IsBracketFromHistory() const { return bracketSequence >> 17 & 1; }
  void BracketSequenceAdvance(bool armed, bool fromHistory) {
    bracketSequence = (bracketSequence & ~0x3ffffu) | (bracketSequence + 1) % 16 | armed << 16 | fromHistory << 17;
  }

  bool enabled = false;
  bool suspendedByHost = false;
  std::uint16_t minFrameRate = 0;
  std::uint16_t maxFrameRate = 0;
  std::uint32_t minFrameSize = 0;  // lines
  std::uint32_t maxFrameSize = 0;
  std::uint32_t maxGain = kExposureGain1x;
  std::uint32_t contextSwitchMaxGain = kExposureGain1x;
  std::uint8_t gainTableSource = 0;  // of the stream's table, which is loaded again with each configuration
  std::uint16_t gainTableEntries = 0;
  sCAEExpGainEntry gainTable[16];   // the host's own
  CAEManualExposureGainSet manual;  // set by the host, until automatic exposure takes over

  std::int32_t bracketingMode = kNoBracketing;
  std::uint32_t oisBracketingMode = 0;
  std::uint32_t bracketSequence = 0;  // bits 0-3 number, 16 armed, 17 with frame history
  sDSCFocusDeltas focusDeltas;
};

// Calibration values are low and high colour temperature, each R/G and B/G.
struct sDSCWhiteBalance {
  bool enabled = false;
  std::uint16_t sensorGain[2] = {};  // 16384 is 1.0
  bool hasIdeal = false;
  std::uint16_t ideal[4] = {};
  bool overridden = false;
  std::uint16_t overrides[4] = {};
};

struct sDSCFocus {
  enum eHint : std::uint8_t { HINT_NONE = 0, HINT_ONE_SHOT = 1, HINT_PEAK_TRACKING = 2 };

  bool highFrameRate = false;           // the sensor can switch to a faster context for a search
  bool highFrameRateRequested = false;  // by the host
  std::uint8_t hintFallback = HINT_ONE_SHOT;
  std::uint16_t peakTracking[4] = {50, 50, 900, 900};
  std::uint8_t focusNow[44] = {};  // the last such command
};

struct sDSCToneMapping {
  static constexpr std::uint32_t kLuxTables = 5;

  // A tone curve adapts unless the host has stopped or held it, or locked it by manual control.
  bool CurveAdapts() const { return curveEnabled && !curveHeld && !curveLocked; }
  bool GridAdapts() const { return !gridLocked && !gridCurveLocked; }

  bool curveEnabled = true;  // as the tone-curve filter starts
  bool curveHeld = false;
  bool curveLocked = false;
  bool gridLocked = false;  // of local tone mapping, by manual control, as the next one
  bool gridCurveLocked = false;
  bool rgbCurve = false;  // local tone mapping applies the curve
  bool localStarted = false;
  std::uint16_t blockParameter = 4;
  std::uint32_t localWidth = 0;  // what local tone mapping was last set up for, as the next two
  std::uint32_t localHeight = 0;
  std::uint16_t localParameter = 0;
  bool videoHDR[2] = {};
  bool distortionCorrected = false;
};

struct sDSCLensShading {
  bool configured = false;
  std::uint32_t mode = 0;
};

struct sDSCFaceDetection {
  enum eState : std::uint32_t { DISABLED = 0, ENABLED = 1, STARTED = 2 };
  enum eMode : std::uint32_t { ONLINE = 1, VISION_RAW = 2 };  // bits

  std::uint32_t state = DISABLED;
  std::uint32_t mode = ONLINE;  // as the host asked for it when it enabled the detection
  std::uint32_t faces = 10;
  std::uint32_t maxFaces = 10;
  bool autoNetwork = true;  // enabling the detector selects the network, until the host chooses one itself
  std::uint32_t input = 0;  // 1: back-end output SCL1
  sCIspRectNormalized window = {0, 0, 1000, 1000};
  sBTRect crop;
  std::uint16_t mapping[4] = {};
};

// Windows are kept as the host gave them, since their pixels change with crop and zoom.
struct sDSCStatistics {
  static constexpr std::uint32_t kFocusWindows = 16;
  static constexpr std::uint32_t kMeteringWindows = 8;
  static constexpr std::uint32_t kHostExposureWindow = kFEStatsFirstMeteringWindow;  // the host's window 0

  std::uint32_t width = 0;  // the frame to which focus windows refer
  std::uint32_t height = 0;
  std::uint32_t coordinates[12] = {};  // of the windows in statistics pixels
  std::uint32_t savedCoordinates[12] = {};
  std::uint16_t weights[3] = {};  // of those three windows
  bool windowsSet = false;

  sCIspRectNormalized focusWindow[kFocusWindows];
  std::uint8_t focusEnable[kFocusWindows] = {};
  std::int32_t faceFocusWindow = 0;
  sCIspRectNormalized exposureWindow[kMeteringWindows];
  sCIspRectNormalized whiteBalanceWindow[kMeteringWindows];
  bool fixedPatternEnabled = false;
  sCIspRectNormalized fixedPatternWindow;

  std::uint8_t decimation[2] = {};  // horizontal and vertical, flags and shifts at once
  bool secondaryFocus = false;      // focus statistics come from the partner channel's filter too
  bool secondaryFocusInFlow = false;
  bool lentToPartner = false;
  bool rowSums = true;  // the flicker detector needs them
  bool localHistogram = true;
  bool localHistogramAlways = false;
};
