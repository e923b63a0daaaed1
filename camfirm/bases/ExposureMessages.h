#pragma once

#include <cstdint>

// What the infrared camera's exposure control tells capture besides its results, in data messages of four words. The
// top four bits of the first word name the message.
enum eExposureMessage : std::uint32_t {
  EXPOSURE_MESSAGE_SESSION = 0x1000'0000,         // a signal for the radar; the second word is 0 when it is taken back
  EXPOSURE_MESSAGE_FIRST_SETTINGS = 0x2000'0000,  // what a stream starts with
  EXPOSURE_MESSAGE_STREAMING = 0x3000'0000,       // 1 ends a pause, and 0 begins one
  EXPOSURE_MESSAGE_PATTERN_END = 0x4000'0000,     // of the illuminators that repeat
  EXPOSURE_MESSAGE_LIGHT_END = 0x5000'0000,       // of the illuminator that exposure has lit
};
constexpr std::uint32_t kExposureMessageBits = 0xf000'0000;
