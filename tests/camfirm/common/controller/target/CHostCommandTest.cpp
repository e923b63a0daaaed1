/*
 * Exercises the view that firmware code has of a record written by the host, down to single bytes.
 * The record lies in memory filled with one value and starts at an odd address, so writes past its
 * end show and wide accesses are unaligned. Its layout as used here: the host's word at 0, the
 * code at 4, the status at 6, the channel word at 8 and the payload from 12. The last test runs
 * records through a command table.
 */
#include "camfirm/common/controller/target/CHostCommand.h"

#include <gtest/gtest.h>

#include <array>
#include <cstdint>
#include <cstring>
#include <limits>

#include "camfirm/common/controller/target/CmdContext.h"
#include "camfirm/common/controller/target/sDSCChannelInfo.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

constexpr std::uint8_t kUntouched = 0xa5;

// A record of some length at an odd address, with a margin that must stay as it is.
class HostCommandTest : public testing::Test {
 protected:
  HostCommandTest() { memory_.fill(kUntouched); }

  uCIspCmd* Record() { return reinterpret_cast<uCIspCmd*>(&memory_[kMargin]); }
  CHostCommand Command(std::uint32_t length) { return {Record(), length, &replyLength_, &auxiliary_}; }

  void ExpectUntouchedFrom(std::uint32_t offset) {
    for (std::size_t i = kMargin + offset; i < memory_.size(); ++i) ASSERT_EQ(memory_[i], kUntouched) << i;
  }

  static constexpr std::size_t kMargin = 3;
  alignas(8) std::array<std::uint8_t, 64> memory_;
  std::uint32_t replyLength_ = 16;
  std::uint32_t auxiliary_ = 0;
};

TEST_F(HostCommandTest, ReadsAndWritesOnlyInsideTheRecord) {
  struct Access {
    std::uint32_t length;
    std::uint32_t offset;
    bool inside;
  };
  constexpr std::uint32_t kLast = std::numeric_limits<std::uint32_t>::max();
  // 20 bytes hold a word at 16, but not at 17. From kLast - 3 the end, offset plus 4, wraps to 0
  // in 32 bits, and with length 0 a length minus 4 would wrap as well; neither may pass as inside.
  for (const Access& access : {Access{20, 16, true},
                               {20, 17, false},
                               {20, 20, false},
                               {20, kLast, false},
                               {20, kLast - 3, false},
                               {0, 0, false}}) {
    SCOPED_TRACE(testing::Message() << access.length << " bytes, at " << access.offset);
    memory_.fill(kUntouched);
    CHostCommand command = Command(access.length);
    command.Set<std::uint32_t>(access.offset, 0x12345678);
    EXPECT_EQ(command.Get<std::uint32_t>(access.offset), access.inside ? 0x12345678u : 0u);
    EXPECT_EQ(command.At(access.offset, 4) != nullptr, access.inside);
    ExpectUntouchedFrom(access.inside ? access.offset + 4 : 0);
  }
}

TEST_F(HostCommandTest, ClearsThePaddingOfAValue) {
  struct Padded {
    std::uint32_t word;
    std::uint8_t byte;
  } value;
  std::memset(&value, 0xff, sizeof value);
  value.byte = 2;
  Command(20).SetValue<Padded>(value);
  // The value's word lands at 12, its byte at 16 and the padding at 17 to 19. Copied padding would
  // give 0xffffff02 here.
  EXPECT_EQ(Command(20).Get<std::uint32_t>(16), 2u);
}

TEST_F(HostCommandTest, SplitsTheHeaderAsItWasAtFirst) {
  const auto hostWrites = [this](std::uint16_t code, std::uint32_t channelWord) {
    Command(12).Set<std::uint16_t>(4, code);
    Command(12).Set<std::uint32_t>(8, channelWord);
  };
  // The view takes the header when it is made, so what the host writes afterwards doesn't change
  // it. 0x80050001 splits into channel 1 in the low half, mask 5 above it and the top bit for
  // several channels.
  hostWrites(CISP_CMD_CH_STOP, 0x80050001);
  CHostCommand command = Command(12);
  hostWrites(CISP_CMD_CH_START, 0xffff);
  EXPECT_EQ(command.Code(), CISP_CMD_CH_STOP);
  EXPECT_EQ(command.Channel(), 1);
  EXPECT_EQ(command.ChannelMask(), 5u);
  EXPECT_TRUE(command.IsMultiChannel());

  command.SetChannel(2);
  command.SetStatus(CISP_STATUS_NOT_ALLOWED_NOW);
  EXPECT_EQ(command.ChannelWord(), 0x80050002u);
  EXPECT_EQ(command.Get<std::uint16_t>(8), 2);
  EXPECT_EQ(command.Get<std::uint16_t>(6), 2);
  EXPECT_EQ(command.Get<std::uint32_t>(0), 0xa5a5a5a5u) << "the host's own word";
}

TEST_F(HostCommandTest, RecordWithoutCodeIsNoCommand) {
  memory_.fill(0);  // where a code would stand it says START
  // Seven bytes cover the code at 4 but cut the status at 6, and then even the code isn't taken.
  EXPECT_EQ(GetString_eCIspCmdID(Command(7).Code()), nullptr);
  EXPECT_EQ(Command(8).Code(), CISP_CMD_START);
}

TEST_F(HostCommandTest, ReplyNeverReachesPastTheRecord) {
  CHostCommand command = Command(24);
  command.Reply(12);
  EXPECT_EQ(replyLength_, 12u);
  command.Reply(168);
  EXPECT_EQ(replyLength_, 24u);
}

struct Recorder {
  int runs = 0;
};

constexpr CmdRow<Recorder> kTable[] = {
    {CISP_CMD_CH_AE_START, 12, [](Recorder& recorder, CmdContext&) { return ++recorder.runs; }},
    {CISP_CMD_CH_AE_GAIN_CAP_SET, 16, [](Recorder& recorder, CmdContext&) { return ++recorder.runs; }},
};

TEST_F(HostCommandTest, HandlersRunOnlyOnWholeRecords) {
  struct Case {
    std::uint16_t code;
    std::uint32_t length;
    CmdResult result;
    int runs;
  };
  sDSCChannelInfo info;
  // The handler returns its run count, so the 1 shows that its result is passed through. A record
  // one byte short fails without a run, and a code without a row gives no result at all.
  for (const Case& test : {Case{CISP_CMD_CH_AE_GAIN_CAP_SET, 16, 1, 1},
                           {CISP_CMD_CH_AE_GAIN_CAP_SET, 15, kFailed, 0},
                           {CISP_CMD_CH_AE_STOP, 16, std::nullopt, 0}}) {
    SCOPED_TRACE(testing::Message() << test.code << ", " << test.length << " bytes");
    Recorder recorder;
    CmdContext command(info, false, Command(test.length));
    command.SetCode(test.code);
    EXPECT_EQ(RunCommand(kTable, recorder, command), test.result);
    EXPECT_EQ(recorder.runs, test.runs);
  }
}

}  // namespace
