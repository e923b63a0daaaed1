/*
 * Checks that the checksum covers the smaller of length and limit, cut down to whole 32-bit words,
 * so that 7 bytes fold one word and 3 bytes give 0.
 */
#include "camfirm/common/util/Crc16.h"

#include <gtest/gtest.h>

TEST(Crc16Test, FoldsTheWholeWordsWithinLengthAndLimit) {
  const std::uint32_t words[] = {0x12345678, 0x0000FFFF, 0x80000001};
  const struct {
    std::uint32_t length, limit;
    std::uint16_t crc;
  } cases[] = {{8, 100, 0xBBB3}, {100, 8, 0xBBB3}, {7, 7, 0x444C}, {12, 12, 0x3BB2}, {3, 12, 0}, {0, 0, 0}};
  for (const auto& c : cases) EXPECT_EQ(CRC16Truncated(words, c.length, c.limit), c.crc) << c.length;
}
