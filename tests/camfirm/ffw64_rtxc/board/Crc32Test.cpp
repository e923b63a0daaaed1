/*
 * Checks CRC32 with the digits 1 to 9, with no data, and with a message that carries its own CRC
 * and so leaves a fixed remainder.
 */
#include "camfirm/ffw64_rtxc/board/Crc32.h"

#include <gtest/gtest.h>

#include <numeric>
#include <vector>

namespace {

TEST(Crc32Test, GivesThePublishedCheckValues) {
  const std::vector<std::uint8_t> digits = {'1', '2', '3', '4', '5', '6', '7', '8', '9'};
  EXPECT_EQ(CRC32(digits.data(), digits.size()), 0xFC891918u);
  EXPECT_EQ(CRC32(digits.data(), 0), 0u);
}

TEST(Crc32Test, LeavesTheSameRemainderForEveryMessageThatCarriesItsCrc) {
  constexpr std::uint32_t kRemainder = ~0xC704DD7Bu;
  std::vector<std::uint8_t> message(256);
  std::iota(message.begin(), message.end(), 0);
  const std::uint32_t crc = CRC32(message.data(), message.size());
  // Most significant byte first; in another order the remainder would depend on the message.
  for (int shift = 24; shift >= 0; shift -= 8) message.push_back(crc >> shift);
  EXPECT_EQ(CRC32(message.data(), message.size()), kRemainder);
}

}  // namespace
