#pragma once

#include <cstdint>

// Moves of the focus actuator.
struct IcFocusState {
  std::uint16_t resumePosition = 0;    // Where the lens stood when the stream stopped.
  std::uint16_t framesUntilValid = 0;  // Frames that the moving lens still blurs.
  std::uint32_t latestRequestId = 0;
  std::uint32_t settledRequestId = 0;
};
