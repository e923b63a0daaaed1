#pragma once

#include <cstdint>

// The properties of exposure.
enum eAEProperty : std::uint32_t {
  AE_PROPERTY_EXP_TIME_LIMIT_GAIN = 0x100,
  AE_PROPERTY_EXP_TIME_LIMIT = 0x101,  // Microseconds.
  AE_PROPERTY_MODE = 0x102,
  AE_PROPERTY_LOCK_MODE = 0x103,
  AE_PROPERTY_EV_MINUS_ENABLE = 0x104,
  AE_PROPERTY_EV_MINUS_RATIO = 0x105,
  AE_PROPERTY_FLASH_BRIGHT_LUX = 0x106,  // Above it the preflash is judged by its mean lux alone.
  AE_PROPERTY_TABLE_TYPE = 0x108,
  AE_PROPERTY_FLASH_RESTORE = 0x10b,  // The flash-on time in the low half; a high half asks for the restore sequence.
  AE_PROPERTY_SLOW_SYNC_FLASH = 0x10c,
  AE_PROPERTY_PATTERN_FOUR_OFF = 0x10d,
  AE_PROPERTY_ASSUME_FACE = 0x10e,
  AE_PROPERTY_EXPOSURE_SCALE = 0x10f,
  AE_PROPERTY_TARGET_BRIGHTNESS = 0x110,
  AE_PROPERTY_INTERMEDIATE_GAIN = 0x111,
  AE_PROPERTY_MIN_EXP_TIME = 0x112,  // Microseconds; only the IR camera heeds it.
  AE_PROPERTY_HDR_RATIO = 0x113,
  AE_PROPERTY_FORCED_LUX = 0x114,
  AE_PROPERTY_TABLE_VARIANT = 0x115,
};
