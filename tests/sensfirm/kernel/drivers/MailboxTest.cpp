/*
 * Checks both directions of the mailbox driver against the modelled host, which outside() returns.
 * What the host sends is read through _mvk_inbox, and what goes out through _mvk_outbox is read
 * with outside().receive(). openDevices stops the host from reading by itself, so the outgoing
 * queue stays full until a test takes something out. send marks its entries with endpoint 7, which
 * the tests look for on the other side.
 */
#include "sensfirm/kernel/drivers/MVK_mailbox.h"

#include "sensfirm/kernel/MVK_power_handlers.h"
#include "sensfirm/kernel/MVK_thread.h"
#include "sensfirm/kernel/MVK_timeout.h"
#include "tests/sensfirm/KernelTest.h"

namespace {

using senshost::Mailbox;

class MailboxTest : public KernelTest {
 protected:
  static Mailbox& outside() { return host().chip.mailbox; }

  void openDevices() override {
    KernelTest::openDevices();
    for (MVK_mailbox_device* device : {&_mvk_inbox, &_mvk_outbox}) {
      ASSERT_EQ(MVK_dev_control(device, MVK_DEV_INIT), MVK_ST_OK);
      MVK_dev_control(device, MVK_MAILBOX_ENABLE, 1);
    }
    outside().onEntry = nullptr;  // the host doesn't read by itself
  }

