/*
 * Drives the dual stream controller with host commands and checks, after each, the status it
 * answered and the calls it made on a generation that records them. take() empties the record, so
 * an expectation covers the calls since the previous take. State carries over from command to
 * command within a test, so the order of the lines matters. In START and STOP the channels stand
 * above the low four bits: 0x51 >> 4 is 5, channels 0 and 2.
 */
#include <algorithm>

#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/ffw64_rtxc/ffw/ffwMsg.h"
#include "tests/camfirm/Printed.h"
#include "tests/camfirm/common/controller/target/ControllerTest.h"

namespace {

TEST_F(ControllerTest, StartAndStop) {
  EXPECT_EQ(status("STOP 12"), kDone);
  EXPECT_EQ(status("RESET 12"), kDone);
  EXPECT_EQ(generation->take(), Strings{});

  EXPECT_EQ(status("START 12 0x51"), kDone);
  EXPECT_EQ(generation->take(), (Strings{"Setup 5", "ChannelSetup 0", "ChannelSetup 2", "Start"}));
  // 0xa1 >> 4 is 10, channels 1 and 3. The generation is started already, so neither Setup nor
  // Start comes again.
  EXPECT_EQ(status("START 12 0xa1"), kDone);  // channel 3 has no sensor
  EXPECT_EQ(generation->take(), Strings{"ChannelSetup 1"});
  EXPECT_EQ(status("RESET 12"), kNotAllowedNow);

  EXPECT_EQ(status("CH_START 12 2"), kDone);
  // Mask 3 names channels that were set up but not started, hence no ChannelStop. Channel 2 still
  // runs, so the generation keeps running too.
  EXPECT_EQ(status("STOP 12 0x31"), kDone);
  EXPECT_EQ(generation->take(), (Strings{"ChannelStart 2", "ChannelTearDown 0", "ChannelTearDown 1"}));
  // Zero stands for all that is left: the running channel stops before the generation does, and
  // TearDown gets 15, all four bits.
  EXPECT_EQ(status("STOP 12 0"), kDone);
  EXPECT_EQ(generation->take(), (Strings{"ChannelStop 2", "Stop", "ChannelTearDown 2", "TearDown 15"}));

  EXPECT_EQ(status("START 12 0x11"), kDone);
  EXPECT_EQ(generation->take(), (Strings{"Setup 1", "ChannelSetup 0", "Start"}));
}

TEST_F(ControllerTest, StartsAnewAfterAFailure) {
  generation->setupResult = -1;
  EXPECT_EQ(status("START 12 0x31"), kFailed);
  generation->setupResult = 0;
  generation->take();
  EXPECT_EQ(status("START 12 0x11"), kDone);
  EXPECT_EQ(generation->take(), (Strings{"Setup 1", "ChannelSetup 0", "Start"}));
}

TEST_F(ControllerTest, ChannelThatCannotBeSetUpFailsTheStart) {
  generation->broken = 1;
  EXPECT_EQ(status("START 12 0x31"), kFailed);
  // The broken channel is torn down at once, yet the start goes on to its end and is then undone,
  // channel 0 included.
  EXPECT_EQ(generation->take(), (Strings{"Setup 3", "ChannelSetup 0", "ChannelSetup 1", "ChannelTearDown 1", "Start",
                                         "Stop", "ChannelTearDown 0", "TearDown 15"}));

  // A later start that fails leaves the running cameras alone, and the failed one does not count as set up.
  EXPECT_EQ(status("START 12 0x11"), kDone);
  EXPECT_EQ(status("CH_START 12 0"), kDone);
  generation->take();
  EXPECT_EQ(status("START 12 0x21"), kFailed);
  EXPECT_EQ(generation->take(), (Strings{"ChannelSetup 1", "ChannelTearDown 1"}));
  EXPECT_EQ(status("CH_START 12 1"), kNotAllowedNow);
  // Channel 0 is the last one set up, so this stop also ends the generation. TearDown gets the
  // mask asked for, 1, and not 15.
  EXPECT_EQ(status("STOP 12 0x11"), kDone);
  EXPECT_EQ(generation->take(), (Strings{"ChannelStop 0", "Stop", "ChannelTearDown 0", "TearDown 1"}));

  // 0x1d1 >> 4 is 0x1d, bits 0, 2, 3 and 4. Bit 1 is clear, so the failure of channel 1 doesn't
  // fail the start.
  EXPECT_EQ(status("START 12 0x1d1"), kDone);  // The mask only pulls the broken channel in.
}

TEST_F(ControllerTest, StartWithoutASensorIsUndoneByStop) {
  // Mask 8 is channel 3 alone, which has no sensor. The generation starts without a channel, and
  // the second START adds no call.
  EXPECT_EQ(status("START 12 0x81"), kDone);
  EXPECT_EQ(status("START 12 0x81"), kDone);
  EXPECT_EQ(status("STOP 12 0"), kDone);
  EXPECT_EQ(generation->take(), (Strings{"Setup 8", "Start", "Stop", "TearDown 15"}));
}

TEST_F(ControllerTest, StopEndsStandby) {
  EXPECT_EQ(status("START 12 0x11"), kDone);
  EXPECT_EQ(status("CH_START 12 0"), kDone);
  EXPECT_EQ(status("CH_STANDBY 16 0 1"), kDone);
  generation->take();
  EXPECT_EQ(status("STOP 12"), kDone);
  EXPECT_EQ(generation->take(), (Strings{"ChannelStop 0", "Stop", "ChannelTearDown 0", "TearDown 15"}));
}

class DefaultStartTest : public ControllerTest {
 protected:
  DefaultStartTest() : ControllerTest("bootinfo platform 80\n") {}
};

// Its mask has no bit for channel 1, and some for channels that don't exist.
TEST_F(DefaultStartTest, SetsUpAllFourAtOnce) {
  EXPECT_EQ(status("START 12 0"), kDone);
  Strings calls = generation->take();
  ASSERT_EQ(calls.size(), 6u);
  // 13 is 0b1101, without bit 1, yet channel 1 is set up below. So is channel 3, for which the
  // sensor query says no.
  EXPECT_EQ(calls.front(), "Setup 13");
  EXPECT_EQ(calls.back(), "Start");
  std::ranges::sort(calls.begin() + 1, calls.end() - 1);
  EXPECT_EQ(Strings(calls.begin() + 1, calls.end() - 1),
            (Strings{"ChannelSetup 0", "ChannelSetup 1", "ChannelSetup 2", "ChannelSetup 3"}));
}

TEST_F(ControllerTest, TheStatesOfAChannel) {
  struct Step {
    const char* command;
    int status;
    const char* call;
  };
  // Each row starts in the state the rows above have left, so a row can't be moved alone. The
  // sensor's NVM, for one, is refused while the channel streams and read after CH_STOP.
  constexpr Step kSteps[] = {
      {"CH_START 12 0", kNotAllowedNow, ""},          // not started
      {"CH_CAMERA_CONFIG_SELECT 12 0", kFailed, ""},  // allowed, but for the channel, which isn't set up
      {"CH_CAMERA_CONFIG_GET 12 0", kDone, "ChannelCommand 0"},
      {"START 12 0x11", kDone, "Start"},
      {"CH_STANDBY 16 0 1", kNotAllowedNow, ""},
      {"CH_AE_START 12 0", kDone, "ChannelCommand 0"},
      {"CH_AE_START 12 1", kFailed, ""},
      {"CH_AE_INTEGRATION_TIME_SET 12 0", kNotAllowedNow, ""},
      {"CH_START 12 0", kDone, "ChannelStart 0"},
      {"CH_START 12 0", kDone, ""},
      {"CH_RESET 12 0", kNotAllowedNow, ""},
      {"CH_AE_INTEGRATION_TIME_SET 12 0", kDone, "ChannelCommand 0"},
      {"CH_SENSOR_NVM_GET 12 0", kNotAllowedNow, ""},
      {"CH_STANDBY 16 0 1", kDone, "ChannelStandby 0"},
      {"CH_STANDBY 16 0 0", kDone, "ChannelStart 0"},
      {"CH_STOP 12 0", kDone, "ChannelStop 0"},
      {"CH_SENSOR_NVM_GET 12 0", kDone, "ChannelCommand 0"},
      {"CH_AE_START 12 4", kFailed, ""},
      {"CH_AE_START 12 0xffff", kFailed, ""},
  };
  for (const Step& step : kSteps) {
    EXPECT_EQ(status(step.command), step.status) << step.command;
    const Strings calls = generation->take();
    // Compares the last call alone: START also records Setup and ChannelSetup 0, but its row names
    // Start.
    EXPECT_EQ(calls.empty() ? "" : calls.back(), step.call) << step.command;
  }
}

TEST_F(ControllerTest, OneAnswerForSeveralChannels) {
  EXPECT_EQ(status("START 12 0x31"), kDone);
  EXPECT_EQ(status("CH_START 12 0"), kDone);
  generation->take();

  // Channel 0 streams and channel 1 is merely set up, so the NVM command is refused for 0 and
  // still carried out for 1. The refusal wins in the one answer, in either order.
  generation->targets = {0, 1};  // the first one refuses
  EXPECT_EQ(status("CH_SENSOR_NVM_GET 12 0"), kNotAllowedNow);
  EXPECT_EQ(generation->take(), Strings{"ChannelCommand 1"});
  generation->targets = {1, 0};
  EXPECT_EQ(status("CH_SENSOR_NVM_GET 12 0"), kNotAllowedNow);
  EXPECT_EQ(status("CH_AE_START 12 0"), kDone);
  generation->targets = {0, 2};  // the last one isn't set up
  EXPECT_EQ(status("CH_AE_START 12 0"), kFailed);
  // An engaged but empty list: the command is for no channel, and that counts as a failure.
  generation->targets.emplace();
  EXPECT_EQ(status("CH_AE_START 12 0"), kFailed);
}

TEST_F(ControllerTest, ResultsOfCommands) {
  EXPECT_EQ(status("START 12 0x11"), kDone);
  struct Case {
    int result;
    int channelStatus;
    int busStatus;  // of a bus without a camera, which no state machine is asked for
  };
  // For channel 0 both 1 and -1 become kFailed, while for bus 7 a result of 1 is answered as
  // kNotAllowedNow.
  for (const auto& [result, channelStatus, busStatus] :
       {Case{0, kDone, kDone}, Case{1, kFailed, kNotAllowedNow}, Case{-1, kFailed, kFailed}}) {
    generation->result = result;
    EXPECT_EQ(status("CH_AE_START 12 0"), channelStatus) << result;
    EXPECT_EQ(status("CH_I2C_READ 12 7"), busStatus) << result;
  }
}

TEST_F(ControllerTest, NotificationsGoToTheHost) {
  constexpr std::uint32_t kFrameDoneTimeOut = 0;
  EXPECT_EQ(status("RPC_ENABLE 12 1"), kDone);
  firmware([] {
    ffwMsg message = {};
    message.WordSet(MsgWord(4, 0, eMsgClass::Data));
    message.data[0] = kFrameDoneTimeOut;
    static_cast<CPipe*>(CObject::GetByName("ISPNotifCh02"))->Post(&message, 0);
  });
  // The word at offset 8 must be 2, the channel of the pipe that the message was posted to.
  EXPECT_EQ(script("receive IO_T2H\nexpect u32(address+8) == 2\n").substr(0, 14), "IO_T2H: 0xe00 ");
}

TEST_F(ControllerTest, RemembersTheLastCommands) {
  // Seventeen commands, numbered from 0: this one, the buffer returns as 1 to 15, and RESET as 16.
  // The log holds sixteen, so number 0 has dropped out and number 1 is the oldest.
  EXPECT_EQ(status("CONFIG_GET 28"), kDone);
  for (int i = 0; i < 15; ++i) EXPECT_EQ(status("CH_BUFFER_RETURN 12 2"), kDone);
  EXPECT_EQ(status("RESET 12"), kDone);
  firmware([this] { controller->Info(Printed::print); });
  const std::string text = Printed::take();
  const std::size_t log = text.find("  Command log [Last issued first]:\n");
  ASSERT_NE(log, std::string::npos);
  EXPECT_TRUE(
      text.substr(log).starts_with("  Command log [Last issued first]:\n"
                                   "    [00000016] ->        0x000002 [CISP_CMD_RESET]\n"
                                   "    [00000015] -> [CH 2] 0x000104 [CISP_CMD_CH_BUFFER_RETURN]\n"))
      << text;
  EXPECT_NE(text.find("[00000001]"), std::string::npos);
  EXPECT_EQ(text.find("[00000000]"), std::string::npos);
}

}  // namespace
