/*
 * Checks how log entries get from the firmware to the host's buffer and what becomes of them when
 * the host is slow, asleep or gives bad memory. Entries go into the firmware's own store first and
 * move on to a ring in the host's buffer, where a place is free again once the host has read it.
 * By default the simulated host reads at once and texts() collects the result; holdEntries() makes
 * it wait until a test calls read(). Writers that find no room either wait or lose their entry,
 * depending on where they run.
 */
#include "sensfirm/kernel/MVK_syslog.h"

#include "sensfirm/kernel/MVK_syslog_device.h"
#include "sensfirm/kernel/MVK_timer.h"
#include "tests/sensfirm/ConnectedTest.h"

namespace {

constexpr std::uint32_t kLevel = 5;
constexpr std::uint32_t kSleeps = 0x1;  // deep enough to lose the host's buffers

class SyslogTest : public ConnectedTest {
 protected:
  static void write(int number, std::uint32_t level = kLevel) { MVK_syslog(level, "file", 1, "%d", number); }

  // What the host has read, as "1 2 3 ".
  static std::string texts() {
    settle();
    std::string texts;
    for (const auto& entry : host().log.entries) texts += entry.text + ' ';
    host().log.entries.clear();
    return texts;
  }

  // From here on the host leaves entries where they are.
  static std::vector<std::uint32_t>& holdEntries() {
    static std::vector<std::uint32_t> held;
    host().log.onEntry = [](std::uint32_t place) { held.push_back(place); };
    return held;
  }
};

TEST_F(SyslogTest, TheHostSeesLevelSourceAndText) {
  run([] {
    connect();
    const std::string tooLong(100, 'x');
    MVK_syslog(3, "syslog.c", 231, "%s %x", "failed:", 0xe00002c2);
    MVK_syslog(4, "nineteen_characters", 1234, "%s", tooLong.c_str());
    MVK_syslog_control(MVK_SYSLOG_DRAIN, 0);
    const auto& entries = host().log.entries;
    ASSERT_EQ(entries.size(), 2u);
    EXPECT_EQ(entries[0].level, 3u);
    EXPECT_EQ(entries[0].source, "syslog.c:231");
    EXPECT_EQ(entries[0].text, "failed: e00002c2");
    // The entry that had to be cut carries its level 4 with the top bit set.
    EXPECT_EQ(entries[1].level, 0x80000004);
    // A long source loses its beginning, which keeps the line number; a long text loses its end
    // after 79 characters.
    EXPECT_EQ(entries[1].source, "ineteen_characters:1234");
    EXPECT_EQ(entries[1].text, tooLong.substr(0, 79));
  });
}

TEST_F(SyslogTest, EntriesWaitWhileTheHostIsAway) {
  run([] {
    for (int i = 1; i <= 9; ++i) write(i);  // there is room for 7
    connect();
    // Without a host the newest entries are lost, here 8 and 9, and the older ones are kept.
    EXPECT_EQ(texts(), "1 2 3 4 5 6 7 ");

    for (const std::uint32_t state : {Management::kRetention, kSleeps}) {
      const std::uint64_t buffer = host().log.buffer.address;
      setHostState(state);
      write(10);
      write(11);
      EXPECT_EQ(texts(), "");
      setHostState(Management::kAwake);
      write(12);
      EXPECT_EQ(texts(), "10 11 12 ");
      // Retention keeps the buffer, while after the deeper sleep the host provides another.
      // Entries 10 and 11 must arrive either way.
      EXPECT_EQ(host().log.buffer.address == buffer, state == Management::kRetention);
    }
    restartSystem();
    write(13);
    EXPECT_EQ(texts(), "13 ");
  });
}

TEST_F(SyslogTest, AHostMayWakeBeforeTheSystemIsUpAgain) {
  run([] {
    connect();
    host().management.requestState(0x10);
    setHostState(Management::kRetention);
    setHostState(Management::kAwake);
    write(1);
    // The host is awake again but the system's own state is still the lower one, so the entry
    // waits until that is raised too.
    EXPECT_EQ(texts(), "");
    host().management.requestState(Management::kAwake);
    EXPECT_EQ(texts(), "1 ");
  });
}

TEST_F(SyslogTest, EntriesOutlastADeepSleep) {
  run([] {
    connect();
    setHostState(Management::kRetention);
    write(1);
    host().management.requestState(Management::kRetention);
    powerCycleAfter(50'000);
    MVK_thread_sleep(60'000);
    EXPECT_EQ(MVK_power_resume_count(), 1u);
    write(2);
    setHostState(Management::kAwake);
    EXPECT_EQ(texts(), "1 2 ");
  });
}

TEST_F(SyslogTest, WhoeverWaitsForTheHostToReadIsNotForgottenWhenTheRingStartsAnew) {
  run([] {
    connect();
    holdEntries();
    write(1);
    bool drained = false;
    spawn(10, [&] {
      MVK_syslog_control(MVK_SYSLOG_DRAIN, 0);
      drained = true;
    });
    settle();
    EXPECT_FALSE(drained);
    host().log.read(0);
    for (const std::uint32_t state : {kSleeps, Management::kAwake}) {
      host().management.setState(state);
      // Spins instead of sleeping, so the host's changes are handled while the thread that waits
      // for the drain can't look in between. It must still learn that its entry was read, though
      // the ring has started over.
      MVK_delay_us(1000);  // the waiting thread doesn't get to run
    }
    settle();
    EXPECT_TRUE(drained);
  });
}

TEST_F(SyslogTest, ThreadsWaitForRoomAndOthersLoseTheirEntry) {
  run([] {
    connect();
    auto& held = holdEntries();
    for (int i = 1; i <= 15; ++i) write(i);
    settle();
    EXPECT_EQ(held.size(), 15u);
    write(16, kLevel | MVK_SYSLOG_NO_WAIT);
    // An interrupt can't wait, so this entry is dropped like the one marked not to wait; the host
    // still holds 15.
    interruptAfter(10, [] { write(17); });
    settle();
    EXPECT_EQ(held.size(), 15u);

    // Out of order: only the first entry makes room.
    after(100, [] { host().log.read(1); });
    after(200, [] { host().log.read(0); });
    const std::uint64_t start = microseconds();
    write(18);
    // Reading place 1 after 100 microseconds frees nothing while place 0 is still held. The writer
    // goes on at 200.
    EXPECT_NEAR(microseconds() - start, 200, 50);
    settle();
    EXPECT_EQ(held.size(), 16u);
    EXPECT_EQ(held.back(), 15u);
  });
}

TEST_F(SyslogTest, TheHostsOwnMessagesNeverWaitForTheHost) {
  run([] {
    connect();
    const auto& held = holdEntries();
    for (int i = 1; i <= 15; ++i) write(i);
    // The entry about this command comes from the thread that also handles the host's reads. If it
    // waited for room, the reads that make room would never be handled, so it is dropped, and the
    // host's texts below lack it.
    host().messages.send(MVK_ENDPOINT_SYSLOG, std::uint64_t{3} << 54);  // unknown, which is logged
    settle();
    host().log.onEntry = nullptr;
    for (const std::uint32_t place : held) host().log.read(place);
    write(16);
    EXPECT_EQ(texts(), "1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16 ");

    host().messages.send(MVK_ENDPOINT_SYSLOG, std::uint64_t{3} << 54);
    EXPECT_EQ(texts(), "syslogd: Unknown command received: 3 ");
  });
}

TEST_F(SyslogTest, AMessageFromWithinTheLogIsLost) {
  run([] {
    connect();
    interruptAfter(1, [] { write(1); });
    MVK_lock_acquire(&_mvk_syslog.lock);
    // The thread holds the log's lock itself here, so waiting for it would never end. The
    // interrupt meets the same lock, and both entries are lost.
    write(2);
    MVK_thread_sleep(10);
    MVK_lock_release(&_mvk_syslog.lock);
    write(3);
    EXPECT_EQ(texts(), "3 ");
  });
}

TEST_F(SyslogTest, PlacesThatTheHostDoesNotHoldAreIgnored) {
  run([] {
    connect();
    write(1);
    EXPECT_EQ(texts(), "1 ");
    holdEntries();
    write(2);
    settle();
    // Place 0 was read before, 2 and 15 hold nothing yet, and the others lie outside the ring.
    // None may move the read index, which would free place 1 while the host still holds it.
    for (const std::uint64_t place : {0u, 2u, 15u, 16u, 0x80000001u, 0xffffffffu})
      host().messages.send(MVK_ENDPOINT_SYSLOG, std::uint64_t{1} << 54 | place);
    settle();
    EXPECT_EQ(_mvk_syslog.remote_db.read, 1u);
    EXPECT_EQ(_mvk_syslog.remote_db.written, 2u);
    host().log.read(1);
    EXPECT_EQ(texts(), "2 ");
    EXPECT_EQ(_mvk_syslog.remote_db.read, 2u);
  });
}

TEST_F(SyslogTest, AHostThatGivesUselessMemoryGetsTheLogWithTheNextBuffer) {
  run([] {
    host().log.onRequest = [](std::uint64_t size) { host().log.give({0x4000'0010, size}); };
    write(1);
    connect();
    write(2);
    EXPECT_EQ(texts(), "");
    host().log.give({host().memory.allocate(4096, 4096), 4096});
    EXPECT_EQ(texts(), "1 2 ");
    const std::uint64_t used = host().log.buffer.address;
    // A buffer is already in use, so this one must be ignored. The host's side has noted the new
    // address, which is why the old one is put back before the next read.
    host().log.give({host().memory.allocate(4096, 4096), 4096});  // one too many
    settle();
    host().log.buffer.address = used;
    write(3);
    EXPECT_EQ(texts(), "3 ");
  });
}

TEST_F(SyslogTest, ABufferMayComeBeforeTheHostIsBack) {
  run([] {
    host().log.onRequest = [](std::uint64_t size) { host().log.give({0x4000'0010, size}); };
    connect();
    write(1);
    host().management.requestState(Management::kRetention);
    // Arrives while the firmware is in its deep sleep; the entry written before must reach this
    // buffer once the power is back.
    after(20'000, [] { host().log.give({host().memory.allocate(4096, 4096), 4096}); });
    powerCycleAfter(50'000);
    MVK_thread_sleep(60'000);
    EXPECT_EQ(MVK_power_resume_count(), 1u);
    EXPECT_EQ(texts(), "1 ");
  });
}

TEST_F(SyslogTest, SeverityZeroStopsTheKernel) {
  // As in the usual syslog coding, the low three bits are the severity: 8 is severity 0 with 1
  // above it. The panic text is the formatted message.
  runToPanic("fatal 7", [] { MVK_syslog(8, "file", 1, "fatal %d", 7); });
}

}  // namespace