  static MVK_status send(std::uint64_t payload, std::uint32_t timeout) {
    const MVK_mailbox_entry entry{payload, 7, 0};
    return MVK_dev_call(&_mvk_outbox, MVK_MAILBOX_SEND, &entry, timeout);
  }
  // Leaves the queue full with payloads from 0 to kCapacity - 1. The timeout of 0 makes an entry
  // without room fail at once.
  static void fill() {
    for (std::size_t i = 0; i < Mailbox::kCapacity; ++i) EXPECT_EQ(send(i, 0), MVK_ST_OK);
  }
  static std::uint32_t control(MVK_mailbox_device& device, MVK_mailbox_register which) {
    std::uint32_t value = 0;
    EXPECT_EQ(MVK_dev_control(&device, MVK_MAILBOX_READ_REGISTER, which, &value), MVK_ST_OK);
    return value;
  }
};

TEST_F(MailboxTest, ReadsInBatches) {
  run([] {
    for (std::uint64_t i = 0; i < 10; ++i) outside().send({i, 3});
    MVK_mailbox_entry entries[8];
    struct {
      std::uint32_t room;
      MVK_status status;
      std::uint32_t count;
    } const cases[] = {{0, MVK_ST_FULL, 0}, {8, MVK_MAILBOX_MORE, 8}, {8, MVK_ST_OK, 2}, {8, MVK_ST_NO_MEMORY, 0}};
    std::uint64_t next = 0;
    for (const auto& row : cases) {
      // count goes in as the room in entries and comes out as the number read. Ten entries thus
      // give 8 with more to come, then 2, then none; a room of 0 takes nothing.
      std::uint32_t count = row.room;
      EXPECT_EQ(MVK_dev_call(&_mvk_inbox, MVK_MAILBOX_RECEIVE_BATCH, entries, &count), row.status);
      ASSERT_EQ(count, row.count);
      for (std::uint32_t i = 0; i < count; ++i) {
        EXPECT_EQ(entries[i].payload, next++);
        EXPECT_EQ(entries[i].endpoint, 3u);
      }
    }
  });
}

TEST_F(MailboxTest, WaitsForRoomAsLongAsItIsTold) {
  run([] {
    fill();
    EXPECT_EQ(send(16, 0), MVK_ST_FULL);
    std::uint64_t start = microseconds();
    EXPECT_EQ(send(16, 100), MVK_ST_TIMED_OUT);
    EXPECT_NEAR(microseconds() - start, 100, 20);

    // Takes out payload 0 while the send below is waiting, and that one free place lets it finish.
    after(300, [] { EXPECT_EQ(outside().receive(), (Mailbox::Entry{0, 7})); });
    start = microseconds();
    EXPECT_EQ(send(16, MVK_timeout::kForever), MVK_ST_OK);
    EXPECT_NEAR(microseconds() - start, 300, 20);
    for (std::uint64_t i = 1; i <= 16; ++i) EXPECT_EQ(outside().receive(), (Mailbox::Entry{i, 7}));
  });
}

TEST_F(MailboxTest, OneReadLetsEveryWaitingSenderOn) {
  run([] {
    fill();
    for (std::uint32_t priority = 20; priority < 24; ++priority)
      spawn(priority, [] { EXPECT_EQ(send(99, MVK_timeout::kForever), MVK_ST_OK); });
    // The senders may not get in before this loop ends, or it would take their entries and the
    // four reads below would fail.
    while (outside().receive()) {
    }
    MVK_thread_sleep(100);
    for (int i = 0; i < 4; ++i) EXPECT_EQ(outside().receive(), (Mailbox::Entry{99, 7}));
  });
}

TEST_F(MailboxTest, ForgetsWhatIsQueued) {
  run([] {
    for (const std::uint32_t enabled : {0, 1}) {
      MVK_dev_control(&_mvk_inbox, MVK_MAILBOX_ENABLE, enabled);
      outside().send({1, 1});
      outside().send({2, 1});
      MVK_dev_control(&_mvk_inbox, MVK_MAILBOX_DRAIN);
      constexpr std::uint32_t kEmpty = 1u << 17;
      // Draining leaves bit 17 and the enable bit as it was: 0x20000 when disabled, 0x20001 when
      // enabled.
      EXPECT_EQ(control(_mvk_inbox, MVK_MAILBOX_CONTROL), kEmpty | enabled);
    }
  });
}

TEST_F(MailboxTest, StopsWhenTheHostOverfillsIt) {
  runToPanic("Mbox:overflow", [] {
    // Sends one entry more than the queue holds, as i runs up to kCapacity itself.
    for (std::size_t i = 0; i <= Mailbox::kCapacity; ++i) outside().send({i, 3});
    MVK_thread_sleep(10);
  });
}

TEST_F(MailboxTest, TheHostsRegistersSurviveDeepSleep) {
  run([] {
    struct {
      std::uint32_t state;
      bool heard;
    } const cases[] = {{MVK_POWER_RETENTION_8, true}, {MVK_POWER_IDLE, false}};
    for (const auto& row : cases) {
      outside().listen();
      // Going down to the retention state and back restores the host's setting, though it is
      // cleared in between. With MVK_POWER_IDLE it stays cleared and the host hears nothing.
      _mvk_power_tell(&_mvk_system_handlers, MVK_POWER_ON, row.state);
      EXPECT_EQ(MVK_dev_control(&_mvk_outbox, MVK_MAILBOX_NOTIFY_HOST, 0), MVK_ST_OK);  // as if they were lost
      _mvk_power_tell(&_mvk_system_handlers, row.state, MVK_POWER_ON);
      bool heard = false;
      outside().onEntry = [&] { heard = true; };
      send(1, 0);
      // The lambda refers to this round's heard, so it has to go before heard does.
      outside().onEntry = nullptr;
      EXPECT_EQ(heard, row.heard) << row.state;
    }
    std::uint32_t mask = 1;
    // mask starts as 1, so the 0 shows that the call writes a result even when it fails.
    EXPECT_EQ(MVK_dev_control(&_mvk_inbox, MVK_MAILBOX_READ_REGISTER, MVK_MAILBOX_HOST_MASK, &mask), MVK_ST_NO_DEVICE);
    EXPECT_EQ(mask, 0u);
  });
}

TEST_F(MailboxTest, KnowsMailboxesWithSeveralQueues) {
  run([] {
    constexpr std::uint64_t kBase = 0x3'0000'0000;
    constexpr std::uint64_t kDoorbell = 0x3'1000'0000;
    constexpr std::uint32_t kEmpty = 1u << 17;
    struct {
      bool separate_windows;
      std::uint64_t control;
      std::uint32_t mask;
    } const cases[] = {{false, kBase + 0x114, 0x500000}, {true, kBase + 0xC108, 0}};
    for (const auto& row : cases) {
      auto* device = new MVK_mailbox_device{{_mvk_inbox.methods, kBase, 0, 0},
                                            {.inbound = true,
                                             .fifo_index = 2,
                                             .separate_windows = row.separate_windows,
                                             .remote_doorbell = kDoorbell,
                                             .doorbell_bit = 5}};
      // The control register has to say empty before the receive below. The other two start at 0,
      // so that each round shows its own writes.
      machine().bus.write(row.control, 4, kEmpty);
      machine().bus.write(kBase + 0x100, 4, 0);
      machine().bus.write(kDoorbell, 4, 0);
      EXPECT_EQ(MVK_dev_control(device, MVK_DEV_INIT), MVK_ST_OK);
      EXPECT_EQ(machine().bus.read(kBase + 0x100, 4), row.mask);
      MVK_mailbox_entry entry;
      EXPECT_EQ(MVK_dev_call(device, MVK_MAILBOX_RECEIVE, &entry), MVK_ST_NO_MEMORY);
      // Finding the queue empty rings the remote doorbell with bit 5, which is 0x20.
      EXPECT_EQ(machine().bus.read(kDoorbell, 4), 1u << 5);
    }
  });
}

}  // namespace
