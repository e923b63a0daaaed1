/*
 * Tests the block of tagged records that a loader fills in before the firmware reads it. One
 * helper plays the loader and searches the raw bytes, and the tests then read values by tag.
 */
#include "sensfirm/kernel/MVK_patchbay.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>

namespace {

using Value = std::array<std::uint8_t, 4>;

// As the loader does it, with the value of a 32-bit record.
void patch(const std::string& memory, Value value) {
  const auto record = std::search(_mvk_patchbay.begin(), _mvk_patchbay.end(), memory.begin(), memory.end());
  ASSERT_NE(record, _mvk_patchbay.end());
  // The value follows four bytes of tag and four of length. Its bytes are in little-endian order.
  std::copy(value.begin(), value.end(), record + 8);
}

TEST(PatchbayTest, TheLoaderFindsRecordsByReversedTags) {
  EXPECT_EQ(MVK_patchbay_get<std::uint32_t>("XWQt"), 0u);
  patch("tQWX", {0x78, 0x56, 0x34, 0x12});
  EXPECT_EQ(MVK_patchbay_get<std::uint32_t>("XWQt"), 0x12345678u);
}

TEST(PatchbayTest, ValuesKeepToTheirOwnLengthAndTheReaders) {
  EXPECT_EQ(MVK_patchbay_get<std::uint64_t>("nCal"), 1u);  // one byte
  EXPECT_EQ(MVK_patchbay_get<std::uint64_t>("SOC_"), 0xffffffffu);
  // The value is cut to the reader's type: the low byte of 0x4000 is 0.
  EXPECT_EQ(MVK_patchbay_get<std::uint8_t>("GptS"), 0u);
  EXPECT_EQ(MVK_patchbay_get<std::uint16_t>("GptS"), 0x4000u);
  EXPECT_EQ(MVK_patchbay_get<std::uint32_t>("none"), 0u);
}

TEST(PatchbayTest, ABrokenLengthEndsTheSearchWithinTheBlock) {
  const auto kept = _mvk_patchbay;
  // Makes the first record's length huge. That record is still found, but the ones behind it are
  // not.
  _mvk_patchbay[4] = _mvk_patchbay[7] = 0xff;
  EXPECT_EQ(MVK_patchbay_get<std::uint64_t>("STKG"), 0xaffu);
  EXPECT_EQ(MVK_patchbay_get<std::uint32_t>("McRA"), 0u);
  _mvk_patchbay = kept;
}

}  // namespace
