#include "camfirm/ffw64_rtxc/board/Crc32.h"

#include <array>

namespace {

constexpr std::uint32_t kPolynomial = 0x04C11DB7;

constexpr std::array<std::uint32_t, 256> MakeTable() {
  std::array<std::uint32_t, 256> table{};
  for (std::uint32_t i = 0; i < table.size(); ++i) {
    std::uint32_t crc = i << 24;
    for (int bit = 0; bit < 8; ++bit) crc = (crc << 1) ^ (crc >> 31 ? kPolynomial : 0);
    table[i] = crc;
  }
  return table;
}

constexpr std::array<std::uint32_t, 256> kTable = MakeTable();

}  // namespace

std::uint32_t CRC32(const std::uint8_t* data, std::size_t length) {
  std::uint32_t crc = ~0u;
  for (std::size_t i = 0; i < length; ++i) crc = kTable[data[i] ^ (crc >> 24)] ^ (crc << 8);
  return ~crc;
}
