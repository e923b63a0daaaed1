/*
 * Checks the kernel's formatted printing, bounded string copies and checksum without starting a
 * kernel. Conversions are compared through a table; the buffer tests fill the memory with
 * asterisks first, so that a byte written past the given size shows up.
 */
#include "sensfirm/kernel/MVK_printf.h"

#include <gtest/gtest.h>

#include <climits>
#include <string>

#include "sensfirm/kernel/MVK_string.h"

namespace {

// Without the attribute that makes the compiler check formats: some of these are wrong on purpose.
std::string print(const char* format, ...) {
  char text[100];
  std::va_list arguments;
  va_start(arguments, format);
  const int length = MVK_vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  // The result is the length of the whole output, not of what was stored, so the two agree only
  // while the text fits into the 100 bytes. New cases have to stay below that.
  EXPECT_EQ(length, static_cast<int>(std::string(text).size()));
  return text;
}

// Length modifiers cut the argument: 0x1ff as %hhd keeps 0xff and gives -1, 0x12345 as %hu keeps
// 0x2345, which is 9029. A negative width passed for * means left-aligned. Floating point comes
// out as @ padded to its width, and the integer after it is still found. %n prints nothing, and
// neither it nor the unknown %y uses up an argument.
TEST(PrintfTest, Converts) {
  struct {
    std::string printed;
    const char* expected;
  } const cases[] = {
      {print("%d %i %u", -5, 7, 4000000000u), "-5 7 4000000000"},
      {print("%lld %ld", LLONG_MIN, LONG_MAX), "-9223372036854775808 9223372036854775807"},
      {print("%hhd %hu %zu", 0x1ff, 0x12345, ~std::size_t{0}), "-1 9029 18446744073709551615"},
      {print("%x %X %#x %#lx", 0xab, 0xab, 0xab, 0xfedcba9876543210), "ab AB 0xab 0xfedcba9876543210"},
      {print("%p", reinterpret_cast<void*>(0x1000)), "0x1000"},
      {print("[%5d][%-5d][%05d][%+d]", -42, -42, -42, 42), "[  -42][-42  ][-0042][+42]"},
      {print("[%#08x][%8.4x][%.3d]", 0xab, 0xab, 5), "[0x0000ab][    00ab][005]"},
      {print("[%*d][%-*d][%*d]", 4, 1, 4, 1, -4, 1), "[   1][1   ][1   ]"},
      {print("[%s][%5s][%-5s][%.2s][%.*s]", "abc", "abc", "abc", "abc", 1, "abc"), "[abc][  abc][abc  ][ab][a]"},
      {print("%s %c%c%%", nullptr, 'o', 'k'), "<null> ok%"},
      {print("[%5.2f] %g %d", 1.5, 2.5, 3), "[    @] @ 3"},
      {print("%n%y %d", 1), "%y 1"},
      {print("at the end: %"), "at the end: %"},
  };
  for (const auto& row : cases) EXPECT_EQ(row.printed, row.expected);
}

TEST(PrintfTest, KeepsToTheBufferAndTellsTheWholeLength) {
  char text[8] = "*******";
  EXPECT_EQ(MVK_snprintf(text, 0, "%d", 12345), 5);
  EXPECT_STREQ(text, "*******");
  EXPECT_EQ(MVK_snprintf(text, 4, "%d", 12345), 5);
  // Size 4 leaves room for three digits and the terminator, and the asterisks behind them are
  // untouched.
  EXPECT_EQ(std::string(text, 7), std::string("123\0***", 7));
}

TEST(StringTest, CopiesKeepToTheirBuffers) {
  char text[8] = "*******";
  EXPECT_STREQ(MVK_strlcpy(text, "abcdef", 4), "abc");
  // Returns 3, the length of "abc" before appending, where the BSD function of similar name would
  // return 8.
  EXPECT_EQ(MVK_strlcat(text, "defgh", 6), 3u);
  EXPECT_EQ(std::string(text, 7), std::string("abcde\0*", 7));
  EXPECT_EQ(MVK_strlcat(text, "x", 3), 3u) << "not terminated within its size";

  EXPECT_EQ(MVK_strncpy_end(text, "xy", 6), text + 2);
  EXPECT_EQ(std::string(text, 7), std::string("xy\0\0\0\0*", 7));
  // With no room for a terminator the result points just past the sixth character, so callers
  // can't rely on a zero there.
  EXPECT_EQ(MVK_strncpy_end(text, "123456789", 6), text + 6);
}

TEST(StringTest, ChecksumOfTheStandardsExample) { EXPECT_EQ(MVK_crc8(0, "123456789", 9), 0xf4); }

}  // namespace
