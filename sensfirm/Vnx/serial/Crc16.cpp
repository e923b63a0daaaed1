#include "sensfirm/Vnx/serial/Crc16.h"

#include <array>

namespace {

constexpr std::array<std::uint16_t, 256> makeTable() {
  constexpr std::uint16_t kPolynomial = 0xa001;
  std::array<std::uint16_t, 256> table{};
  for (std::uint32_t byte = 0; byte < table.size(); ++byte) {
    std::uint32_t crc = byte;
    for (int bit = 0; bit < 8; ++bit) crc = crc & 1 ? crc >> 1 ^ kPolynomial : crc >> 1;
    table[byte] = static_cast<std::uint16_t>(crc);
  }
  return table;
}
constexpr std::array<std::uint16_t, 256> kTable = makeTable();

}  // namespace

std::uint16_t Vnx_crc16(const void* data, std::size_t length, std::uint16_t crc) {
  const auto* bytes = static_cast<const std::uint8_t*>(data);
  for (std::size_t i = 0; i < length; ++i) crc = static_cast<std::uint16_t>(crc >> 8 ^ kTable[(crc ^ bytes[i]) & 0xff]);
  return crc;
}
