#pragma once

#include <cstdint>

// The properties of local tone mapping. Strengths are the weight of the previous curves in the temporal filter, in 8.8.
enum eLTMProperty : std::uint32_t {
  LTM_PROPERTY_FREEZE = 0x200,  // Reads as the strength.
  LTM_PROPERTY_STRENGTH = 0x201,
  LTM_PROPERTY_DRIVER = 0x202,  // Served by the filter.
  LTM_PROPERTY_SETTLE = 0x203,
  LTM_PROPERTY_STRENGTH_MODE = 0x204,
  LTM_PROPERTY_MANUAL_STRENGTH = 0x205,
  LTM_PROPERTY_HOST_WORD = 0x206,
  LTM_PROPERTY_RGB_TONE_CURVE = 0x207,
  LTM_PROPERTY_HLG = 0x208,
  // These five are only stored.
  LTM_PROPERTY_UPDATE_START = 0x209,
  LTM_PROPERTY_UPDATE_STOP = 0x20a,
  LTM_PROPERTY_UPDATE_SUSPEND = 0x20b,
  LTM_PROPERTY_UPDATE_RESUME = 0x20c,
  LTM_PROPERTY_N_SHOT = 0x20d,
};
