#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/common/controller/target/ChannelAlgorithms.h"
#include "camfirm/common/controller/target/uCIspCmd.h"

struct sCIspAFBracketCaptureRect {
  std::uint32_t index;
  sCIspRectNormalized rect;
};
static_assert(sizeof(sCIspAFBracketCaptureRect) == 12);

// Asks the frame history for stills. The bracketing commands embed it.
struct sCIspCmdChQuorlithCapture {
  struct Frame {
    std::int8_t index;
    std::uint8_t type;
  };

  sCIspControllerCmdHdrCh header;
  std::uint16_t retain;
  std::uint16_t frames;
  std::uint16_t selection;
  std::uint32_t timestamp[2];  // the low word first
  std::uint16_t form;
  Frame frame[8];
};
static_assert(offsetof(sCIspCmdChQuorlithCapture, frame) == 30 && sizeof(sCIspCmdChQuorlithCapture) == 48);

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
