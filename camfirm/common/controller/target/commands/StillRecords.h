#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "camfirm/common/controller/target/uCIspCmd.h"
#include "camfirm/filters/Quorlith/QuorlithRecords.h"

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
  Frame frame[sQuorlithSnapShot::kFramesMax];
};
static_assert(offsetof(sCIspCmdChQuorlithCapture, frame) == 30 && sizeof(sCIspCmdChQuorlithCapture) == 48);

inline sQuorlithSnapShot SnapShotOf(const sCIspCmdChQuorlithCapture& record, std::int32_t bracketingMode,
                                    std::uint32_t captureTag) {
  sQuorlithSnapShot shot = {.retain = record.retain,
                            .numOfReqFrames = record.frames,
                            .selection = static_cast<eQuorlithSelection>(record.selection),
                            .timestamp = std::uint64_t{record.timestamp[1]} << 32 | record.timestamp[0],
                            .bracketingMode = static_cast<std::uint32_t>(bracketingMode),
                            .captureTag = captureTag,
                            .requestForm = record.form};
  for (std::uint32_t i = 0; i < std::min<std::uint32_t>(record.frames, shot.kFramesMax); ++i) {
    shot.frameIndex[i] = record.frame[i].index;
    shot.frameType[i] = static_cast<eCIspCaptureFrameType>(record.frame[i].type);
  }
  return shot;
}
