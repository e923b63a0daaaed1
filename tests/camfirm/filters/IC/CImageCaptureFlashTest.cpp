/*
 * Runs the camera's flash sequence from a request through the pre-flash and the main flash to the
 * cool-down, with a fake strobe and sensor that keep what they were told. Request starts a
 * sequence, ExposureResult answers for exposure and an AWBResult event for white balance; PreFlash
 * plays these in the order the state machine accepts. A further ExposureResult leads to the main
 * flash, which tests follow with RunUntil. The main flash takes its values from flashParams, so a
 * test sets them before that call.
 */
#include <gmock/gmock.h>

#include "camfirm/bases/CAutoFocusDevice.h"
#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/drivers/POWER/CPowerSupply.h"
#include "tests/camfirm/filters/IC/CaptureTest.h"

namespace capture {
namespace {

// Keeps the last pair of either kind and answers lookups with fixed values, so that a test can
// trace a number from here to the frame records.
struct Flash : CStrobeDriver {
  explicit Flash(CObject* parent) : CStrobeDriver("Flash", parent, 0, nullptr, 0x63) {}
  void PowerOff() override {}
  int Standby(bool) override { return preFlash = armed = 0; }
  void SetPreFlash(std::uint32_t pair) override { preFlash = pair; }
  void SetStrobe(std::uint32_t pair) override { armed = pair; }
  void DurationGet(std::uint32_t* on, std::uint32_t* duty) const override { *on = 350, *duty = 10; }
  std::uint32_t GetCPreMax() override { return 0x1F04; }
  std::uint32_t GetCStrMax() override { return 0x460A; }
  std::uint32_t gStrLookup(std::uint32_t, std::uint32_t) override { return 0x900; }
  // The factor has eight fractional bits: 128 halves 0x460A to 0x2305.
  std::uint32_t AdjustMainFlash(std::uint16_t factor, std::uint32_t pair) override { return pair * factor >> 8; }

  std::uint32_t preFlash = 0;
  std::uint32_t armed = 0;
};

struct FlashSensor : Sensor {
  using Sensor::Sensor;
  int FlashOutPulseConfig(float delay, float width) override { return pulse = {delay, width}, 0; }
  int FlashOutTrigger() override { return triggered = true, 0; }
  int FlashOutRequest(bool on) override { return triggered = on, 0; }

  std::pair<float, float> pulse;
  bool triggered = false;
};

struct Supply : CPowerSupply {
  // The supply registers itself as the instance and its destructor clears that again, so it serves
  // just as long as the test keeps it in scope.
  Supply() : CPowerSupply("Supply", nullptr) { instance = this; }
  ~Supply() override { instance = nullptr; }
  // Calls for other rails leave sharedIsOn as it was: here they add false with "or", and below
  // they add true with "and".
  int TurnOnPower(std::uint64_t, ePowerRail rail) override { return sharedIsOn |= rail == RAIL_SHARED; }
  int TurnOffPower(std::uint64_t, ePowerRail rail) override { return sharedIsOn &= rail != RAIL_SHARED; }
  std::uint32_t ConvertPowerRailBitfields(std::uint64_t, ePowerRail) const override { return 0; }
  int Standby(bool) override { return 0; }
  int CmdTurnOffDevicePower(std::uint32_t) override { return 0; }

  bool sharedIsOn = true;
};

class CaptureFlashTest : public CaptureTest {
 protected:
  CaptureFlashTest() {
    camera.Run();
    Connect(camera, 0, around);
    camera.Start();
    camera.AttachDevice(DEVICE_STROBE, &flash);
    camera.Prepare(STREAMING_DMA);
    camera.Stream();
    Frames(3);
  }
  ~CaptureFlashTest() override {
    camera.Halt();
    clockRuns = false;
  }

