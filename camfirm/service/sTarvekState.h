#pragma once

#include <cstddef>
#include <cstdint>

enum eMotionCaptureTarvekMessageType : std::uint8_t {
  TARVEK_MESSAGE_PROXIMITY = 0,
  TARVEK_MESSAGE_DETECTION_MODE = 1,
};

// A report of the proximity radar, as the always-on processor sends it.
struct sTarvekState {
  static constexpr std::uint16_t kInPocket = 1 << 4;

  bool IsInPocket() const { return flags & kInPocket; }

  std::uint64_t time = 0;   // microseconds of the always-on processor
  std::uint16_t flags = 0;  // of a proximity report
  std::uint16_t reserved[2] = {};
  eMotionCaptureTarvekMessageType type = TARVEK_MESSAGE_PROXIMITY;
  std::uint8_t mode = 0;  // of a detection-mode report
  std::uint64_t reserved2 = 0;
};
static_assert(sizeof(sTarvekState) == 24 && offsetof(sTarvekState, type) == 14);
