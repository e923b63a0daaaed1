/*
 * Registers groups of counters with a connected host and checks what the host then finds in the
 * buffer it shares with the firmware. A group is described by a reporter and read through a
 * callback, which gives a single value, one value per channel, or a pair per channel. Values are
 * written when a group is added and again when the host asks for a refresh. The callbacks compute
 * from base, so changing it shows whether the host sees old or new values.
 */
#include "sensfirm/kernel/MVK_quarnreport.h"

#include <cstring>

#include "tests/sensfirm/ConnectedTest.h"

namespace {

constexpr std::uint64_t kId = MVK_long_tag("test");

std::uint64_t base = 10;
std::uint64_t readSimple(void* context) { return base + *static_cast<int*>(context); }
std::uint64_t readArray(void*, std::uint32_t channel) { return base + channel; }
std::uint64_t readState(void*, std::uint32_t channel, std::uint64_t* second) {
  *second = 2 * base;
  return base + channel;
}

class QuarnreportTest : public ConnectedTest {
 protected:
  // The name has 17 characters on purpose: the host later finds the first 16 of them.
  static MVK_quarnreporter reporter(std::uint32_t channels, const char* id = "test") {
    return {MVK_long_tag(id), "Seventeen letters", "sub", 2, 0x0100007900000000, channels, 0};
  }

  // "name:value,second " for each channel.
  static std::string channels(const char* id = "test") {
    std::string text;
    for (const auto& channel : host().counters.find(id).channels)
      text += channel.name + ':' + std::to_string(channel.value) + ',' + std::to_string(channel.second) + ' ';
    return text;
  }

