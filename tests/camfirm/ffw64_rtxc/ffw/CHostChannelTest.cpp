#include "camfirm/ffw64_rtxc/ffw/CHostChannel.h"

#include <gtest/gtest.h>

namespace {

TEST(CHostChannelTest, CarriesNothingWithoutAManager) {
  CHostChannel channel{nullptr, 0};
  channel.Register(0);
  CHostChannel::Message message{};
  EXPECT_EQ(channel.Entries(), 0);
  EXPECT_FALSE(channel.Send(message));
  EXPECT_FALSE(channel.Receive(&message));
  channel.Unregister();
}

}  // namespace
