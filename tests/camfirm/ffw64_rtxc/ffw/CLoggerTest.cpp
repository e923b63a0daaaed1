/*
 * Covers the static logging calls and the places their lines can go. Constructing a logger makes
 * it the target of those calls, so the tests build one first and then log without naming it. The
 * first tests capture printed lines; the later ones log into a block of words shared with a host
 * and check the offsets and slots there.
 */
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <string>
#include <vector>

#include "camfirm/ffw64_rtxc/ffw/CLoggerSharedBuffer.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "tests/camfirm/Printed.h"

#define kLogSource "ffw64_rtxc/ffw/CFoo"

namespace {

int build(char* buffer, std::size_t size, const char* prefix, const char* source, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const int length = CLogger::BuildMessageString(buffer, size, prefix, source, 12, format, arguments);
  va_end(arguments);
  return length;
}

TEST(CLoggerTest, PrintsLinesWithTheirOrigin) {
  CLogger logger(Printed::vprint, std::vsnprintf);
  CLogger::Print("%d ", 1);
  CLogger::Log("%s ", "two");
  // The warning below reports its own line, one further down than this one.
  const std::string line = std::to_string(__LINE__ + 1);
  FFW_WARNING("queue %d full", 3);
  EXPECT_EQ(Printed::take(), "1 two WRN: ffw64_rtxc/ffw/CFoo, " + line + ": queue 3 full\n");
  EXPECT_EQ(CLogger::Error("ERR: ", nullptr, 0, "%s", "lost"), 12);
  EXPECT_EQ(Printed::take(), "ERR: : lost\n");
}

TEST(CLoggerTest, IsSilentInInterruptsButRemembersAssertions) {
  CLogger logger(Printed::vprint, std::vsnprintf);
  // A nonzero count stands for running in an interrupt. It is global and has to go back to 0, or
  // later tests would log nothing.
  isrcnt = 1;
  EXPECT_EQ(CLogger::Print("print"), 0);
  EXPECT_EQ(CLogger::Log("log"), 0);
  EXPECT_EQ(FFW_ERROR("error"), 0);
  // An error leaves the flag alone; the assertion below sets it although its line isn't printed.
  EXPECT_FALSE(gCLoggerAsserted);
  EXPECT_EQ(CLogger::Assert("ASSERT: ", kLogSource, 1, "%s\n", "0 == rc"), 0);
  isrcnt = 0;
  EXPECT_TRUE(gCLoggerAsserted);
  EXPECT_EQ(Printed::take(), "");
}

TEST(CLoggerTest, CutsMessageLinesToTheirSlot) {
  CLogger logger(Printed::vprint, std::vsnprintf);
  // The length counts the terminating zero, and text and newline take at most size - 2 characters.
  // For size 18 that is 16: twelve up to the message, "mes" and the newline, so 17 comes back.
  // Size 2 has no room and stays untouched.
  const struct {
    std::size_t size;
    const char* source;
    const char* message;
    int length;
    const char* text;
  } cases[] = {
      {2, "S", "message", 0, "###"},
      {3, "S", "message", 2, "\n"},
      {8, "S", "message", 7, "ERR: \n"},
      {18, "S", "message", 17, "ERR: S, 12: mes\n"},
      {21, "S", "message", 20, "ERR: S, 12: messag\n"},
      {22, "S", "message", 21, "ERR: S, 12: message\n"},
      {128, "S", "message", 21, "ERR: S, 12: message\n"},
      {128, nullptr, "", 9, "ERR: : \n"},
  };
  for (const auto& c : cases) {
    // The extra '#' behind the slot would show a write past its end.
    std::string buffer(c.size + 1, '#');
    EXPECT_EQ(build(buffer.data(), c.size, "ERR: ", c.source, "%s", c.message), c.length) << c.size;
    EXPECT_STREQ(buffer.c_str(), c.text) << c.size;
    EXPECT_EQ(buffer[c.size], '#') << c.size;
  }
}

class CLoggerSharedBufferTest : public testing::Test {
 protected:
  static constexpr std::uint32_t kSlot = 32;
  // Four slots of 32 bytes, filled with '#'. The first holds the write and read offsets, and lines
  // start at the second.
  std::vector<std::uint32_t> words = std::vector<std::uint32_t>(4 * kSlot / 4, 0x23232323);

  std::string line(std::uint32_t offset) const { return reinterpret_cast<const char*>(words.data()) + offset; }
  void expectOffsets(std::uint32_t write, std::uint32_t read) const {
    EXPECT_EQ(words[0], write);
    EXPECT_EQ(words[1], read);
  }
};

TEST_F(CLoggerSharedBufferTest, TheNewestLineReplacesTheOldest) {
  CLoggerSharedBuffer logger(std::vsnprintf, words.data(), 3 * kSlot, kSlot);
  expectOffsets(kSlot, kSlot);
  CLogger::Print("first");
  expectOffsets(2 * kSlot, kSlot);
  CLogger::Error("ERR: ", nullptr, 0, "second");
  // The write offset reaches the end at 96 and wraps to 32. There it meets the read offset, which
  // moves on to 64 and gives up "first".
  expectOffsets(kSlot, 2 * kSlot);
  EXPECT_EQ(line(kSlot), "first");
  EXPECT_EQ(line(2 * kSlot), "ERR: : second\n");
  CLogger::Print("%s", std::string(50, 'x').c_str());
  expectOffsets(2 * kSlot, kSlot);
  EXPECT_EQ(line(kSlot), std::string(kSlot - 1, 'x'));
}

TEST_F(CLoggerSharedBufferTest, StaysInsideWhateverTheHostSays) {
  {
    CLoggerSharedBuffer logger(std::vsnprintf, words.data(), 3 * kSlot + kSlot / 2, kSlot);
    for (int i = 0; i < 10; ++i) {
      // Plays a host that spoils the write offset. The logger goes by its own position: lines
      // alternate between 32 and 64, so the tenth, "9", lands at 64.
      words[0] = 0x1000'0000;
      CLogger::Print("%d", i);
    }
    EXPECT_EQ(words[3 * kSlot / 4], 0x23232323u);
    EXPECT_EQ(line(2 * kSlot), "9");
  }
  const std::vector<std::uint32_t> before = words;
  // A slot of 0 or 4 bytes can't hold the two offsets, and after a first slot of 96 the 128 bytes
  // have no room for a line. Such a logger writes nothing.
  for (const std::uint32_t slot : {0u, 4u, 3 * kSlot}) {
    CLoggerSharedBuffer logger(std::vsnprintf, words.data(), 4 * kSlot, slot);
    EXPECT_EQ(CLogger::Print("line"), 0) << slot;
    EXPECT_EQ(words, before) << slot;
  }
}

}  // namespace
