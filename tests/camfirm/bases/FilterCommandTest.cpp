/*
 * Sends commands to filters and checks what reaches them and what comes back. A call such as
 * GainSet packs its arguments into a command, which the filter's CmdProcessor receives. Served
 * records the command and lets a handler read the data and reply, for whichever base class is
 * under test. Exposure uses the deferral of its base instead, which holds commands back until a
 * trigger message arrives on the input pipe.
 */
#include <functional>
#include <vector>

#include "camfirm/bases/CAFBase.h"
#include "camfirm/bases/CAFilterBase.h"
#include "camfirm/bases/CAWBBase.h"
#include "camfirm/bases/CaptureCommands.h"
#include "camfirm/bases/ExposureCommands.h"
#include "camfirm/bases/FocusCommands.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolStatic.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "tests/camfirm/FrameworkTest.h"

namespace {

using FilterCommandTest = FrameworkTest;

// A filter whose commands the test serves.
template <typename Base>
struct Served : Base {
  template <typename... Arguments>
  explicit Served(Arguments... arguments) : Base("Filter", nullptr, 50, arguments...) {
    // The filter needs its task, since calls such as PropertyRead depend on CmdProcessor handling
    // the command.
    this->Spawn(4096, 0, nullptr, false);
  }
  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t, void* data) override {
    codes.push_back(code);
    lastLength = length;
    // Without a handler the command returns 0 but gets no reply, which is how the tests make a
    // read come back empty.
    if (handler) handler(data);
    return 0;
  }

  std::function<void(void*)> handler;
  std::vector<std::int32_t> codes;
  std::uint64_t lastLength = 0;
};

struct CaptureBase : CICBase {
  using CICBase::CICBase;
  using CICBase::Input;
  using CICBase::IsChannelStarted;
  int Run() override { return 0; }
};

// Keeps the gains that it is given, with their channels.
struct Exposure : CAEBase {
  Exposure() : CAEBase("AE", nullptr, 50, 2) { Spawn(4096, 0, nullptr, false); }
  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t capacity, void* data) override {
    // Clamps the channel inside the data before the dispatch, so that a command run now and one
    // held back both carry a channel that exists.
    CommandChannelClamp(data);
    deferredCommands_.Dispatch(CChannelCmd(data).Now(), code, length, capacity, data, CmdGainSet);
    return 0;
  }
  // Dispatch takes this as a plain callback, so it is static and gets the filter as its first
  // argument.
  static void CmdGainSet(void* filter, std::uint64_t, std::uint64_t, void* data) {
    const CChannelCmd command(data);
    static_cast<Exposure*>(filter)->gains.emplace_back(command.Channel(), command.Get<AECmd::GainSet>().value);
  }

  using Gains = std::vector<std::pair<std::uint64_t, std::uint16_t>>;
  Gains gains;
};

TEST_F(FilterCommandTest, DeferredCommandsRunInOrderAtTheTriggerAndTheSeventeenthIsLost) {
  CPipe input("Input", nullptr, 2);
  Exposure filter;
  filter.BindInput(0, 0, 0, &input);
  filter.Start();
  filter.ChannelStart(0);
  Exposure::Gains expected = {{1, 999}};
  // All seventeen calls return 0: the caller is not told that the last one found the sixteen
  // places taken.
  for (std::uint16_t gain = 1; gain <= 17; ++gain) EXPECT_EQ(filter.GainSet(0, gain, kApplyAtTrigger), 0);
  // Runs at once, ahead of the gains already waiting, which is why expected starts with 999.
  filter.GainSet(1, 999, kApplyNow);

  ffwMsg trigger{};
  trigger.WordSet(MsgWord(16, 0, eMsgClass::Data));
  input.Post(&trigger, 0);
  EXPECT_EQ(filter.gains, expected) << "other data is no trigger";

  trigger.command.code = -4;
  input.Post(&trigger, 0);
  // The second trigger finds nothing left, as each deferred command runs once.
  input.Post(&trigger, 0);
  for (std::uint16_t gain = 1; gain <= 16; ++gain) expected.emplace_back(0, gain);
  EXPECT_EQ(filter.gains, expected);
}

TEST_F(FilterCommandTest, TheChannelLosesItsFlagAndStopsAtTheLastOne) {
  Exposure filter;
  // The top bit is dropped, which leaves channel 0; the 5 below exceeds the two channels and
  // becomes 1.
  filter.GainSet(0x80000000, 1, kApplyNow);
  filter.GainSet(5, 2, kApplyNow);
  EXPECT_EQ(filter.gains, (Exposure::Gains{{0, 1}, {1, 2}}));
}

