/*
 * Checks how the camera drives a focus lens and which frame is the first to report a move. Move
 * sends a focus result, the actuator keeps the positions it is driven through, and FramesBefore
 * counts the frames up to the echo. The tests run once without and once with a timer that steps
 * the lens, and TimerRun plays that timer's interrupts. Stream hands the timer over, so a test has
 * to call it before it moves anything.
 */
#include "camfirm/bases/CAutoFocusDevice.h"
#include "camfirm/drivers/GPIO/CGPIODriverISP.h"
#include "camfirm/drivers/TIMER/CISPTimer.h"
#include "camfirm/filters/IC/IcProperties.h"
#include "tests/camfirm/filters/IC/CaptureTest.h"

namespace capture {
namespace {

// An actuator that keeps the positions through which it was driven.
struct Actuator : CAutoFocusDevice {
  // Starts in standby, so the camera has to wake the lens before a move; MoveToPosition checks
  // that.
  explicit Actuator(CObject* parent) : CAutoFocusDevice("Actuator", parent, nullptr, 0x0c) { state_ = DEVICE_STANDBY; }

  int Standby(bool on) override { return state_ = on ? DEVICE_STANDBY : DEVICE_ACTIVE, 0; }
  int MoveToPosition(std::uint16_t position) override { return MoveToPosition(position, 0); }
  // The fraction counts 65536ths: 100 with 32768 is kept as 100.5.
  int MoveToPosition(std::uint16_t position, std::uint16_t fraction) override {
    EXPECT_EQ(state_, DEVICE_ACTIVE);
    position_ = position;
    path.push_back(position + fraction / 65536.0);
    return 0;
  }
  std::uint32_t SettlingTimeGet() const override { return settlingUs; }
  void SoftwareSlewRateControlConfigGet(CAutoFocusSoftwareSlewRateConfigGet* config, bool) const override {
    *config = {.stepSize = 6, .stepDelay = settlingUs, .stepControl = true, .maxStep = 3};
  }
  int EnableAFRingingControlGet(std::uint8_t* enable) const override { return *enable = 1, 0; }

  std::uint32_t settlingUs = 10'000;
  std::vector<double> path;
};

// The parameter says whether the camera has a timer with which to step the lens.
class CaptureFocusTest : public LoneCameraTest, public testing::WithParamInterface<bool> {
 protected:
  CaptureFocusTest() {
    camera.AttachDevice(DEVICE_FOCUS, lens);
    TimerRun();
  }
  ~CaptureFocusTest() override { camera.Halt(); }  // The camera must not outlive its timer while it streams.

  void Stream() {
    if (GetParam()) camera.timers_.focus = &timer;
    Start(STREAMING_DMA);
    Frames(3);
  }

  void Move(std::uint16_t moveSeq, std::uint16_t target) {
    sAFMetaData result = {};
    result.moveKind = sAFMetaData::kMoveLens;
    result.moveSeq = moveSeq;
    result.targetPosition = target;
    result.manualRequestId = sAFMetaData::kNoRequest;
    camera.Do([&] { camera.AfControl(0, &result); });
  }

  // Returns how many frames were delivered before the first that echoes a move.
  std::size_t FramesBefore(std::uint16_t moveSeq) const {
    // Gives the number of frames when none echoes the move, so that the at() of the caller fails.
    return std::ranges::find_if(frames, [=](auto& f) { return f.record.af.moveSeq == moveSeq; }) - frames.begin();
  }

  Actuator* lens = new Actuator(&camera);

 private:
  // Every period ends within two milliseconds.
  void TimerRun() {
    // Renews itself every two milliseconds for as long as the clock runs.
    interruptAfter(2, [this] {
      if (!clockRuns) return;
      TimerRun();
      if (!timer.IsStarted()) return;
      // Stopped before the signal, so that a period started in answer to it is not cut off.
      timer.Stop();
      KS_ISRsignal(camera.Trigger(IC_TRIGGER_FOCUS_FSM));
    });
  }

  CISPTimerTq11 timer{"Timer", nullptr, CGPIODriverISP::kBlock, 8, 24'000'000};
};

TEST_P(CaptureFocusTest, AMoveIsEchoedOnceTheLensNoLongerBlursTheFrames) {
  std::uint16_t moveSeq = 0;
  const auto latency = [&](std::uint32_t settlingUs, std::uint16_t target) {
    lens->settlingUs = settlingUs;
    Stream();
    // Drops the frames from before the move, so that the count starts with it.
    frames.clear();
    Move(++moveSeq, target);
    Frames(7);
    EXPECT_EQ(lens->PositionGet(), target);
    const std::size_t before = FramesBefore(moveSeq);
    EXPECT_EQ(frames.at(before).record.af.targetPosition, target);
    EXPECT_FALSE(frames.at(before).record.af.moveInProgress);
    EXPECT_EQ(frames.back().record.af.moveSeq, moveSeq);
    ExpectCleanStop();
    return before;
  };
  const std::size_t quick = latency(10'000, 80);
  EXPECT_GE(quick, 1u);
  // Settling for 10 ms already spoils part of one frame, so three frames and 5 ms cost three more,
  // not four.
  EXPECT_EQ(latency(3 * kFrameMs * 1000 + 5000, 200), quick + 3);  // The fourth frame is blurred in part.
}

TEST_P(CaptureFocusTest, AResultThatAsksForTheSamePlaceIsEchoedWithoutAMove) {
  Stream();
  Move(1, 80);
  Frames(4);
  lens->path.clear();
  Move(2, 80);
  Frames(2);
  EXPECT_EQ(frames.back().record.af.moveSeq, 2);
  EXPECT_TRUE(lens->path.empty());
}

TEST_P(CaptureFocusTest, TheLensParksAtAStopAndReturnsAtTheNextStart) {
  Stream();
  camera.FocusPositionSet(0, 7, 120, kApplyNow);
  Frames(4);
  EXPECT_EQ(frames.back().record.af.targetPosition, 120);
  EXPECT_EQ(camera.focus_.settledRequestId, 7u);

  // The stop drives the lens to 0, but the camera remembers 120: nothing requests it again before
  // the second Stream.
  ExpectCleanStop();
  EXPECT_EQ(lens->PositionGet(), 0);
  EXPECT_EQ(lens->StateGet(), DEVICE_STANDBY);
  Stream();
  EXPECT_EQ(lens->PositionGet(), 120);
}

TEST_P(CaptureFocusTest, OnlyAShortTimedMoveLandsSoftly) {
  Stream();
  camera.PropertyWrite(0, IC_PROPERTY_FOCUS_MULTI_STEP, 1);
  lens->path.clear();
  for (const std::uint16_t target : {100, 102, 101}) Move(target, target), Frames(3);
  // The ways from 100 to 102 and back to 101 are split in four, in steps of 0.5 and 0.25. The
  // longer move to 100 goes in one jump, as do the three moves without a timer.
  const std::vector<double> stepped = {100, 100.5, 101, 101.5, 102, 101.75, 101.5, 101.25, 101};
  EXPECT_EQ(lens->path, (GetParam() ? stepped : std::vector<double>{100, 102, 101}));
}

INSTANTIATE_TEST_SUITE_P(Timer, CaptureFocusTest, testing::Bool());

}  // namespace
}  // namespace capture
