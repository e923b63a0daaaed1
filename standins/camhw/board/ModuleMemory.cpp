/*
 * Writes typed values into a byte image at a moving position, so that calls can be chained.
 * Integers, floats, ratios and section heads all end in integers(), while defect lists are packed
 * bit by bit. The image keeps the size it was built with, and writing a value past its end throws.
 */
#include "standins/camhw/board/ModuleMemory.h"

#include <cmath>

namespace camhw {
namespace {

std::uint8_t crc8(const std::uint8_t* data, std::size_t size) {
  unsigned crc = 0;
  for (std::size_t i = 0; i < size; ++i) {
    crc ^= data[i];
    // The ninth bit of 0x1D5 cancels the one shifted out, so the remainder stays within eight
    // bits: 0x80 becomes 0xD5.
    for (int bit = 0; bit < 8; ++bit) crc = crc << 1 ^ (crc & 0x80 ? 0x1D5 : 0);
  }
  return static_cast<std::uint8_t>(crc);
}

}  // namespace

ModuleMemory& ModuleMemory::at(std::size_t offset) {
  position_ = offset;
  return *this;
}

ModuleMemory& ModuleMemory::integers(Integers values, unsigned size) {
  for (const std::int64_t value : values) {
    // 300 is stored as 2C 01; bits beyond the size are cut off.
    for (unsigned i = 0; i < size; ++i) bytes.at(position_++) = static_cast<std::uint8_t>(value >> 8 * i);
  }
  return *this;
}

ModuleMemory& ModuleMemory::bigEndian(std::uint64_t value, unsigned size) {
  while (size-- > 0) bytes.at(position_++) = static_cast<std::uint8_t>(value >> 8 * size);
  return *this;
}

ModuleMemory& ModuleMemory::floats(Reals values, int exponentBits, int fractionBits) {
  for (const double value : values) {
    int exponent;
    const double mantissa = 2 * std::frexp(std::abs(value), &exponent);
    // frexp's mantissa is below one, so its exponent is one too high, which together with the bias
    // makes the -2. For 80 as f16: mantissa 1.25, exponent field 7 - 2 + 16 = 21, fraction 256,
    // hence 0x5500. Values must lie in the format's normal range; zero is handled apart.
    const std::int64_t signAndExponent = (value < 0) << exponentBits | (exponent - 2 + (1 << (exponentBits - 1)));
    const auto fraction = static_cast<std::int64_t>(std::ldexp(mantissa - 1, fractionBits));
    integers({value == 0 ? 0 : signAndExponent << fractionBits | fraction}, (1 + exponentBits + fractionBits) / 8);
  }
  return *this;
}

ModuleMemory& ModuleMemory::ratios(Reals values) {
  // Unlike the floats, ratios are rounded: 0.74 becomes 1516.
  for (const double value : values) u16({std::lround(value * 2048)});
  return *this;
}

ModuleMemory& ModuleMemory::serial(std::string_view text) {
  constexpr std::string_view kAlphabet = "0123456789ABCDEFGHJKLMNPQRSTUVWXYZ";
  constexpr std::size_t kBase = kAlphabet.size();
  std::uint64_t groups[3] = {}, sum = 0;
  for (std::size_t i = 0; i < 17; ++i) {
    // The last digit brings the weighted sum to a multiple of 34: a sum of 70 needs 32. The outer
    // remainder turns 34 into 0.
    const std::size_t digit = i < 16 ? kAlphabet.find(text.at(i)) : (kBase - sum % kBase) % kBase;
    std::uint64_t& group = groups[i < 6 ? 0 : i < 11 ? 1 : 2];
    group = group * kBase + digit;
    sum += digit * (i % 2 ? 3 : 1);
  }
  return bigEndian(groups[0], 4).bigEndian(groups[1], 3).bigEndian(groups[2], 4);
}

ModuleMemory& ModuleMemory::shading(std::uint8_t tag, std::uint8_t columns, std::uint8_t rows,
                                    const std::vector<std::uint8_t>& table, std::size_t extraBytes) {
  const std::size_t start = position_;
  u8({tag, 0, columns, rows});
  for (const std::uint8_t node : table) u8({node});
  for (std::size_t i = 0; i < extraBytes; ++i) u8({0});
  // The checksum comes last because it covers everything behind itself, from the column count to
  // the extra zeros.
  bytes[start + 1] = crc8(&bytes[start + 2], position_ - start - 2);
  return *this;
}

void ModuleMemory::defectEntries(const std::vector<Pixel>& pixels, int bitsEach, int skippedBits) {
  // Entries follow each other without padding, highest bit first, with the row in the low 12 bits.
  // Bits are only ever set, so the space must still be zero.
  std::size_t bit = 8 * position_ + skippedBits;
  for (const Pixel& pixel : pixels) {
    for (int i = bitsEach - 1; i >= 0; --i, ++bit)
      bytes.at(bit / 8) |= ((pixel.column << 12 | pixel.row) >> i & 1) << (7 - bit % 8);
  }
  // The next value starts on a whole byte: two entries of 25 bits take seven bytes.
  position_ = (bit + 7) / 8;
}

ModuleMemory& ModuleMemory::defects(const std::vector<Pixel>& blocks, const std::vector<Pixel>& pixels) {
  u8({std::ssize(blocks), std::ssize(pixels), 0, 0, 0, 0, 0, 0, 0, 0, 0});
  defectEntries(blocks, 25);
  defectEntries(pixels, 27);
  return *this;
}

ModuleMemory& ModuleMemory::hermits(const std::vector<Pixel>& pixels) {
  u8({std::ssize(pixels)});
  // The two skipped bits come once, before the first entry, so three entries take 77 bits, or ten
  // bytes.
  defectEntries(pixels, 25, 2);
  return *this;
}

}  // namespace camhw