TEST_F(FilterCommandTest, RepliesComeBackInBothFormsAndARefusedReadGivesZero) {
  Served<CAFilterBase> single(1, 1, 1);
  Served<CAEBase> multi(2);
  std::uint32_t value = 77;
  // No handler is set yet, so no reply arrives, and the 77 must give way to 0.
  EXPECT_EQ(multi.PropertyRead(1, 20, &value), 0);
  EXPECT_EQ(value, 0u);

  single.handler = [](void* data) {
    const CFilterCmd command(data);
    command.Reply(AlgorithmCmd::PropertyRead{0, command.Get<AlgorithmCmd::PropertyRead>().id + 1});
  };
  single.PropertyRead(10, &value);
  EXPECT_EQ(value, 11u);
  EXPECT_EQ(single.lastLength, 12u);

  multi.handler = [](void* data) {
    const CChannelCmd command(data);
    command.Reply(AlgorithmCmd::PropertyRead{0, command.Get<AlgorithmCmd::PropertyRead>().id + 2});
  };
  multi.PropertyRead(1, 20, &value);
  EXPECT_EQ(value, 22u);
  // The form that carries a channel takes 24 bytes, against 12 without one.
  EXPECT_EQ(multi.lastLength, 24u);
}

TEST_F(FilterCommandTest, AFocusGetSendsTheCallersRecordAndReplacesIt) {
  Served<CAFBase> filter(4);
  filter.handler = [](void* data) {
    auto command = CChannelCmd(data).Get<AFCmd::EarlyOutParamGet>();
    // Doubling proves both directions: 8 can only come back if the caller's 4 was sent along.
    command.value.fraction *= 2;
    CChannelCmd(data).Reply(command);
  };
  sAFEarlyOutParams params{1, 2, 3, 4};
  filter.EarlyOutParamGet(0, &params);
  EXPECT_EQ(params.fraction, 8);
}

