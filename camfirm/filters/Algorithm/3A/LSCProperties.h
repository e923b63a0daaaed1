#pragma once

#include <cstdint>

// The properties of lens shading.
enum eLSCProperty : std::uint32_t {
  LSC_PROPERTY_MANUAL_STRENGTH = 0x300,  // 8.8; a value above 1 returns to automatic
  LSC_PROPERTY_BRIGHTNESS = 0x301,       // the modulation table's first << 16 | its last
  LSC_PROPERTY_WEIGHTS = 0x302,          // likewise
  LSC_PROPERTY_DEBUG_FLAGS = 0x303,
  LSC_PROPERTY_PER_NODE_NORMALIZATION = 0x304,
  LSC_PROPERTY_NORM_SELECT = 0x305,
};