  static void refresh() {
    host().counters.refresh();
    settle();
  }
};

TEST_F(QuarnreportTest, TheHostReadsCountersWhenItWants) {
  run([] {
    connect();
    int one = 1;
    MVK_quarnreporter simple = reporter(0, "simple"), state = reporter(2, "state"), array = reporter(3, "array");
    EXPECT_EQ(MVK_quarnreport_add_simple(&simple, readSimple, &one), MVK_ST_OK);
    EXPECT_EQ(MVK_quarnreport_add_state(&state, readState, nullptr), MVK_ST_OK);
    EXPECT_EQ(MVK_quarnreport_add_array(&array, readArray, nullptr), MVK_ST_OK);
    EXPECT_EQ(channels("simple"), ":11,0 ");
    EXPECT_EQ(channels("state"), ":10,20 :11,20 ");
    EXPECT_EQ(channels("array"), ":10,0 :11,0 :12,0 ");

    // What the host writes there doesn't decide what the firmware calls.
    const auto& buffer = host().counters.buffer;
    std::uint8_t* memory = host().memory.at(buffer.address, buffer.size);
    // A copy of the whole buffer, because the refresh below runs with every byte overwritten.
    // Putting it back afterwards lets the host's side find the groups again.
    const std::string before(reinterpret_cast<char*>(memory), buffer.size);
    std::memset(memory, 0xff, buffer.size);
    refresh();
    std::memcpy(memory, before.data(), before.size());

    base = 20;
    const std::uint32_t refreshed = host().counters.refreshed;
    constexpr std::uint32_t kHasty = 40;  // requests at once, more than a queue holds
    for (std::uint32_t i = 0; i < kHasty; ++i) host().counters.refresh();
    // None of the 40 requests may be dropped, though they don't fit into a queue together; the
    // count must rise by exactly 40.
    MVK_thread_sleep(10'000);
    EXPECT_EQ(host().counters.refreshed, refreshed + kHasty);
    // With base at 20 the simple counter gives 20 + 1, and each state channel has 2 * 20 as its
    // second value.
    EXPECT_EQ(channels("simple") + channels("state") + channels("array"), ":21,0 :20,40 :21,40 :20,0 :21,0 :22,0 ");
    const auto group = host().counters.find("simple");
    EXPECT_EQ(group.name, "Seventeen letter");
    EXPECT_EQ(group.subgroup, "sub");
    EXPECT_EQ(group.kind, 2u);
    EXPECT_EQ(group.unit, 0x0100007900000000u);
  });
}

TEST_F(QuarnreportTest, ChannelsHaveNames) {
  run([] {
    connect();
    const char* const names[] = {"ABCDEFGHIJ", "four", "five", "six"};
    MVK_quarnreporter array = reporter(5), simple = reporter(1, "simple");
    int one = 1;
    ASSERT_EQ(MVK_quarnreport_add_array(&array, readArray, nullptr), MVK_ST_OK);
    ASSERT_EQ(MVK_quarnreport_add_simple(&simple, readSimple, &one), MVK_ST_OK);
    EXPECT_FALSE(host().counters.find("test").namesChanged);
    // Four names from channel 3 on would reach channel 6, but the group ends at channel 4. The
    // last two names are dropped without an error, and a start at channel 6, beyond the end,
    // changes nothing.
    EXPECT_EQ(MVK_quarnreport_set_channel_names_from(kId, 3, 4, names), MVK_ST_OK);
    EXPECT_EQ(MVK_quarnreport_set_channel_names_from(kId, 6, 4, names), MVK_ST_OK);
    // A channel's name keeps 8 characters, so ABCDEFGHIJ becomes ABCDEFGH.
    EXPECT_EQ(channels(), ":10,0 :11,0 :12,0 ABCDEFGH:13,0 four:14,0 ");
    EXPECT_TRUE(host().counters.find("test").namesChanged);
    EXPECT_EQ(MVK_quarnreport_set_channel_name(kId + 1, 0, "x"), MVK_ST_NOT_FOUND);
    // A group added as simple has no names to set, even though its reporter asks for one channel.
    EXPECT_EQ(MVK_quarnreport_set_channel_name(simple.id, 0, "x"), MVK_ST_NOT_SUPPORTED);
  });
}

TEST_F(QuarnreportTest, RegistersOnlyWhatFits) {
  run([] {
    MVK_quarnreporter one = reporter(1), none = reporter(0), many = reporter(5000), some = reporter(100);
    // Before the host has connected there is no buffer to put a group into, and naming fails with
    // a different status than adding.
    EXPECT_EQ(MVK_quarnreport_add_array(&one, readArray, nullptr), MVK_ST_NOT_READY);
    EXPECT_EQ(MVK_quarnreport_set_channel_name(kId, 0, "x"), MVK_ST_NO_DEVICE);
    connect();
    // A state group needs more than one channel, an array at least one.
    EXPECT_EQ(MVK_quarnreport_add_state(&one, readState, nullptr), MVK_ST_BAD_ARGUMENT);
    EXPECT_EQ(MVK_quarnreport_add_array(&none, readArray, nullptr), MVK_ST_BAD_ARGUMENT);

    const std::size_t before = host().counters.groups().size();
    const auto& buffer = host().counters.buffer;
    const std::uint8_t* memory = host().memory.at(buffer.address, buffer.size);
    const std::vector<std::uint8_t> content(memory, memory + buffer.size);
    EXPECT_EQ(MVK_quarnreport_add_array(&many, readArray, nullptr), MVK_ST_NO_MEMORY);
    // A group that doesn't fit must leave no trace: the buffer is compared byte for byte with its
    // content before the attempt.
    EXPECT_TRUE(std::equal(content.begin(), content.end(), memory));
    MVK_status status;
    // The same reporter is added again and again until the buffer is full, so a repeated id is no
    // reason for refusal.
    while ((status = MVK_quarnreport_add_array(&some, readArray, nullptr)) == MVK_ST_OK) {
    }
    EXPECT_EQ(status, MVK_ST_NO_MEMORY);
    EXPECT_EQ(channels().substr(0, 6), ":10,0 ");

    restartSystem();
    EXPECT_EQ(channels(), "");
    // The restart drops the groups added here, and the number returns to that counted right after
    // connecting.
    EXPECT_EQ(host().counters.groups().size(), before);
  });
}

TEST_F(QuarnreportTest, SleepsWithRetentionKeepGroupsAndHoldUpNewOnes) {
  run([] {
    connect();
    MVK_quarnreporter before = reporter(1, "before"), after = reporter(1, "after");
    ASSERT_EQ(MVK_quarnreport_add_array(&before, readArray, nullptr), MVK_ST_OK);
    host().management.requestState(Management::kRetention);
    KernelTest::after(20'000, [] { host().counters.refresh(); });  // too early: the endpoint is closed
    powerCycleAfter(50'000);
    // Asks for 10'000 microseconds but returns only when power is back at 50'000. The group is
    // then added while the host is still away, and the call has to wait for it instead of failing.
    MVK_thread_sleep(10'000);  // ends with the sleep, before the host is back
    EXPECT_EQ(MVK_quarnreport_add_array(&after, readArray, nullptr), MVK_ST_OK);
    EXPECT_EQ(MVK_power_resume_count(), 1u);
    EXPECT_EQ(channels("before") + channels("after"), ":10,0 :10,0 ");
    const std::uint32_t refreshed = host().counters.refreshed;
    refresh();
    // Exactly one more: the request made during the sleep isn't answered late on top of this one.
    EXPECT_EQ(host().counters.refreshed, refreshed + 1);
  });
}

TEST_F(QuarnreportTest, AHostThatGivesUselessMemoryGetsNoCounters) {
  run([] {
    host().counters.onRequest = [](std::uint64_t size) { host().counters.give({0x4000'0010, size}); };
    connect();
    refresh();
    // Neither a refresh nor a ready message may reach the host as long as there is no usable
    // buffer.
    EXPECT_EQ(host().counters.refreshed + host().counters.ready, 0u);
    MVK_quarnreporter array = reporter(1);
    EXPECT_EQ(MVK_quarnreport_add_array(&array, readArray, nullptr), MVK_ST_NOT_READY);

    host().counters.onRequest = nullptr;
    // Without the callback the host gives proper memory again, and the restart makes the firmware
    // ask for it anew.
    restartSystem();
    EXPECT_EQ(MVK_quarnreport_add_array(&array, readArray, nullptr), MVK_ST_OK);
    EXPECT_EQ(channels(), ":10,0 ");
  });
}

}  // namespace
