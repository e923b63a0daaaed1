#include "camfirm/ffw64_rtxc/board/NumberText.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>

namespace {

constexpr std::size_t kMaxNumberLength = 16;
constexpr int kTooLong = -2;
constexpr int kDefaultPrecision = 6;
constexpr int kMaxPrecision = 19;  // 10^19 is the largest power of ten in 64 bits
constexpr float kIntegerLimit = 0x1p64f;

using Number = std::array<std::uint8_t, kMaxNumberLength>;

int DivideByBase(Number& number) {
  unsigned remainder = 0;
  for (std::size_t i = number.size(); i-- > 0;) {
    const unsigned part = remainder << 8 | number[i];
    number[i] = part / kBase34;
    remainder = part % kBase34;
  }
  return remainder;
}

std::uint64_t PowerOfTen(int exponent) { return exponent == 0 ? 1 : 10 * PowerOfTen(exponent - 1); }

// The decimals as an integer.
std::uint64_t Decimals(float fraction, std::uint64_t scale) {
  const double scaled = static_cast<double>(fraction) * static_cast<double>(scale);
  const auto decimals = static_cast<std::uint64_t>(scaled);
  const bool up = scaled - static_cast<double>(decimals) >= 0.5 && decimals < scale - 1;
  return decimals + up;
}

char* WriteDigits(char* text, std::uint64_t value, int count) {
  for (int i = count; i-- > 0; value /= 10) text[i] = '0' + value % 10;
  return text + count;
}

int DigitCount(std::uint64_t value) { return value < 10 ? 1 : 1 + DigitCount(value / 10); }

}  // namespace

int stringDecodeBase34(const std::uint8_t* data, std::size_t length, char* text, std::size_t capacity) {
  if (length > kMaxNumberLength) return kTooLong;
  Number number{};
  std::copy_n(data, length, number.begin());
  std::size_t count = 0;
  while (count < capacity && number != Number{}) text[count++] = kBase34Digits[DivideByBase(number)];
  return count;
}

char* ftoa(char* text, int precision, float value) {
  const float magnitude = std::fabs(value);
  if (!(magnitude < kIntegerLimit)) return std::strcpy(text, "!OVERFLOW!");
  const int places = precision < 0 ? kDefaultPrecision : std::min(precision, kMaxPrecision);
  const auto integer = static_cast<std::uint64_t>(magnitude);
  const std::uint64_t decimals = Decimals(magnitude - static_cast<float>(integer), PowerOfTen(places));
  if (integer == 0 && decimals == 0) return std::strcpy(text, "0");

  char* end = text;
  if (value < 0) *end++ = '-';
  end = WriteDigits(end, integer, DigitCount(integer));
  if (places > 0) {
    *end++ = '.';
    end = WriteDigits(end, decimals, places);
  }
  *end = '\0';
  return text;
}
