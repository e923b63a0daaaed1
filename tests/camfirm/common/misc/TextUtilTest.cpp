/*
 * Checks a lenient integer parser and a writer of serial numbers against tables of inputs and
 * results. The writer fills 17 characters and a terminator, and returns 1 only if the serial's
 * last byte matches the check over its digits.
 */
#include "camfirm/common/misc/TextUtil.h"

#include <gtest/gtest.h>

#include <array>
#include <climits>

namespace {

TEST(NewAtoiTest, ReadsDecimalAndHexadecimalNumbers) {
  // Of two signs the first decides, so "+-12" gives 12 and "-+5" gives -5. Reading ends at the
  // first character that is no digit, and "1f" gives 1 for want of the 0x.
  const struct {
    const char* text;
    int value;
  } cases[] = {{"-0x1a", -26}, {"+-12", 12}, {"-+5", -5}, {"0XfFz", 255},           {"12 13", 12},
               {"1f", 1},      {"abc", 0},   {"0x", 0},   {"-2147483648", INT_MIN}, {"", 0}};
  for (const auto& c : cases) EXPECT_EQ(NewAtoi(c.text), c.value) << c.text;
}

TEST(Base34SNStringTest, WritesASerialNumberAndChecksIt) {
  // The first four bytes take six base-34 digits. 0xFFFFFFFF leaves 94 for the first of them,
  // beyond the largest digit 33, so '?' is written and the result is 0.
  const struct {
    std::uint8_t serial[kSerialBytes];
    const char* text;
    int valid;
  } cases[] = {
      {{}, "00000000000000000", 1},
      // The weighted digits sum up to 7, and 'T' stands for 34 - 7.
      {{0, 0, 0, 1, 0, 0, 35, 0, 0, 0, 27}, "0000010001100000T", 1},
      {{0, 0, 0, 1, 0, 0, 35, 0, 0, 0, 26}, "0000010001100000S", 0},
      {{0x12, 0x34, 0x56, 0x78, 0xAB, 0xCD, 0xEF, 0x02, 0x34, 0x56, 0x7D}, "6QJQ248EFY30TNZFT", 1},
      {{0xFF, 0xFF, 0xFF, 0xFF}, "?HZKMH00000000000", 0},
  };
  for (const auto& c : cases) {
    char text[kSerialTextSize];
    EXPECT_EQ(Base34SNString(c.serial, text, sizeof(text)), c.valid) << c.text;
    EXPECT_STREQ(text, c.text);
  }
}

TEST(Base34SNStringTest, WritesNothingIntoATextThatIsTooSmall) {
  // The 17 letters and their terminator need 18 bytes. A size of 17 is one too few, so the text is
  // emptied and nothing is written behind it.
  char text[kSerialTextSize] = "xxxxxxxxxxxxxxxxx";
  EXPECT_EQ(Base34SNString(std::array<std::uint8_t, kSerialBytes>{}.data(), text, 17), 0);
  EXPECT_STREQ(text, "");
  EXPECT_EQ(text[17], 0);
}

}  // namespace
