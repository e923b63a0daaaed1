/*
 * Checks two number formatters: base 34 digits from little-endian bytes, and floats as decimals.
 * Both report trouble in their result, a negative count from one and the text !OVERFLOW! from the
 * other.
 */
#include "camfirm/ffw64_rtxc/board/NumberText.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <string>
#include <vector>

namespace {

// A negative result becomes its own text, as in "-2" for 17 bytes.
std::string decode(const std::vector<std::uint8_t>& number, std::size_t capacity) {
  char text[32];
  const int count = stringDecodeBase34(number.data(), number.size(), text, capacity);
  return count < 0 ? std::to_string(count) : std::string(text, count);
}

TEST(Base34Test, WritesTheLeastSignificantDigitFirst) {
  // The bytes are 0x03E8; digit 14 is E and digit 29 is V, so a capacity of one keeps the low
  // digit E.
  const std::vector<std::uint8_t> thousand = {0xE8, 0x03};  // 29 * 34 + 14
  EXPECT_EQ(decode({0x22, 0x00}, 8), "01");
  EXPECT_EQ(decode(thousand, 8), "EV");
  EXPECT_EQ(decode(thousand, 1), "E");
  EXPECT_EQ(decode({0, 0, 0}, 8), "");
  EXPECT_EQ(decode({}, 8), "");
  EXPECT_EQ(decode(std::vector<std::uint8_t>(17), 8), "-2");
}

TEST(Base34Test, ReadsNumbersOf128Bits) {
  const std::string digits = decode(std::vector<std::uint8_t>(16, 0xFF), 32);
  unsigned __int128 value = 0;
  // The last character is the most significant digit, so the text is read backwards.
  for (auto digit = digits.rbegin(); digit != digits.rend(); ++digit) {
    value = value * 34 + std::string(kBase34Digits).find(*digit);
  }
  EXPECT_TRUE(value == ~static_cast<unsigned __int128>(0)) << digits;
}

TEST(FtoaTest, WritesDecimalsWithoutCarryIntoTheIntegerPart) {
  constexpr float kInfinity = std::numeric_limits<float>::infinity();
  // 0.999 stays at 0.99, as rounding it up would need a carry, while 1.126 rounds to 1.13. A
  // precision of -1 means six decimals, and 25 is cut to 19.
  const struct {
    float value;
    int precision;
    const char* text;
  } cases[] = {
      {-1.25f, 2, "-1.25"},
      {0.999f, 2, "0.99"},
      {1.126f, 2, "1.13"},
      {2.5f, 0, "2"},
      {0.001f, 2, "0"},
      {-0.001f, 2, "0"},
      {3, -1, "3.000000"},
      {7.0625f, 4, "7.0625"},
      {10.03125f, 3, "10.031"},
      {0.5f, 25, "0.5000000000000000000"},
      {-0x1p63f, 19, "-9223372036854775808.0000000000000000000"},
      {0x1p64f, 2, "!OVERFLOW!"},
      {-0x1p64f, 2, "!OVERFLOW!"},
      {-kInfinity, 2, "!OVERFLOW!"},
      {std::nanf(""), 2, "!OVERFLOW!"},
  };
  for (const auto& c : cases) {
    char text[kFtoaSize];
    EXPECT_STREQ(ftoa(text, c.precision, c.value), c.text);
  }
}

}  // namespace
