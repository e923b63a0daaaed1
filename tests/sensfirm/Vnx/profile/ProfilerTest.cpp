#include "sensfirm/Vnx/profile/Profiler.h"

#include "sensfirm/Vnx/profile/SmartCoverProfiler.h"
#include "sensfirm/Vnx/profile/Vnx_profile_event.h"
#include "sensfirm/Vnx/profile/WakeProfiler.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "tests/sensfirm/Vnx/profile/ProfileTest.h"

namespace {

class ProfilerTest : public ProfileTest {};

template <typename T>
T content(const ProfileRecord& record) {
  T value;
  std::memcpy(&value, record.payload, sizeof value);
  return value;
}

TEST_F(ProfilerTest, RecordsWhatIsEnabled) {
  runProfile([](Profile& profile) {
    Profiler::logEvent(Profiler::kLinks, 2, 8, 1);  // without such a profiler
    Profiler links(&profile.service, Profiler::kLinks, 3);
    profile.start();
    profile.configure({{6, 0, Entry::kClearAll, 0, {}}, {6, 2, Entry::kSet, 0x1ff, {}}});
    Profiler::logEvent(Profiler::kLinks, 2, 8, 11, 12, 13, 14, 15);
    Profiler::logEvent(Profiler::kLinks, 2, 9, 0);
    Profiler::logEvent(Profiler::kLinks, 1, 8, 0);
    Profiler::logEvent(Profiler::kLinks, 3, 0, 0);
    const auto records = profile.take();
    ASSERT_EQ(records.size(), 1u);
    EXPECT_EQ(records[0].event, 0x06020803u);
    EXPECT_EQ((content<std::array<std::uint32_t, 8>>(records[0])),
              (std::array<std::uint32_t, 8>{11, 8, 12, 13, 14, 15, 0, 0}));
  });
}

TEST_F(ProfilerTest, DataComeInChunks) {
  struct Chunk {
    std::uint16_t tag, total, length, offset;
    char data[24];
  };
  runProfile([](Profile& profile) {
    Profiler links(&profile.service, Profiler::kLinks, 3);
    profile.start();
    const std::string data(50, 'd');
    for (const auto& [length, chunks] :
         {std::pair<std::size_t, std::vector<std::uint16_t>>{50, {24, 24, 2}}, {48, {24, 24}}, {0, {0}}}) {
      Profiler::logData(Profiler::kLinks, 1, 3, 9, data.data(), length);
      std::vector<std::uint16_t> lengths;
      std::string received;
      for (const ProfileRecord& record : profile.take()) {
        const auto chunk = content<Chunk>(record);
        EXPECT_EQ(record.event, 0x06010301u);
        EXPECT_EQ(chunk.tag, 9);
        EXPECT_EQ(chunk.total, length);
        EXPECT_EQ(chunk.offset, received.size());
        lengths.push_back(chunk.length);
        received.append(chunk.data, chunk.length);
      }
      EXPECT_EQ(lengths, chunks);
      EXPECT_EQ(received, data.substr(0, length));
    }
  });
}

TEST_F(ProfilerTest, DescribesItsItems) {
  runProfile([](Profile& profile) {
    Profiler links(&profile.service, Profiler::kLinks, 3);
    profile.start();
    Entry entries[3];
    std::uint32_t count = 0;
    EXPECT_EQ(links.describe(std::span(entries).first(2), &count), VNX_ST_NO_MEMORY);
    EXPECT_EQ(count, 2u);
    profile.configure({{6, 1, Entry::kClear, 0, {}}});
    EXPECT_EQ(links.describe(entries, &count), VNX_ST_OK);
    ASSERT_EQ(count, 2u);
    EXPECT_EQ(std::uint32_t{entries[1].item}, 2u);
    EXPECT_EQ(std::uint32_t{entries[1].value}, 0x1ffu);
  });
}

TEST_F(ProfilerTest, AChangeThatFailsIsUndone) {
  struct Stubborn : Profiler {
    using Profiler::Profiler;
    VnxStatus apply(const Entry& entry) override { return entry.value == 7 ? VNX_ST_BUSY : VNX_ST_OK; }
  };
  runProfile([](Profile& profile) {
    Stubborn profiler(&profile.service, Profiler::kLinks, 3);
    profile.start();
    for (const Entry::Operation operation : {Entry::kSet, Entry::kClear, Entry::kClearAll}) {
      EXPECT_EQ(profile.configure({{6, 0, operation, 7, {}}}), VNX_ST_BUSY);
      EXPECT_TRUE(profiler.isEnabled(0, 8));
    }
  });
}

TEST_F(ProfilerTest, TheMotionLibraryNamesItsEventsWithACode) {
  runProfile([](Profile& profile) {
    Profiler motion(&profile.service, Profiler::kMotion, 8);
    profile.start();
    Vnx_profile_event(VNX_PROFILE_LEVEL, 0x0702, 1234, {5, 6});
    Vnx_profile_event(VNX_PROFILE_LEVEL, 0x0802, 0, {5});
    Vnx_profile_event(VNX_PROFILE_LEVEL, 0x0704, 0, {5});
    Vnx_profile_event(6, 0x0702, 0, {5});
    const auto records = profile.take();
    ASSERT_EQ(records.size(), 1u);
    EXPECT_EQ(records[0].event, 0x0c020703u);
    EXPECT_EQ(records[0].time, 1234u);
    EXPECT_EQ(content<std::uint64_t>(records[0]), 0x6'0000'0005u);
  });
}

TEST_F(ProfilerTest, CountsWhatWakesTheHost) {
  runProfile([](Profile& profile) {
    WakeProfiler wakes(&profile.service);
    profile.start();
    profile.configure({{10, 0, Entry::kSet, 1, {}}});
    for (const std::uint32_t index : {2, 33, 2, 34}) wakes.noteHostWake(index, &profile.endpoint);
    EXPECT_TRUE(profile.takeEvents().empty());
    profile.configure({{10, 0, Entry::kSet, 2, {}}});
    wakes.noteHostWake(2, &profile.endpoint);
    EXPECT_EQ(profile.takeEvents(), Events{0x0a00010d});

    std::uint32_t counts[40];
    const auto read = [&](std::uint32_t word, std::uint32_t room) {
      const std::uint32_t input[] = {10, word};
      const VnxStatus status = Vnx_service_command(&profile.row, 0x20, input, sizeof input, counts, &room);
      return std::pair(status, room);
    };
    EXPECT_EQ(read(0, sizeof counts), std::pair(VNX_ST_OK, 34u * 4));
    EXPECT_EQ(counts[2], 2u);
    EXPECT_EQ(counts[33], 1u);
    EXPECT_EQ(read(0, 11), std::pair(VNX_ST_OK, 8u));
    EXPECT_EQ(read(1, 11).first, VNX_ST_BAD_ARGUMENT);
  });
}

// A device with buttons.
struct Buttons : VnxService {
  VnxStatus getProperty(std::uint32_t, void* out, std::uint32_t* length, void*) override {
    return Vnx_answer(out, length, state);
  }
  bool matchUsage(std::uint32_t page, std::uint32_t usage) override { return page == 12 && usage == 1; }

