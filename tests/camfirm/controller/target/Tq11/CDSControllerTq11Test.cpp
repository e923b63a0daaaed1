/*
 * Takes a controller with four channels through its whole life: creation, setup, start and stop of
 * each channel, teardown and deletion. Unlike the tests built on a ready controller, it checks the
 * result of each teardown step.
 */
#include "camfirm/controller/target/Tq11/CDSControllerTq11.h"

#include "tests/camfirm/common/controller/target/PoolManagerTest.h"

namespace {

class CDSControllerTq11Test : public PoolManagerTest {};

// From power-on to power-off, twice, and nothing is left.
TEST_F(CDSControllerTq11Test, Lifecycle) {
  inTask([this] {
    constexpr std::uint32_t kAll = 0xf;
    // The second pass builds a new controller on the same pools, so it has to get by with whatever
    // the first one left behind.
    for (int i = 0; i < 2; ++i) {
      CDSControllerBase* controller =
          CDSControllerTq11::ControllerCreate("MSC", nullptr, 45, true, pools, 4, false, false);
      for (std::uint64_t channel = 0; channel < 4; ++channel) controller->HardwareSetup(channel);
      EXPECT_EQ(controller->Setup(kAll), 0);
      // One channel is completely torn down before the next is set up, so that its memory can be
      // used again.
      for (std::uint64_t channel = 0; channel < 4; ++channel) {
        EXPECT_EQ(controller->ChannelSetup(channel), 0);
        EXPECT_EQ(controller->ChannelReset(channel, 0), 0);
        EXPECT_EQ(controller->ChannelStart(channel), 0);
        EXPECT_EQ(controller->ChannelStop(channel, false), 0);
        EXPECT_EQ(controller->ChannelTearDown(channel), 0);  // without the host's extra heap four channels don't fit
      }
      EXPECT_EQ(controller->TearDown(kAll), 0);
      controller->Reset();
      delete controller;
    }
  });
}

}  // namespace
