#pragma once

#include <cstdint>

// One camera's part in a multi-camera session, as the host reads it. While no camera misses a frame, offset and count
// add up to the same number for all that run in step.
struct sCIspMultiCamSession {
  static constexpr std::int32_t kNoFrame = -1;

  std::uint32_t channel = 0;
  std::uint32_t configuration = 0;  // of the sensor
  std::uint32_t frameOffset = 0;    // frames that the other camera was ahead when this one's first began
  std::int32_t frameCount = 0;      // the latest frame's number, from 0, or kNoFrame
  std::uint32_t reserved[3] = {};
};
static_assert(sizeof(sCIspMultiCamSession) == 28);

// The host's command that asks for the active sessions.
struct sCIspCmdMultiCamSessionStatus {
  std::uint8_t header[8];
  std::uint16_t count;
  std::uint16_t reserved;
  sCIspMultiCamSession sessions[6];
};
static_assert(sizeof(sCIspCmdMultiCamSessionStatus) == 180);
