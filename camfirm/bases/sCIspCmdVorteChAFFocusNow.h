#pragma once

#include <cstddef>
#include <cstdint>

// The host's command to focus at once.
struct sCIspCmdVorteChAFFocusNow {
  static constexpr std::int32_t kPhoto = 0;  // a `type`

  bool IsVideo() const { return type == 1 || type == 2; }

  std::uint32_t header[3];
  std::uint8_t usePhaseDetection;
  std::uint8_t lockWhenDone;
  std::uint8_t reserved14[2];
  std::int32_t timeout;          // milliseconds
  std::uint32_t objectFocus;     // from 2, detected objects take part
  std::uint32_t contrastMethod;  // 1: one shot; 2: peak tracking
  std::uint32_t reserved28;
  std::int32_t type;  // 0: photo; 1 and 2: video
  std::uint32_t speedHint;
  std::uint32_t requestId;
};
static_assert(sizeof(sCIspCmdVorteChAFFocusNow) == 44 && offsetof(sCIspCmdVorteChAFFocusNow, type) == 32);
