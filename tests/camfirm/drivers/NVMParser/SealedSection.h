#pragma once

#include <cstdint>
#include <cstring>
#include <vector>

#include "camfirm/ffw64_rtxc/board/Crc32.h"
#include "camfirm/ffw64_rtxc/board/Ecc.h"

// Returns a section as the factory writes it: the data, filled up with zeros, then its checksum and its code.
template <typename Checksum>
std::vector<std::uint8_t> Sealed(std::vector<std::uint8_t> section, std::size_t size) {
  constexpr std::size_t kCodeBytes = sizeof(Checksum) == 1 ? 1 : 2;
  section.resize(size);
  const std::size_t covered = size - kCodeBytes;
  const auto checksum = static_cast<Checksum>(CRC32(section.data(), covered - sizeof(Checksum)));
  std::memcpy(&section[covered - sizeof checksum], &checksum, sizeof checksum);

  // Each data bit contributes its position, which skips the powers of two. The highest bit makes the parity even.
  std::uint16_t code = 0;
  unsigned ones = 0;
  for (std::size_t bit = 0, position = 3; bit < 8 * covered; ++bit, ++position) {
    if ((position & (position - 1)) == 0) ++position;
    if (section[bit / 8] >> bit % 8 & 1) code ^= position, ++ones;
  }
  code |= (ones + __builtin_popcount(code)) % 2 << (8 * kCodeBytes - 1);
  std::memcpy(&section[covered], &code, kCodeBytes);
  return section;
}
