#pragma once

#include <cstdint>

// One camera's part in a multi-camera session, as the host reads it.
struct sCIspMultiCamSession {
  std::uint32_t words[7];
};

// The host's command that asks for the active sessions.
struct sCIspCmdMultiCamSessionStatus {
  std::uint8_t header[8];
  std::uint16_t count;
  std::uint16_t reserved;
  sCIspMultiCamSession sessions[6];
};
static_assert(sizeof(sCIspCmdMultiCamSessionStatus) == 180);
