/*
 * Checks that opening the SPI driver derives its timing register from a clock rate, with default
 * or given clocks.
 */
#include "sensfirm/kernel/drivers/MVK_spi.h"

#include "tests/sensfirm/KernelTest.h"

namespace {

using SpiTest = KernelTest;

TEST_F(SpiTest, TimingFollowsTheClock) {
  run([] {
    const auto timing = [] { return machine().bus.read(0x2'4A85'003C, 4); };
    EXPECT_EQ(MVK_dev_control(&_mvk_spi, MVK_DEV_INIT), MVK_ST_OK);
    EXPECT_EQ(timing(), 240000u);

    MVK_spi_clocks clocks{24'000'000, 48'000'000, 10'000};
    EXPECT_EQ(MVK_dev_control(&_mvk_spi, MVK_DEV_INIT, &clocks), MVK_ST_OK);
    // 48'000'000 * 10'000 / 1'000'000 is 480000: the second clock counts.
    EXPECT_EQ(timing(), 480000u);
  });
}

}  // namespace