  std::array<std::uint8_t, 32> state = {};
  VnxServiceRow row{.name = "buttons", .service = this};
};

TEST_F(ProfilerTest, SnapshotsAreHeldUntilTheyChange) {
  constexpr std::uint32_t kEvent = 0x07000003, kSnapshot = 0x0700010a;
  runProfile([&](Profile& profile) {
    Buttons buttons;
    VnxServiceRow* const rows[] = {&buttons.row};
    registerServices(rows);
    SmartCoverProfiler cover(&profile.service);
    profile.start();
    const auto log = [&] {
      SmartCoverProfiler::logSnapshotEvent(0, 400);
      return profile.takeEvents();
    };
    EXPECT_EQ(log(), Events{kEvent});
    EXPECT_EQ(log(), Events{kEvent});
    buttons.state[3] = 1;
    EXPECT_EQ(log(), (Events{kEvent, kSnapshot}));
    profile.command(0x21);
    EXPECT_EQ(profile.takeEvents(), (Events{kSnapshot, kSnapshot, 0}));
    profile.configure({{7, 0, Entry::kSet, 1, {}}});
    profile.command(0x21);
    EXPECT_EQ(profile.takeEvents(), Events{0});
  });
}

TEST_F(ProfilerTest, TheCoversProfilerMayEmptyTheQueueWithEachFlush) {
  constexpr std::uint32_t kDiscard = 0x10000;
  runProfile([&](Profile& profile) {
    SmartCoverProfiler cover(&profile.service);
    profile.start();
    profile.configure({{7, 0, Entry::kClearAll, 0, {}}});
    const auto configure = [&](Entry::Operation operation, std::uint32_t value) {
      profile.configure({{7, 4, operation, value, {}}});
      profile.command(0x22);
      profile.command(0x22);
      return profile.takeEvents().size();
    };
    EXPECT_EQ(configure(Entry::kSet, kDiscard), 2u);  // it was off
    EXPECT_EQ(configure(Entry::kSet, kDiscard), 1u);
    EXPECT_EQ(configure(Entry::kClear, 0), 1u);  // looks at the items before they change
    EXPECT_EQ(configure(Entry::kSet, 1), 2u);
  });
}

}  // namespace
