/*
 * Boots the firmware with its host, logs lines on the firmware side and compares them with what
 * the host has added to its own log.
 */
#include "camfirm/ffw64_rtxc/ffw/CLoggerInterProcessor.h"

#include <string>

#include "tests/camfirm/BootedTest.h"

namespace {

class CLoggerInterProcessorTest : public BootedTest {
 protected:
  // What the host reads of the lines that `work` logs.
  std::string logged(std::function<void()> work) {
    // Leaves out what was logged earlier, such as during the boot.
    const std::size_t before = host.log.text().size();
    firmware(std::move(work));
    return host.log.text().substr(before);
  }
};

TEST_F(CLoggerInterProcessorTest, TheHostReadsEachKindOfLine) {
  boot();
  EXPECT_EQ(logged([] {
              CLogger::Print("print %d\n", 1);
              CLogger::Print("%s", "");
              CLogger::Log("log\n");
              CLogger::Error("WRN: ", "a/b", 7, "error");
              // One newline comes from this format and one from the logger, hence the empty line
              // at the end.
              CLogger::Assert("ASSERT: ", "a/b", 8, "%s\n", "0 == rc");
            }),
            "print 1\nlog\nWRN: a/b, 7: error\nASSERT: a/b, 8: 0 == rc\n\n");
}

TEST_F(CLoggerInterProcessorTest, LinesAreCutToTheirSlots) {
  boot();
  for (const int length : {126, 127, 128, 300}) {
    const std::string text(length, 'x');
    EXPECT_EQ(logged([&] { CLogger::Print("%s", text.c_str()); }), text.substr(0, 127)) << length;
    // Print keeps 127 characters but Error 126: three of prefix, 122 of text and the newline,
    // which survives the cut.
    EXPECT_EQ(logged([&] { CLogger::Error("E", nullptr, 0, "%s", text.c_str()); }), "E: " + text.substr(0, 122) + '\n')
        << length;
  }
}

TEST_F(CLoggerInterProcessorTest, SlotsAreReusedInTurn) {
  boot();
  std::string expected;
  for (int i = 0; i < 1100; ++i) expected += std::to_string(i) + ' ';
  EXPECT_EQ(logged([] {
              for (int i = 0; i < 1100; ++i) CLogger::Print("%d ", i);
            }),
            expected);
}

}  // namespace
