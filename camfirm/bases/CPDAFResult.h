#pragma once

#include <cstdint>

#include "camfirm/bases/PDAFTypes.h"
#include "camfirm/bases/sCIspCmdVorteChAFFocusNow.h"

// What phase detection tells the focus filter about one frame, on the pipe "ICPDAFToCAF".
struct CPDAFResult {
  static constexpr std::uint32_t kBlendPoints = 8;
  static constexpr std::uint32_t kSearchPositionsMax = 32;
  static constexpr std::uint32_t kDebugRecordBytes = 25912;
  static constexpr std::uint32_t kFocusMapBytes = 4144;

  bool HasDebugRecord() const { return debugRecord[0] != 0 || debugRecord[1] != 0; }
  bool HasFocusMap() const { return focusMap[0] != 0; }

  std::uint64_t channel;
  PDAF::Status status;
  std::uint32_t frameNumber;
  float smoothing;  // the weight of the new target against the previous one; -1 asks for the lens's present position
  std::uint16_t focusPosition;
  std::uint16_t focusPositionGoal;
  float targetPosition;  // the estimated in-focus position
  std::uint16_t minStep;
  std::uint16_t maxStep;
  std::uint16_t controlWord;
  PDAF::CurvePoint blendCurve[kBlendPoints];  // blend weight over distance
  sCIspCmdVorteChAFFocusNow focusNow;         // the channel's last such command
  std::uint16_t validPercent;                 // of the tiles
  std::uint16_t confidencePercent;
  bool focusStable;
  bool forcedTrigger;
  std::uint8_t searchPositions[kSearchPositionsMax];  // for a contrast sweep
  std::uint16_t searchPositionCount;
  bool muteFocusHint;
  bool marginal;
  PDAF::FocusRegion focusRegion;
  // The focus filter copies these two into the host's metadata as they are.
  alignas(8) std::uint8_t debugRecord[kDebugRecordBytes];
  alignas(8) std::uint8_t focusMap[kFocusMapBytes];
  PDAF::Rect requestedArea;  // where phase pixels are needed next
  std::uint16_t afeVerticalMode;
};

// The data message by which phase detection tells algorithm control which phase pixels to extract.
struct sPDAFRegionMessage {
  PDAF::Rect area;
  std::uint16_t verticalMode;
};
static_assert(sizeof(sPDAFRegionMessage) == 20);
