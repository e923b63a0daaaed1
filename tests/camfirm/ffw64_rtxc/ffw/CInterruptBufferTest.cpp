/*
 * Fills a buffer of 100 records, overflows it by one and drains it, three times over, so that
 * later rounds start from where the earlier ones left off.
 */
#include "camfirm/ffw64_rtxc/ffw/CInterruptBuffer.h"

#include "tests/camfirm/KernelTest.h"

namespace {

class CInterruptBufferTest : public KernelTest {};

TEST_F(CInterruptBufferTest, KeepsTheOldestWhenFull) {
  CInterruptBuffer buffer("events", nullptr, 100);
  CInterruptBuffer::Record record{};
  EXPECT_FALSE(buffer.Read(&record));
  for (std::uint32_t round = 0; round < 3; ++round) {
    for (std::uint32_t i = 0; i < 100; ++i) EXPECT_TRUE(buffer.Write({.source = i, .causes = round, .value = 7}));
    // The error code outlasts the drain: 0 before the first overflow, 1 from then on.
    EXPECT_EQ(buffer.ErrorCode(), round ? 1u : 0u);
    EXPECT_FALSE(buffer.Write({.source = 100, .causes = round, .value = 7}));
    EXPECT_EQ(buffer.ErrorCode(), 1u);
    for (std::uint32_t i = 0; i < 100; ++i) {
      ASSERT_TRUE(buffer.Read(&record));
      EXPECT_EQ(record.source, i);
      EXPECT_EQ(record.causes, round);
    }
    EXPECT_FALSE(buffer.Read(&record));
  }
}

}  // namespace
