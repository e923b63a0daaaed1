/*
 * Pins down, by tables, which channel event a command code becomes. Once started, the answer
 * depends on the code and the channel's state, and for one code on a flag; before that, on the
 * code alone. An empty result means that the command has no event there.
 */
#include "camfirm/common/controller/target/ControllerEvents.h"

#include <gtest/gtest.h>

namespace {

TEST(ControllerEventsTest, WhenStarted) {
  struct Case {
    std::uint16_t code;
    int state;
    std::optional<eChannelEvent> event;
  };
  // Some codes appear twice to show the state deciding: 0x020f is a command while streaming and
  // nothing in standby, 0x0501 the other way round. 0xffff still becomes an ordinary command.
  constexpr Case kCases[] = {
      {0x0100, CHANNEL_IDLE, CHANNEL_START},        {0x0101, CHANNEL_STREAMING, CHANNEL_STOP},
      {0x0102, CHANNEL_STREAMING, CHANNEL_RESET},   {0x0106, CHANNEL_IDLE, CHANNEL_COMMAND_ANY_TIME},
      {0x0107, CHANNEL_STREAMING, std::nullopt},    {0x0107, CHANNEL_STANDBY, std::nullopt},
      {0x010a, CHANNEL_IDLE, CHANNEL_COMMAND},      {0x0110, CHANNEL_STREAMING, CHANNEL_COMMAND_ANY_TIME},
      {0x0119, CHANNEL_STREAMING, CHANNEL_COMMAND}, {0x020f, CHANNEL_STREAMING, CHANNEL_COMMAND},
      {0x020f, CHANNEL_STANDBY, std::nullopt},      {0x0702, CHANNEL_CONFIGURED, std::nullopt},
      {0x0501, CHANNEL_STREAMING, std::nullopt},    {0x0501, CHANNEL_STANDBY, CHANNEL_COMMAND},
      {0xc01a, CHANNEL_STREAMING, std::nullopt},    {0xffff, CHANNEL_STREAMING, CHANNEL_COMMAND},
  };
  for (const Case& test : kCases)
    EXPECT_EQ(EventWhenStarted(test.code, false, test.state), test.event) << std::hex << test.code << ' ' << test.state;

  // For 0x0103 the flag decides: true leads into standby, false gives the same event as a start.
  EXPECT_EQ(EventWhenStarted(0x0103, true, CHANNEL_STREAMING), CHANNEL_TO_STANDBY);
  EXPECT_EQ(EventWhenStarted(0x0103, false, CHANNEL_STANDBY), CHANNEL_START);
}

TEST(ControllerEventsTest, BeforeTheStartFewAreAllowed) {
  struct Case {
    std::uint16_t code;
    std::optional<eChannelEvent> event;
  };
  // 0x020f, a command while streaming, has no event here.
  constexpr Case kCases[] = {
      {0x0100, std::nullopt},    {0x0104, CHANNEL_COMMAND_ANY_TIME},
      {0x0107, CHANNEL_COMMAND}, {0x0108, std::nullopt},
      {0x0114, CHANNEL_COMMAND}, {0x0510, CHANNEL_COMMAND_ANY_TIME},
      {0x0802, std::nullopt},    {0x080c, CHANNEL_COMMAND},
      {0x0b08, CHANNEL_COMMAND}, {0x0b0a, std::nullopt},
      {0x020f, std::nullopt},
  };
  for (const Case& test : kCases) EXPECT_EQ(EventWhenPowered(test.code), test.event) << std::hex << test.code;
}

}  // namespace