  void Request(bool focusAssist = false) {
    sCICFlashParam params = {.mainFlashDelay = 100, .mainFlashCurrent = 0xFFFF, .strobeMaxLoad = 0x10000};
    // A recognizable value, which the first test looks for in the record of the lit frame.
    params.commandValue = 7;
    params.focusAssist = focusAssist;
    EXPECT_EQ(camera.DoFlash(0, &params), 0);
    Frames(2);
  }
  // Reports the pre-flash exposure as done and carries a copy of flashParams as they are at this
  // moment.
  void ExposureResult() {
    result = {};
    result.updateFlags = kAEUpdateRegular | kAEUpdateFlashParams;
    result.csTransition = kAENoContextTransition;
    result.exposure = 500'000;
    result.analogGain = result.ispGain = result.binningFactor = kUnityGain;
    result.vFrameSize = 2000;
    result.preflashDone = 1;
    result.flashParams = flashParams;
    camera.Do([this] { camera.AeControl(0, &result, false); });
  }
  // The exposure result has to come first, since an AWBResult posted ahead of it is ignored, as
  // the first test shows. With focusAssist the sequence goes on to kFlashPreflash2 and waits there
  // for focus.
  void PreFlash(bool focusAssist = false) {
    Request(focusAssist);
    ExposureResult();
    Frames(4);
    camera.Do([this] { camera.flashFsm_.Post(eFlashEvent::AWBResult); });
    Frames(4);
  }
  // Moves the clock a millisecond at a time, at most 2000, so it stops close to the change of
  // state and not at a frame boundary. ASSERT_EQ returns from this helper alone; the caller goes
  // on.
  void RunUntil(eFlashState state) {
    for (int ms = 0; ms < 2000 && camera.flashFsm_.Get() != state; ++ms) KS_delay(0, 1);
    ASSERT_EQ(camera.flashFsm_.Get(), state);
  }
  const sFlashMetaData& Status() { return frames.back().record.flash; }
  auto LitFrames() {
    return std::ranges::count_if(frames, [](const Frame& frame) { return frame.hostInput.flashActive; });
  }

