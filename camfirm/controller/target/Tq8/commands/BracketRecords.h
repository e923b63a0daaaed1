#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "camfirm/bases/BracketingParams.h"
#include "camfirm/bases/ProjectorRecords.h"
#include "camfirm/common/controller/target/ChannelAlgorithms.h"
#include "camfirm/common/controller/target/commands/StillRecords.h"
#include "camfirm/common/controller/target/uCIspCmd.h"

struct sCIspAFBracketCaptureRect {
  std::uint32_t index;
  sCIspRectNormalized rect;
};
static_assert(sizeof(sCIspAFBracketCaptureRect) == 12);

struct sCIspCmdChAEBracketingDualParamsSet {
  sCIspControllerCmdHdrCh header;
  std::uint16_t count;
  std::uint16_t first[kBrackets];  // exposure values of the first camera
  std::uint16_t windows;
  sCIspAFBracketCaptureRect window[sDSCStatistics::kFocusWindows];
  std::uint32_t maxIntegrationTime;  // microseconds
  std::uint16_t maxGain;
  std::uint16_t gainBias;
  std::uint8_t fromHistory;
  sCIspCmdChQuorlithCapture capture;
  std::uint16_t second[kBrackets];  // of the second camera, or its IR patterns
};
static_assert(offsetof(sCIspCmdChAEBracketingDualParamsSet, capture) == 244 &&
              sizeof(sCIspCmdChAEBracketingDualParamsSet) == 316);

// A ProjectorMode as the host sends it: without the first word.
struct sCIspProjectorSetting {
  ProjectorMode Mode() const {
    ProjectorMode mode = {.widthMarker = widthMarker, .pulseWidth = pulseWidth, .groups = {}};
    std::ranges::copy(groups, mode.groups);
    return mode;
  }

  std::uint32_t widthMarker;
  std::uint32_t pulseWidth;
  ProjectorMode::Group groups[ProjectorMode::kGroups];
};
static_assert(sizeof(sCIspProjectorSetting) == 68);

// Converts the host's number of an illumination to an eStrobeType, or to 0 for none.
constexpr std::uint32_t StrobePatternOf(std::uint16_t pattern) {
  constexpr std::uint16_t kFlood = 0x1000;
  constexpr std::uint32_t kDots[] = {0, 5, 4, 6, 7};
  return pattern == kFlood ? STROBE_FLOOD : pattern < std::size(kDots) ? kDots[pattern] : 0;
}
