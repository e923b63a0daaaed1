/*
 * Checks a calibration's magic, its version, from 0x200 to 0x500, and that its bytes add up to a
 * multiple of 256.
 */
#include "sensfirm/TarvekFirmwareLIB/TarvekCalibration.h"

#include <numeric>

bool TarvekCalibration::isKnown() const {
  constexpr std::uint16_t kFirst = 0x200;
  constexpr std::uint16_t kLast = 0x500;
  return magic == kMagic && version >= kFirst && version <= kLast;
}

bool TarvekCalibration::hasGoodSum() const {
  const auto* bytes = reinterpret_cast<const std::uint8_t*>(this);
  return !(std::accumulate(bytes, bytes + sizeof *this, 0u) & 0xff);
}
