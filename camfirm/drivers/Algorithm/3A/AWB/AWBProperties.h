#pragma once

#include <cstdint>

// The properties of white balance.
enum eAWBProperty : std::uint32_t {
  AWB_PROPERTY_HOLD = 0x400,
  AWB_PROPERTY_FACES = 0x401,
  AWB_PROPERTY_SPATIAL_CCM = 0x402,
  AWB_PROPERTY_SNOW = 0x403,
};
