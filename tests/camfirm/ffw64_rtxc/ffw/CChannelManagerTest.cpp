/*
 * Checks how channel managers tell users of messages and how they ring the host's doorbell. Toward
 * the firmware, a ring from the host leads to the callback of the channel's registered user, who
 * then takes the messages. Toward the host, messages sent are counted by the doorbells they cause,
 * with and without a cadence. Work on the managers runs inside firmware, while scripts play the
 * host and let time pass.
 */
#include "camfirm/ffw64_rtxc/ffw/CChannelManager.h"

#include "tests/camfirm/BootedTest.h"

namespace {

class CChannelManagerTest : public BootedTest {
 protected:
  CChannelManagerTest() { boot(); }

  CChannelManager& manager(const char* name) { return *environment->ChannelManagerGet(name); }
  IOProcessorChannel* registerFor(const char* name, CChannelManager::Callback callback) {
    return manager(name).RegisterByIndex(environment->ChannelIndexGet(name), callback, this);
  }
  // Takes what came, as a user of the channel does.
  static void drain(void* test) {
    auto* self = static_cast<CChannelManagerTest*>(test);
    std::uint64_t address;
    std::uint32_t first, second;
    ++self->calls;
    while (IOProcessorChannelReceive(self->channel, &address, &first, &second) == 0) ++self->messages;
  }
  // Leaves the messages where they are, so that a later registration finds them still waiting.
  static void count(void* test) { ++static_cast<CChannelManagerTest*>(test)->calls; }

  std::uint32_t doorbells() { return host.chip.port.doorbellsHeard(3); }
  void send(int times) {
    firmware([=, this] {
      for (int i = 0; i < times; ++i) IOProcessorChannelSend(channel, 0x100'0000, 0, 0);
    });
  }

  IOProcessorChannel* channel = nullptr;
  int calls = 0;
  int messages = 0;
};

TEST_F(CChannelManagerTest, AUserHearsOfMessagesWhenTheHostRings) {
  firmware([this] { channel = registerFor("BUF_H2T", drain); });
  script("repeat 3\npost BUF_H2T 0x1000000 0 0\nend\nrun 1ms\n");
  EXPECT_EQ(calls, 0);
  // The second ring finds the channel already drained, and a ring without a message isn't passed
  // on.
  script("ring BUF_H2T\nrun 1ms\nring BUF_H2T\nrun 1ms\n");
  EXPECT_EQ(calls, 1);
  EXPECT_EQ(messages, 3);
  firmware([this] { manager("BUF_H2T").Unregister(channel); });
  script("post BUF_H2T 0x1000000 0 0\nring BUF_H2T\nrun 1ms\n");
  EXPECT_EQ(calls, 1);
}

TEST_F(CChannelManagerTest, AChannelHasOneUserWhoHearsOfWhatWaitsAlready) {
  script("post BUF_H2T 0x1000000 0 0\n");
  firmware([this] {
    channel = registerFor("BUF_H2T", count);
    // Registering calls the user right away for what had come before, without another ring.
    EXPECT_EQ(calls, 1);
    EXPECT_EQ(registerFor("BUF_H2T", count), nullptr);
    EXPECT_EQ(manager("BUF_H2T").RegisterByIndex(1, count, this), nullptr);
    manager("BUF_H2T").Unregister(channel);
    EXPECT_EQ(registerFor("BUF_H2T", count), channel);
    // The message was not taken, so the same channel announces it again to its next user.
    EXPECT_EQ(calls, 2);
  });
}

TEST_F(CChannelManagerTest, DoorbellsKeepTheCadence) {
  firmware([this] {
    channel = registerFor("BUF_T2H", nullptr);
    // The cadence is in microseconds: five messages within 20 ms are announced together by one
    // doorbell, and a period without messages rings none.
    EXPECT_EQ(manager("BUF_T2H").DoorBellCadenceSet(20'000), 0);
  });
  const std::uint32_t before = doorbells();
  send(5);
  EXPECT_EQ(doorbells(), before);
  script("run 25ms\n");
  EXPECT_EQ(doorbells(), before + 1);
  script("run 50ms\n");
  EXPECT_EQ(doorbells(), before + 1);

  send(1);
  // Turning the cadence off must not strand the message held back: it is announced at once, and
  // from then on each message rings for itself.
  firmware([this] { EXPECT_EQ(manager("BUF_T2H").DoorBellCadenceSet(0), 0); });
  EXPECT_EQ(doorbells(), before + 2);
  send(3);
  EXPECT_EQ(doorbells(), before + 5);
}

// Too long for the timer, or the timer is another group's: the host hears of every message, as without a cadence.
TEST_F(CChannelManagerTest, ARefusedCadenceHoldsNothingBack) {
  firmware([this] { channel = registerFor("BUF_T2H", nullptr); });
  const std::uint32_t before = doorbells();
  firmware([this] {
    EXPECT_EQ(manager("BUF_T2H").DoorBellCadenceSet(1'000'001), ~0);
    EXPECT_EQ(manager("BUF_T2H").DoorBellCadenceSet(0xffff'ffff), ~0);
    // A cadence on IO takes the timer, so the same value, fine in itself, is refused for BUF_T2H.
    EXPECT_EQ(manager("IO").DoorBellCadenceSet(1000), 0);
    EXPECT_EQ(manager("BUF_T2H").DoorBellCadenceSet(1000), ~0);
  });
  send(2);
  EXPECT_EQ(doorbells(), before + 2);
}

}  // namespace
