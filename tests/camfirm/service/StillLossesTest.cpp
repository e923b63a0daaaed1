#include "camfirm/service/StillLosses.h"

#include <gtest/gtest.h>

#include <memory>

#include "camfirm/bases/sMetaData.h"

namespace {

std::unique_ptr<sMetaData> still(std::uint8_t channel, std::uint32_t tag) {
  auto meta = std::make_unique<sMetaData>();
  meta->chIndex = channel;
  meta->syncTag = tag;
  meta->syncTag = meta->SyncWordWith(2);
  return meta;
}

TEST(StillLossesTest, ALossReachesOnlyItsPartnerAndEndsWithTheSet) {
  const auto wide = still(0, 5), tele = still(1, 5), colour = still(2, 5), next = still(1, 6);
  EXPECT_EQ(StillLosses::StillsLeft(*tele), 2u);
  StillLosses::Add(*wide);
  EXPECT_EQ(StillLosses::StillsLeft(*tele), 1u);
  EXPECT_EQ(StillLosses::StillsLeft(*wide), 1u);  // If it comes after all, it goes alone.
  EXPECT_EQ(StillLosses::StillsLeft(*colour), 2u);
  EXPECT_EQ(StillLosses::StillsLeft(*next), 2u);
  StillLosses::SetBegin(*tele);  // The count of frames has begun anew.
  EXPECT_EQ(StillLosses::StillsLeft(*tele), 2u);

  StillLosses::AddOthers(*tele);
  EXPECT_TRUE(StillLosses::IsLost(*wide));
  EXPECT_FALSE(StillLosses::IsLost(*tele));
  EXPECT_EQ(StillLosses::StillsLeft(*tele), 1u);
  StillLosses::SetBegin(*tele);
}

}  // namespace
