/*
 * Lets the processor sleep once for 10'000 microseconds and checks that the counters the kernel
 * registers by itself report that sleep to the host.
 */
#include "sensfirm/kernel/MVK_statistics.h"

#include "tests/sensfirm/ConnectedTest.h"

namespace {

using StatisticsTest = ConnectedTest;

TEST_F(StatisticsTest, TellTheHostHowLongTheProcessorSlept) {
  run([] {
    connect();
    MVK_power_keep_awake(false);
    MVK_thread_sleep(10'000);
    // Keeps the processor up from here on, so that the refresh and the wait for it add no second
    // sleep to the counts.
    MVK_power_keep_awake(true);
    host().counters.refresh();
    settle();

    const auto states = host().counters.find("MVOnOfft").channels;
    ASSERT_EQ(states.size(), 2u);
    EXPECT_EQ(states[0].name + states[1].name, "OFFON");
    EXPECT_NEAR(states[0].value, 10'000, 500);
    EXPECT_EQ(states[0].second, 1u);
    EXPECT_LT(states[1].value, 5'000u);
    EXPECT_EQ(host().counters.find("MVSlpCnt").channels.at(0).value, 1u);
    EXPECT_GT(host().counters.find("MVDutyCl").channels.at(0).value, 0u);
    EXPECT_LT(host().counters.find("MVDutyCl").channels.at(0).value, 50u);
  });
}

}  // namespace
