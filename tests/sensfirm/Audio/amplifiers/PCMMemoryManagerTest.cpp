#include "sensfirm/Audio/amplifiers/PCMMemoryManager.h"

#include <gtest/gtest.h>

namespace {

TEST(PCMMemoryManager, RoundsUpTakesTheFirstFitAndJoinsOnlyWithTheBlockBefore) {
  std::uint8_t memory[512];
  PCMMemoryManager manager;
  ASSERT_EQ(manager.init(memory), VNX_ST_OK);
  const auto first = manager.allocate(1);
  const auto second = manager.allocate(130);
  EXPECT_EQ(second.data(), memory + 128);
  EXPECT_EQ(manager.getUsedBytes(), 128u + 132);
  EXPECT_TRUE(manager.allocate(253).empty());

  EXPECT_EQ(manager.free(first), VNX_ST_OK);
  EXPECT_EQ(manager.free(first), VNX_ST_NOT_PERMITTED);
  EXPECT_EQ(manager.free(second), VNX_ST_OK);
  EXPECT_EQ(manager.getFreeBytes(), sizeof memory);
  EXPECT_TRUE(manager.allocate(264).empty());
  EXPECT_EQ(manager.allocate(260).data(), memory);
}

}  // namespace
