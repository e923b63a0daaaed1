#include "camfirm/ffw64_rtxc/board/Ecc.h"

#include <bit>

namespace {

constexpr int kParityBits8 = 7;
constexpr int kParityBits16 = 15;

constexpr bool IsParityPosition(std::uint32_t position) { return std::has_single_bit(position); }

constexpr std::uint32_t DataBitsBefore(std::uint32_t position) { return position - 1 - std::bit_width(position - 1); }

int Check(const std::uint8_t* data, std::size_t length, std::uint32_t check, int parityBits) {
  const std::uint32_t parity = check & ((1u << parityBits) - 1);
  std::uint32_t syndrome = parity;
  bool odd = check >> parityBits & 1;
  std::uint32_t position = 1;
  for (std::size_t bit = 0; bit < 8 * length; ++bit, ++position) {
    for (; IsParityPosition(position); ++position) odd ^= (parity & position) != 0;
    if (!(data[bit / 8] >> bit % 8 & 1)) continue;
    syndrome ^= position;
    odd = !odd;
  }
  if (syndrome == 0) return 0;
  return odd ? static_cast<int>(syndrome) : kEccUncorrectable;
}

template <typename Word>
int Fix(std::uint8_t* data, std::size_t length, Word* check, int position) {
  if (position <= 0) return 0;
  const std::uint32_t bit = DataBitsBefore(position);
  if (bit >= 8 * length) return 0;
  if (IsParityPosition(position)) {
    *check ^= position;
  } else {
    data[bit / 8] ^= 1u << bit % 8;
  }
  return 1;
}

}  // namespace

int eccCheck8(const std::uint8_t* data, std::size_t length, std::uint8_t check) {
  if (length > kEcc8MaxLength) return kEccUncorrectable;
  return Check(data, length, check, kParityBits8);
}

int eccCheck16(const std::uint8_t* data, std::size_t length, std::uint16_t check) {
  if (length > kEcc16MaxLength) return kEccUncorrectable;
  return Check(data, length, check, kParityBits16);
}

int eccFix8(std::uint8_t* data, std::size_t length, std::uint8_t* check, int position) {
  return length > kEcc8MaxLength ? 0 : Fix(data, length, check, position);
}

int eccFix16(std::uint8_t* data, std::size_t length, std::uint16_t* check, int position) {
  return length > kEcc16MaxLength ? 0 : Fix(data, length, check, position);
}
