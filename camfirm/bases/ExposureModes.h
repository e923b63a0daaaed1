#pragma once

#include <cstdint>

// Modes and manual settings of the exposure filter.

enum eContextSwitchMode : std::uint32_t {
  CONTEXT_SWITCH_OFF = 0,
  CONTEXT_SWITCH_ON = 1,
  CONTEXT_SWITCH_FORCE_NORMAL = 2,
  CONTEXT_SWITCH_FORCE_LOW_LIGHT = 3
};
enum eCAETableType : std::uint32_t {
  AE_TABLE_OIS_LONG = 0,
  AE_TABLE_STILL = 1,
  AE_TABLE_TELE_LONG = 2,
  AE_TABLE_TELE_STILL = 3,
  AE_TABLE_CUSTOM = 4,
  AE_TABLE_BRACKET_STEPS = 5,
  AE_TABLE_BRACKET = 6,  // The first of three, one for each camera; the next likewise.
  AE_TABLE_BRACKET_TARGET = 10,
  AE_TABLES = 15
};
enum eAEManualMode : std::uint32_t { AE_AUTOMATIC = 0, AE_MANUAL = 1 };
enum eAEMode : std::uint32_t { AE_MODE_NORMAL = 0, AE_MODE_AROUND_LOCKED = 1 };

struct sAEFlashManualExposure {
  std::uint32_t strobeManualOverride = 0;  // non-zero: the main flash is exposed as given here
  std::uint32_t reserved = 0;
  std::uint32_t manualITime = 0;       // microseconds
  std::uint16_t manualAnalogGain = 0;  // 8.8, as is the next
  std::uint16_t manualDigitalGain = 0;
};
static_assert(sizeof(sAEFlashManualExposure) == 16);
