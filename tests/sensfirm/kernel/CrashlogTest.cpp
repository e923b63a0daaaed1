#include "sensfirm/kernel/MVK_crashlog.h"

#include <cstring>

#include "sensfirm/kernel/MVK_exception.h"
#include "sensfirm/kernel/MVK_tag.h"
#include "tests/sensfirm/ConnectedTest.h"

namespace {

using senshost::CrashRecord;

constexpr std::size_t kBufferBytes = 8192;

class CrashlogTest : public ConnectedTest {
 protected:
  static std::vector<CrashRecord>& records() { return host().crashLog.records; }

  static std::optional<CrashRecord> current() {
    return CrashRecord::parse(host().memory.at(host().crashLog.buffer.address, kBufferBytes), kBufferBytes);
  }

  // "Cstr:16 " for each section, with the length of its data.
  static std::string lengths(const CrashRecord& record) {
    std::string lengths;
    for (const auto& section : record.sections)
      lengths += section.tag + ':' + std::to_string(section.data.size()) + ' ';
    return lengths;
  }

  template <typename Value>
  static Value valueAt(const std::string& data, std::size_t offset) {
    Value value{};
    EXPECT_GE(data.size(), offset + sizeof value);
    if (data.size() >= offset + sizeof value) std::memcpy(&value, data.data() + offset, sizeof value);
    return value;
  }
};

TEST_F(CrashlogTest, TheHostAsksForRecordsAndTheFirmwareGoesOn) {
  run([] {
    connect();
    for (std::size_t i = 1; i <= 2; ++i) {
      host().crashLog.snapshot();
      MVK_thread_sleep(11'000'000);  // longer than the host's memory may be kept awake
      ASSERT_EQ(records().size(), i);
      const CrashRecord& record = records().back();
      EXPECT_EQ(record.type, MVK_CRASH_SNAPSHOT);
      EXPECT_FALSE(record.cut);
      EXPECT_EQ(record.message(), "Message Log");
      EXPECT_STREQ(record["Cver"].c_str() + 16,
                   "Mervo: Mervo_Ovrin-1264.100.25.debug - Client: sensfirmBuilder-233.100.6~6846");
      EXPECT_EQ(valueAt<std::uint64_t>(record["Crg8"], 0), MVK_CRASH_SNAPSHOT | 0x10000);
      EXPECT_EQ(valueAt<std::uint64_t>(record["Ccdp"], 8), host().crashLog.buffer.address);
      for (const char* tag : {"Ctim", "Cmbx", "Cmvk", "Csta"}) EXPECT_NE(record[tag], "") << tag;
    }
    host().crashLog.clear();
    settle();
    EXPECT_FALSE(current());
  });
}

TEST_F(CrashlogTest, ACrashIsRecordedWithItsRegisters) {
  run([] {
    connect();
    mvk_exception_frame frame{};
    frame.x[3] = 0x1234;
    frame.spsr = 5;  // in the kernel, on its own stack
    MVK_crashlog_write_context(&frame, 4, "%s", "why");
    settle();
    ASSERT_EQ(records().size(), 1u);
    EXPECT_EQ(records()[0].type, 4);
    EXPECT_EQ(records()[0].message(), "why");
    const std::string& registers = records()[0]["Crg8"];
    EXPECT_EQ(valueAt<std::uint32_t>(registers, 0), 4u);
    EXPECT_EQ(valueAt<std::uint32_t>(registers, 4), sizeof frame);
    EXPECT_EQ(valueAt<mvk_exception_frame>(registers, 8).x[3], 0x1234u);
    EXPECT_EQ(valueAt<std::uint32_t>(records()[0]["Ccst"], 4), 0xc0000000);
  });
}

TEST_F(CrashlogTest, ACrashWhileTheRecordIsWrittenEndsIt) {
  runToHalt(MVK_HALT_EXCEPTION, [] {
    connect();
    MVK_crashlog_register(
        MVK_tag("Ctst"), 1,
        [](void*, void*, std::size_t) {
          mvk_exception_frame frame{};
          frame.elr = 0x1000abc;
          MVK_crashlog_write_context(&frame, 3, "second");
          const std::optional<CrashRecord> record = current();
          EXPECT_TRUE(record);
          EXPECT_EQ(record->type, MVK_CRASH_PANIC);
          EXPECT_EQ(record->message(), "first");
          EXPECT_EQ(record->secondType, 3u);
          EXPECT_EQ(record->secondAddress, 0x1000abcu);
          EXPECT_NE((*record)["Csta"], "");
          MVK_halt(MVK_HALT_EXCEPTION);
          return std::size_t{0};
        },
        nullptr);
    MVK_crashlog_write_context(nullptr, MVK_CRASH_PANIC, "first");
  });
}

TEST_F(CrashlogTest, WhatHasNoRoomIsLeftOut) {
  run([] {
    alignas(16) static std::uint8_t memory[1040];
    const auto write = [](const char* text) {
      EXPECT_EQ(MVK_crashlog_write_context(nullptr, MVK_CRASH_SNAPSHOT, "%s", text), MVK_ST_OK);
      EXPECT_EQ(memory[1024], 0);
      return CrashRecord::parse(memory, 1024);
    };
    EXPECT_EQ(MVK_crashlog_set_buffer(memory, 1023), MVK_ST_TOO_SMALL);
    EXPECT_EQ(MVK_crashlog_set_buffer(nullptr, 1024), MVK_ST_BAD_ARGUMENT);
    EXPECT_EQ(MVK_crashlog_write_context(nullptr, MVK_CRASH_SNAPSHOT, "lost"), MVK_ST_NO_DEVICE);
    ASSERT_EQ(MVK_crashlog_set_buffer(memory, 1024), MVK_ST_OK);

    const std::optional<CrashRecord> record = write("short");
    ASSERT_TRUE(record);
    EXPECT_TRUE(record->cut);
    EXPECT_TRUE(lengths(*record).starts_with("Cstr:16 Cver:96 Ctim:16 Crg8:0 Ccst:0 ")) << lengths(*record);

    const std::string tooLong(2000, 'x');
    const std::optional<CrashRecord> full = write(tooLong.c_str());
    ASSERT_TRUE(full);
    EXPECT_TRUE(full->cut);
    EXPECT_EQ(lengths(*full), "Cstr:944 ");
    EXPECT_EQ(full->message(), tooLong.substr(0, 939));
  });
}

TEST_F(CrashlogTest, AHostThatGivesUselessMemoryGetsNoRecord) {
  for (const senshost::SharedBuffer useless : {senshost::SharedBuffer{0x4000'0000, 0}, {0x4000'0010, 0x2000}})
    run([useless] {
      host().crashLog.onRequest = [useless](std::uint64_t) { host().crashLog.give(useless); };
      connect();
      host().crashLog.snapshot();
      settle();
      EXPECT_TRUE(records().empty());

      host().crashLog.onRequest = nullptr;
      restartSystem();
      host().crashLog.snapshot();
      settle();
      EXPECT_EQ(records().size(), 1u);
    });
}

TEST_F(CrashlogTest, OnlyWhatComesAfterARequestAnswersIt) {
  run([] {
    connect();
    host().crashLog.give({host().memory.allocate(kBufferBytes, 0x4000), kBufferBytes});
    restartSystem();
    host().crashLog.snapshot();
    settle();
    EXPECT_TRUE(current());
  });
}

TEST_F(CrashlogTest, TheHostCanStopTheFirmware) {
  runToHalt(MVK_HALT_CRASHLOG, [] {
    connect();
    host().crashLog.stop();
    settle();
  });
}

}  // namespace