TEST_F(FilterCommandTest, ListsArePaddedAndCutToTheirRoom) {
  const std::uint8_t list[40] = {3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
  Served<CAEBase> exposure(2);
  std::vector<std::uint8_t> sessions;
  exposure.handler = [&](void* data) {
    const auto command = CChannelCmd(data).Get<AECmd::MultiCamSessionSet>();
    sessions.assign(std::begin(command.value.session), std::end(command.value.session));
  };
  // Two sessions leave four of the six places, which are filled with 255; the count of 40 below is
  // cut to six.
  exposure.MultiCamSessionSet(0, 2, list);
  EXPECT_EQ(sessions, (std::vector<std::uint8_t>{3, 4, 255, 255, 255, 255}));
  exposure.MultiCamSessionSet(0, 40, list);
  EXPECT_EQ(sessions, (std::vector<std::uint8_t>{3, 4, 5, 6, 7, 8}));

  Served<CaptureBase> capture(0, 1, 11);
  ICCmd::UBCaptureFramePropertySet frames;
  capture.handler = [&](void* data) { frames = CChannelCmd(data).Get<ICCmd::UBCaptureFramePropertySet>(); };
  capture.UBCaptureFramePropertySet(0, list, nullptr, 40);
  EXPECT_EQ(frames.count, 12);
  // With the count cut from 40 to 12, the last type is list[11] = 14. The missing reflow list
  // gives zeros.
  EXPECT_EQ(frames.frameTypes[11], 14);
  EXPECT_EQ(frames.reflow[0].reflow, 0);
}

TEST_F(FilterCommandTest, CaptureTakesSystemChannelNumbers) {
  CPipe pipe("Pipe", nullptr, 1);
  // The first argument is the system number of the filter's one channel: BindInput accepts 3 and
  // refuses 2, while IsChannelStarted counts from 0.
  Served<CaptureBase> capture(3, 1, 11);
  CMultiFilter& filter = capture;
  EXPECT_EQ(filter.BindInput(3, 0, CIC_INPUT_AWB, &pipe), 0);
  EXPECT_EQ(capture.Input(CIC_INPUT_AWB), &pipe);
  EXPECT_NE(filter.BindInput(2, 0, CIC_INPUT_AWB, &pipe), 0);
  filter.Start();
  EXPECT_TRUE(capture.IsChannelStarted(0));
  filter.Stop();
  EXPECT_FALSE(capture.IsChannelStarted(0));
}

TEST_F(FilterCommandTest, CaptureReportsSizesAndRefusals) {
  Served<CaptureBase> capture(0, 1, 11);
  capture.handler = [](void* data) {
    auto command = CChannelCmd(data).Get<ICCmd::DeviceNVMGet>();
    // The write goes through the pointer in the command and must show up in the caller's buffer;
    // the byte count returns in the reply.
    command.buffer[0] = static_cast<std::uint8_t>(command.offset);
    command.bytes /= 2;
    CChannelCmd(data).Reply(command);
  };
  std::uint8_t buffer[8] = {};
  std::uint32_t bytes = sizeof buffer;
  capture.DeviceNVMGet(0, CIC_DEVICE_STORAGE, buffer, 100, &bytes);
  EXPECT_EQ(buffer[0], 100);
  EXPECT_EQ(bytes, 4u);

  capture.handler = [](void* data) {
    auto command = CChannelCmd(data).Get<ICCmd::SensorHsOutputLevelSet>();
    // A result other than zero in the reply makes the call return kFailed.
    command.result = command.level > 400;
    CChannelCmd(data).Reply(command);
  };
  EXPECT_EQ(capture.SensorHsOutputLevelSet(0, 400), 0);
  EXPECT_EQ(capture.SensorHsOutputLevelSet(0, 401), kFailed);
}

TEST_F(FilterCommandTest, ABusyCaptureTimesOutItsStopAndDoesNotHoldUpThePostAfterStart) {
  Served<CaptureBase> capture(0, 1, 11);
  // Keeps the filter busy for 100, so a stop with a limit of 10 gives up while command 195 still
  // runs.
  capture.handler = [](void*) { KS_delay(0, 100); };
  capture.PostStreamingStart(0);
  EXPECT_EQ(capture.CaptureStop(0, 10), kFailed);
  EXPECT_LT(machine.clock.now(), 20 * kMillisecond);
  EXPECT_EQ(capture.CaptureStop(0, 500), 0);
  // There is only one 9: the stop that timed out never reached the handler.
  EXPECT_EQ(capture.codes, (std::vector<std::int32_t>{195, 9}));
}

TEST_F(FilterCommandTest, TheFocusFilterGivesItsOutputBufferBackWhenItStops) {
  struct Focus : Served<CAFBase> {
    using CAFBase::RequestOutputBuffer;
    using Served::Served;
  };
  const unsigned long size = 2048, alignment = 8;
  // The pool has a single buffer, so its count tells whether the filter holds it.
  CBufferPoolStatic pool("Results", nullptr, 1, 1, &size, &alignment, nullptr);
  Focus filter(4);
  EXPECT_FALSE(filter.RequestOutputBuffer());
  filter.BindBufferPool(0, 0, CAFBase::POOL_RESULT, &pool);
  filter.Start();
  EXPECT_TRUE(filter.RequestOutputBuffer());
  EXPECT_EQ(pool.BufferInPoolGet(), 0u);
  filter.Stop();
  EXPECT_EQ(pool.BufferInPoolGet(), 1u);
}

TEST_F(FilterCommandTest, WhiteBalanceOutputsGoToTheirChannelsPipeAndDoNotWait) {
  struct WhiteBalance : Served<CAWBBase> {
    using CAWBBase::OutputData;
    using CAWBBase::outputMessage_;
    using Served::Served;
  };
  // The pipe has room for one message: the first output fills it and the second must fail instead
  // of waiting. Channel 0 fails earlier because only channel 1 is bound.
  CPipe pipe("Pipe", nullptr, 1);
  WhiteBalance filter(2);
  pipe.AttachFilter(&filter);
  filter.outputMessage_.WordSet(MsgWord(8, 0, eMsgClass::Data));
  filter.BindOutput(1, 0, CAWB_OUTPUT_ALGOCONTROL, &pipe);
  EXPECT_EQ(filter.OutputData(0, CAWB_OUTPUT_ALGOCONTROL), kFailed);
  EXPECT_EQ(filter.OutputData(1, CAWB_OUTPUT_ALGOCONTROL), 0);
  EXPECT_EQ(filter.OutputData(1, CAWB_OUTPUT_ALGOCONTROL), kFailed);
}

}  // namespace
