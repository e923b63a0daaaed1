#include "camfirm/common/controller/target/StartMask.h"

#include <gtest/gtest.h>

TEST(StartMaskTest, PlatformsChooseTheirChannels) {
  constexpr std::uint32_t kPrevious = 0x123;
  struct Case {
    std::uint32_t platform;
    std::uint32_t mask;
  };
  for (const auto& [platform, mask] :
       {Case{43, kPrevious}, Case{44, 5}, Case{46, kPrevious}, Case{83, 61}, Case{161, 7}, Case{166, kPrevious},
        Case{170, 13}, Case{174, 5}, Case{175, 63}, Case{183, 5}, Case{184, kPrevious}, Case{195, 15}, Case{196, 13},
        Case{197, kPrevious}})
    EXPECT_EQ(DefaultStartMask(platform, kPrevious), mask) << platform;
}
