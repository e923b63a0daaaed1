#pragma once

#include <cstdint>

#include "camfirm/common/misc/Rectangles.h"

// What auto-focus reports about its work.
struct sAFReport {
  static constexpr std::uint32_t kWindows = 16;

  // Phase detection.
  std::uint32_t pdafStatus;  // A PDAF::Status.
  std::uint8_t pdafActive;   // Phase detection moves the lens.
  float pdafConfidence;
  float pdafEstimatedPosition;
  float pdafFilteredPosition;
  std::uint16_t pdafTarget;
  sBTRect pdafTailRect;         // The area of which phase detection wants the pixels.
  std::uint16_t pdafWord;       // How the engine is to gather them; see `controlWord` of CPDAFResult.
  std::uint16_t pdafTailValue;  // 1 compares them vertically.

  // Scores of the focus windows.
  std::uint32_t largestWindowSize;  // Lines.
  std::uint64_t usedWindowScores[kWindows];
  std::uint64_t filter2Scores[kWindows];
  std::uint64_t filter3Scores[kWindows];
  float channelMeans[5][kWindows];
  std::uint8_t windowWeights[kWindows];
  std::uint64_t designatedWindowScore;
  std::uint16_t designatedWindow;  // The one on which focus relies most.
  std::int32_t slaveWindowId;
  std::int32_t usedWindowId;

  // The state of the focus activities.
  std::uint8_t oneShotDone;
  std::uint8_t flashFocusDone;
  std::uint8_t oneShotFinalStep;
  std::uint32_t oneShotState;
  std::uint32_t peakTrackingState;
  std::uint16_t previousTarget;
  std::uint32_t largeMoveThreshold;  // The first search position. Phase detection's longer moves take their whole time.
  std::uint32_t manualState;
  std::uint16_t manualActive;
  std::uint16_t oneShotScanning;
  std::uint16_t peakTrackingActive;
  std::uint16_t pdafContinuousActive;
  std::uint16_t stepTaken;
  std::uint32_t motionClass;   // An eMotionClass.
  std::uint32_t activityCode;  // What moves the lens.
  std::uint8_t cafEnabledReport;
  std::uint8_t pdafEnabledReport;
  sBTRect focusWindowReport;
  std::uint8_t bracketHoldReport;  // A bracket sequence owns the lens: capture does not move it.
  std::uint8_t panningReport;
  std::uint8_t pdafDebugPresent;
  std::uint8_t flashActive;
  std::uint8_t anyChannelFocusing;
  std::uint16_t pairFocusing;
  std::uint8_t newStatsReport;
  std::uint8_t optionReports[5];
  std::uint8_t blurMAssistReport;
  std::uint8_t lowLightReport;
  std::uint8_t brovixReport;
  std::uint8_t searchRestoredReport;
  std::uint16_t savedStatsConfig[5];  // The windows that a one-shot search will restore.
  std::uint8_t restartedOnce;
  std::uint16_t focusObjectId;  // The window of the face on which the last search began; its size is 0 without one.
  std::uint16_t focusObjectWidth;
  std::uint16_t focusObjectSize;
  std::int16_t tuningTriple[3];  // The small, medium and large step of an adaptive search.
  std::uint8_t cbafDebugPresent;
  std::uint8_t blurAfDebugPresent;
  std::int32_t focusNowTypeReport;

  // Windows, in thousandths of the frame.
  std::uint16_t pyrWinX[kWindows];
  std::uint16_t pyrWinY[kWindows];
  std::uint16_t pyrWinW[kWindows];
  std::uint16_t pyrWinH[kWindows];
  std::uint16_t pyrLayoutFlags[3];
  std::uint32_t topWindowY;
  std::int32_t roiType;
  sCIspRectNormalized focusRoiThousandths;
};

// The result of auto-focus, which reaches capture on the pipe "AF2IC". The copy in sMetaData tells which move was in
// effect for that frame: auto-focus takes its next step once the copy shows its `moveSeq` and no pending move.
// Lens positions run from 0 (infinity) to 255.
struct sAFMetaData : sAFReport {
  static constexpr std::uint16_t kMoveLens = 3;     // A `moveKind`.
  static constexpr std::uint16_t kMoveBits = 7;     // The bits of `moveKind` that mark a lens move.
  static constexpr std::uint32_t kFinalSearch = 4;  // The `oneShotState` whose moves take longer to settle.
  static constexpr std::uint32_t kNoRequest = 0xdeadbeef;

  // The move.
  std::uint16_t requestMask;  // In a frame: the kinds of move requested so far.
  std::uint16_t moveKind;     // 0 leaves the lens where it is. In a frame: the kinds that are still pending.
  std::uint16_t moveSeq;
  std::uint16_t targetPosition;  // In a frame: the lens position.
  std::uint8_t multiStep;        // The move may be made in several steps, which costs one more frame.
  std::uint8_t moveInProgress;   // In a frame: the lens moved during the exposure.
  std::uint8_t moveDelayed;      // In a frame: the move's completion will be reported in a later frame.
  std::uint8_t afValid;
  std::uint32_t manualRequestId;
  std::uint16_t endedBrackets;  // In a frame: how many have ended. Focus doesn't see the frames of every bracket.

  // Requests of the flash sequence.
  std::uint8_t flashScanRequest;   // Focus is to search under the preflash. Stands in each frame until it has.
  std::uint8_t flashFocusRequest;  // Focus is to report when its running move has ended.

  // Properties of the actuator; written by capture and by the lens controller.
  std::uint16_t stopPosition;
  std::uint16_t startTarget;
  float afSensitivity;    // Micrometres of travel for each step of the actuator.
  float defaultFocus[3];  // The hyperfocal position's offset, and the ends between which gravity shifts it.
  std::uint16_t hyperfocalPosition;
  std::uint16_t logicalPosition;
};
