#pragma once

#include <cstdint>

#include "camfirm/bases/MultiPass.h"

// The arguments of the frame history's operations.

enum eQuorlithCaptureMode : std::uint32_t {
  QUORLITH_CAPTURE_NORMAL = 0,
  QUORLITH_CAPTURE_TWO_PASS = 1,
  QUORLITH_CAPTURE_SINGLE_PASS = 2,
};

// Any mode but the first takes a slave camera's preview frames out of the group's count.
enum eQuorlithSlaveCamProcMode : std::uint32_t { QUORLITH_SLAVE_PROC_FULL = 0 };

// How a capture picks its frame.
enum eQuorlithSelection : std::uint16_t {
  QUORLITH_SELECT_OLDEST = 0,  // at depth 1 this is the sharpest recent frame
  QUORLITH_SELECT_BY_PTS = 1,
  QUORLITH_SELECT_LATEST = 2,
};

enum eCIspCaptureFrameType : std::uint32_t {
  CISP_CAPTURE_FRAME_MAIN = 0,
  CISP_CAPTURE_FRAME_SIFR = 1,
  CISP_CAPTURE_FRAME_BOTH = 2,
};

// Where the frames of a general-process session go.
enum eGeneralProcessingType : std::uint32_t {
  GENERAL_PROCESSING_FULL = 0,        // to algorithm control
  GENERAL_PROCESSING_STRIP = 1,       // to strip processing, with one further input
  GENERAL_PROCESSING_STRIP_DUAL = 2,  // the same with two
};

// How algorithm control is to process a still.
struct sMultiPassProcessing {
  std::uint8_t count = 1;
  std::uint8_t index = 0;
  bool neutralInput = false;
  eMultiPassMode mode = MULTI_PASS_NONE;
  bool twoPassCapture = false;
  bool secondFlashOutput = false;
  bool nightMode = false;
};

// A request for stills.
struct sQuorlithSnapShot {
  static constexpr std::uint32_t kFramesMax = 8;
  static constexpr std::uint32_t kNoBracketing = ~0u;
  // Bits of `captureTag`, above the 16 bits of the bracket tag.
  static constexpr std::uint32_t kKeepParams = 1u << 16;
  static constexpr std::uint32_t kReplaceLtm = 1u << 17;

  std::uint16_t retain = 0;  // not 0: the frames stay in the history
  std::uint16_t numOfReqFrames = 0;
  eQuorlithSelection selection{};
  std::uint64_t timestamp = 0;                   // for QUORLITH_SELECT_BY_PTS
  std::uint32_t bracketingMode = kNoBracketing;  // an eAEBracketingMode
  std::uint32_t captureTag = 0;
  std::uint32_t requestForm = 0;            // not 0: the two lists name the frames, in place of `selection`
  std::int8_t frameIndex[kFramesMax] = {};  // 0 is the oldest
  eCIspCaptureFrameType frameType[kFramesMax] = {};
};