  // Declared ahead of the camera, and so destroyed after it, because the camera is connected to it
  // and frames refers into it.
  Surroundings around;
  std::vector<Frame>& frames = around.output.frames;
  Open<CImageCaptureTq11> camera{"IC", nullptr, 60, 0, false};
  FlashSensor& sensor = *Equip<FlashSensor>(camera, 0);
  Flash& flash = *new Flash(&camera);
  sAEMetaDataIR result;
  sAEFlashParams flashParams = {};
};

TEST_F(CaptureFlashTest, RunsFromThePreFlashToTheEndOfTheCoolDown) {
  Request();
  Frames(2);
  EXPECT_EQ(flash.preFlash, 0x1F04u);
  EXPECT_EQ(Status().aePhase, 2u);
  EXPECT_EQ(Status().preflashStrength, 0x900u);

  // White balance still answers to an earlier flash, which the host has cancelled.
  camera.Do([this] { camera.flashFsm_.Post(eFlashEvent::AWBResult); });
  EXPECT_EQ(camera.flashFsm_.Get(), kFlashPreflash1);
  ExposureResult();
  Frames(4);
  EXPECT_EQ(Status().awbPhase, 2u);
  camera.Do([this] { camera.flashFsm_.Post(eFlashEvent::AWBResult); });
  // Now that exposure is done, the same event ends the pre-flash, before another frame is awaited.
  EXPECT_EQ(flash.preFlash, 0u);
  KS_delay(0, 95);
  EXPECT_EQ(camera.flashFsm_.Get(), kFlashPreflashDone);
  Frames(3);
  EXPECT_EQ(Status().aePhase, 6u);

  flashParams.result[1] = 12;
  flashParams.mainFlashValue = 128;
  flashParams.exposure = 10'000;
  ExposureResult();
  RunUntil(kFlashMain2);
  EXPECT_EQ(flash.armed, 0x2305u);
  EXPECT_TRUE(sensor.triggered);
  // The negative delay starts the pulse 1800 early, and its width spans the exposure of 10'000,
  // the read-out and 2400 more.
  EXPECT_EQ(sensor.pulse, std::pair(-1800.f, 12'400.f + frames.back().record.readoutTime));

  RunUntil(kFlashCoolDown);
  EXPECT_EQ(flash.armed, 0u);
  EXPECT_FALSE(sensor.triggered);

  // One frame at a duty of 10 % asks for ten of rest, and a request has to wait for them.
  Request();
  // Request has already let two frames pass, so this makes nine, one short of the rest; the next
  // three go beyond it.
  Frames(7);
  EXPECT_EQ(flash.preFlash, 0u);
  Frames(3);
  EXPECT_EQ(flash.preFlash, 0x1F04u);

  ASSERT_EQ(LitFrames(), 1);
  const sFlashMetaData& lit = std::ranges::find_if(frames, [](auto& f) { return f.record.flashActive; })->record.flash;
  EXPECT_EQ(std::tuple(lit.aeResult[1], lit.awbPhase, lit.commandValue), std::tuple(12u, 6u, 7u));
}

TEST_F(CaptureFlashTest, MarksOneFrameWhateverTheHighPeriod) {
  // A timed pulse ends the margin before the end of the exposure: 9000 - 500 - 2000 puts its start
  // at 6500.
  flashParams.timedPulse = 1;
  flashParams.flashOnTime = 2000;
  flashParams.exposure = 9000;
  flashParams.margin = 500;
  int flashes = 0;
  for (const std::uint32_t period : {0, 3, 4}) {
    CStrobeDriver::strobe_hi_period_frames = period;
    PreFlash();
    ExposureResult();
    RunUntil(kFlashMain2);
    EXPECT_TRUE(sensor.triggered);
    RunUntil(kFlashOff);
    // The frames are not cleared between rounds, so the count of lit ones has to grow by exactly
    // one each time.
    EXPECT_EQ(LitFrames(), ++flashes) << period;
  }
  EXPECT_EQ(sensor.pulse, std::pair(6500.f, 2000.f));
}

TEST_F(CaptureFlashTest, AStopCancelsAMainFlashThatWaitsForItsExposure) {
  PreFlash();
  // Without time on the bus the exposure cannot be written, which holds the sequence in
  // kFlashMainWaitApply for the stop to find.
  sensor.busResult = BUS_NO_TIME;
  ExposureResult();
  ASSERT_EQ(camera.flashFsm_.Get(), kFlashMainWaitApply);
  camera.CaptureStop(0, 1500);
  EXPECT_EQ(camera.flashFsm_.Get(), kFlashOff);
  EXPECT_EQ(flash.armed, 0u);
}

TEST_F(CaptureFlashTest, TheSharedSupplyReturnsEvenWithoutACoolDown) {
  camera.AttachDevice(DEVICE_STROBE, nullptr);
  Supply supply;
  for (const bool fallsSilent : {false, true}) {
    PreFlash();
    EXPECT_FALSE(supply.sharedIsOn);
    ExposureResult();
    RunUntil(kFlashMain2);
    RunUntil(kFlashOff);
    // In the first round the next frame brings the supply back. In the second the sensor has gone
    // silent, so the stop has to do it.
    sensor.dead = fallsSilent;
    if (fallsSilent)
      camera.CaptureStop(0, 1500);
    else
      Frames(1);
    EXPECT_TRUE(supply.sharedIsOn) << fallsSilent;
  }
}

TEST_F(CaptureFlashTest, EachFrameAsksFocusToSearchUnderThePreFlashUntilItHas) {
  struct Lens : CAutoFocusDevice {
    using CAutoFocusDevice::CAutoFocusDevice;
    int MoveToPosition(std::uint16_t) override { return 0; }
  };
  camera.devices_.focus = new Lens("Lens", &camera, nullptr, 0x0c);
  PreFlash(true);
  EXPECT_EQ(camera.flashFsm_.Get(), kFlashPreflash2);
  for (const Frame& frame : std::span(frames).last(3)) EXPECT_TRUE(frame.record.af.flashScanRequest);

  sAFMetaData focused = {};
  focused.flashFocusDone = 1;
  // The result goes in before the event, so flashFocusDone is known when the state machine reacts.
  camera.Do([&] {
    camera.AfControl(0, &focused);
    camera.flashFsm_.Post(eFlashEvent::AFResult);
  });
  Frames(3);
  EXPECT_EQ(Status().aePhase, 4u);
  EXPECT_FALSE(frames.back().record.af.flashScanRequest);
}

}  // namespace
}  // namespace capture
