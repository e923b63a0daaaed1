/*
 * Runs a camera with a projector driver on a modelled bus and chip, and checks which light each
 * frame gets and what the frames report about it. The driver's register writes pass through
 * ProjectorBus into the chip's model, and Light() reads the resulting currents once a frame as a
 * string of letters. A test sets a sequence or a script, starts the stream, disturbs it, and
 * compares the letters, the error bits and the log. The camera has to be running and connected
 * before the projector is attached, and halted before the driver is deleted.
 */
#include <gmock/gmock.h>

#include "camfirm/drivers/I2C/CSMBusControllerDummy.h"
#include "camfirm/drivers/STROBE/CStrobeDrelt.h"
#include "camfirm/drivers/TIMER/CISPTimer.h"
#include "camfirm/filters/IC/IcProperties.h"
#include "camfirm/service/CMotionService.h"
#include "standins/camhw/board/ProjectorChip.h"
#include "tests/camfirm/filters/IC/CaptureTest.h"

namespace capture {
namespace {

using camhw::ProjectorChip;
using testing::HasSubstr;

// The modes that the driver brings along.
enum eMode : std::uint16_t { kDark = 0, kSparse = 1, kDense = 3, kFlood = 5 };

// Hands the driver's transfers straight to the chip's model.
struct ProjectorBus : CSMBusControllerDummy {
  ProjectorBus() : CSMBusControllerDummy("Bus", nullptr) {}
  // Reads run on from the register that reg names: 0x7C with a length of 2 gives 0x7C and 0x7D. An
  // address other than the chip's fails.
  int Read(std::uint16_t address, const std::uint8_t* reg, std::size_t, std::uint8_t* to, std::size_t length,
           std::uint32_t) override {
    if (address != chip.kAddress) return BUS_FAILED;
    for (std::size_t i = 0; i < length; ++i) to[i] = chip.readRegister(static_cast<std::uint8_t>(*reg + i));
    return BUS_OK;
  }
  // The write reaches the model before the call returns, so nothing stays queued. The comma makes
  // the result BUS_OK whatever the model does with the value.
  int EnqueueQuickWrite(std::uint16_t, std::uint32_t reg, std::size_t, std::uint32_t value, std::size_t,
                        std::uint32_t) override {
    return chip.writeRegister(static_cast<std::uint8_t>(reg), static_cast<std::uint8_t>(value)), BUS_OK;
  }

  ProjectorChip chip;
};

class CaptureProjectorTest : public CaptureTest {
 protected:
  CaptureProjectorTest() {
    camera.Run();
    Connect(camera, 0, around);
    camera.Start();
    camera.AttachDevice(DEVICE_STROBE, projector);
    camera.Do([this] {
      camera.ProjectorInit();
      camera.hostMeta_.Toggle(kHostMetaProjector);
    });
  }
  // The order matters: the stream ends, the camera lets go of the driver, and then the driver is
  // deleted while bus and camera, being members, still exist.
  ~CaptureProjectorTest() override {
    camera.Halt();
    clockRuns = false;
    camera.AttachDevice(DEVICE_STROBE, nullptr);
    delete projector;
  }

  // Slots that the list leaves out hold mode 64 with no repeats, which is none of the modes above,
  // so an empty list gives no light. The list must not exceed 64 pairs.
  void Sequence(std::initializer_list<std::pair<std::uint16_t, std::uint16_t>> slots) {
    std::uint16_t modes[64], repeats[64] = {};
    std::ranges::fill(modes, 64);
    for (std::size_t i = 0; i < slots.size(); ++i) std::tie(modes[i], repeats[i]) = slots.begin()[i];
    camera.ProjectorSequenceSet(0, modes, repeats);
  }
  void Stream() {
    camera.Prepare(STREAMING_DMA);
    camera.Stream();
    while (sensor.frames < 2) KS_delay(0, 1);
    KS_delay(0, 5);
  }
  void SwitchOn(std::initializer_list<std::pair<std::uint16_t, std::uint16_t>> slots = {{kSparse, 1}}) {
    Sequence(slots);
    camera.LEDTorchSet(0, 0);
    Stream();
  }

  // What the chip is set to give in each of the next frames. The throttled dots are "t".
  std::string Light(int count) {
    std::string light;
    for (; count > 0; --count) {
      Frames(1);
      // The order of the tests decides: dense wins over sparse, and sparse over flood. Above 400
      // mA the sparse dots count as full.
      const double sparse = chip.milliamps(chip.kSparse);
      light += chip.milliamps(chip.kDense)   ? 'D'
               : sparse > 400                ? 's'
               : sparse                      ? 't'
               : chip.milliamps(chip.kFlood) ? 'F'
                                             : '.';
    }
    return light;
  }
  // Takes the frames out of the list, so a second call covers just those that came in between.
  std::uint16_t ReportedErrors() {
    std::uint16_t errors = 0;
    for (const Frame& frame : std::exchange(frames, {})) errors |= frame.hostInput.captureErrors;
    return errors;
  }

  Surroundings around;
  std::vector<Frame>& frames = around.output.frames;
  ProjectorBus bus;
  ProjectorChip& chip = bus.chip;
  Open<CImageCaptureTq11> camera{"IC", nullptr, 60, 0, false};
  Sensor& sensor = *Equip(camera, 0);
  CStrobeDriver* projector = CStrobeDrelt::IsAttached(&bus, "Projector", &camera, 3);
};

TEST_F(CaptureProjectorTest, TheSequenceSetsLightAndExposureAndTheFramesSaySo) {
  SwitchOn({{kDense, 2}, {kFlood, 1}, {kDark, 1}, {kSparse, 1}});
  // The cycle is five frames long, so a whole one begins within the first five letters and ends by
  // the ninth. Ten frames are enough at any phase.
  EXPECT_THAT(Light(10), HasSubstr("DDF.s"));
  EXPECT_THAT(log.take(), testing::Not(testing::AnyOf(HasSubstr("not the same"), HasSubstr("may missed"))));

  int floods = 0;
  for (const Frame& frame : std::span(frames).subspan(2)) {
    const sCIspMetaDataSharedProjector& light = frame.hostProjector;
    EXPECT_EQ(sensor.exposed[frame.image].exposure, light.pulseWidth * 50) << frame.image;
    EXPECT_NEAR(light.ntcActive / 32.0, 24.4, 0.2);
    if (light.kind != light.kFlood) continue;
    ++floods;
    EXPECT_EQ(std::tuple(light.mainCurrents[2], light.pulseWidth, frame.record.ae.strobe.type),
              std::tuple(222, 1000, 3));
  }
  EXPECT_GE(floods, 1);

  sProjectorUsage usage;
  camera.ProjectorUsageGet(0, &usage);
  EXPECT_GE(usage.counters.highB, 4 * 2940u);
  EXPECT_EQ(usage.counters.c % 1000, 0u);

  Sequence({{kSparse, 1}});  // Nothing is left of the longer one.
  Frames(1);
  camera.PropertyWrite(0, IC_PROPERTY_PROJECTOR_PATTERN, 3);
  // One frame in three is lit. Six letters that start at one of three phases need at most eight
  // frames.
  EXPECT_THAT(Light(8), HasSubstr("..s..s"));
}

TEST_F(CaptureProjectorTest, AScriptTakesOverAndAnEmptyOneDoesNot) {
  SwitchOn();
  camera.Do([this] { camera.ProjectorScriptLoad("# nothing\n"), camera.ProjectorScriptEnable(); });
  EXPECT_EQ(Light(3), "sss");
  camera.Do([this] {
    // The first letter expected below still comes from the old sequence. D is the first line,
    // played once; F and s are the two lines between 0xF0 and 0xF1, which repeat.
    camera.ProjectorScriptLoad("1 900 900 0 0 2000\r\n0xF0 0\n1 0xFFFF 0 200 0 900\n1 500 0 0 0 900\n0xF1 16777215\n");
    camera.ProjectorScriptEnable();
  });
  EXPECT_EQ(Light(8), "sDFsFsFs");
}

TEST_F(CaptureProjectorTest, ATestScriptStepsTheSensor) {
  camera.Do([this] { camera.ProjectorScriptLoad("#!framelength\n0 0x1400 0 0x200\n0 0x7000 0 0x300\n"); });
  Stream();
  // The gain runs one step ahead of the rate: 0x1400, or 20 fps, from the first line meets the
  // gain of the second. A frame later the second line's 112 fps is cut to 25, and the gain is the
  // first line's again.
  EXPECT_EQ(std::tuple(sensor.rate, sensor.gain), std::tuple(0x1400, 0x300));
  Frames(1);
  EXPECT_EQ(std::tuple(sensor.rate, sensor.gain), std::tuple(25 * 256, 0x200));  // No faster than the mode.
}

TEST_F(CaptureProjectorTest, TheFrameOfAnOvercurrentIsKeptBack) {
  SwitchOn();
  Frames(2);
  const std::uint32_t last = std::exchange(frames, {}).back().record.frameNumber;
  // Marks the frame under way. Its number, last + 1, is used up although it is not delivered.
  camera.Do([this] { camera.frame_.errors |= IcFrameState::kOvercurrent; });
  Frames(2);
  EXPECT_EQ(frames.front().record.frameNumber, last + 2);
}

class CaptureProjectorOffTest : public CaptureProjectorTest, public testing::WithParamInterface<int> {};

TEST_P(CaptureProjectorOffTest, StaysOff) {
  // The parameter picks one way to switch the light off. The fifth kills the sensor first, so the
  // stop must finish without its frames; the sixth starts a new stream, which has to stay dark.
  const std::function<void()> ways[] = {
      [&] { camera.LEDTurnOff(0); },
      [&] { camera.ProjectorForceOff(0), camera.LEDTorchSet(0, 0); },
      [&] { Sequence({}); },
      [&] { camera.Halt(); },
      [&] { sensor.dead = true, camera.Halt(); },
      [&] { camera.Halt(), camera.LEDTorchSet(0, 0), camera.LEDTurnOff(0), Stream(); },
      [&] { camera.ProjectorWDTSet(0, 10); },
      [&] { chip.setNtcSample(20); },
      [&] { chip.interrupt(0x7C, 1); },
      [&] { camera.Do([&] { camera.StreamPauseCommand(false); }), Frames(2); },
  };
  SwitchOn();
  ASSERT_EQ(Light(2), "ss");
  ways[GetParam()]();
  Frames(1);
  EXPECT_EQ(Light(6), "......");

  sensor.dead = false;
  camera.Halt();
  EXPECT_FALSE(chip.armed());
  EXPECT_EQ(camera.timers_.projector, nullptr);
}
// Range leaves out its end, so this gives 0 to 9. It has to grow with the array of ways, or a new
// entry is not run.
INSTANTIATE_TEST_SUITE_P(EachWay, CaptureProjectorOffTest, testing::Range(0, 10));

TEST_F(CaptureProjectorTest, ComesBackAfterAPause) {
  SwitchOn();
  camera.Do([&] { camera.StreamPauseCommand(false); });
  Frames(5);
  camera.Do([&] { camera.StreamPauseCommand(true); });
  Frames(2);
  EXPECT_EQ(Light(2), "ss");
}

TEST_F(CaptureProjectorTest, AHazardThrottlesThePulsesOnceTheLimitIsReached) {
  CMotionService motion("Motion", nullptr, 16, 2);
  auto report = [&, time = std::uint64_t{0}](std::uint16_t flags) mutable {
    const sTarvekState state = {.time = ++time, .flags = flags};
    motion.AddTarvekState(&state);
  };
  const std::function<void(bool)> hazards[] = {
      [&](bool on) { report(on ? sTarvekState::kInPocket : 0); },
      [&](bool on) { camera.Do([&] { camera.PDESafetyUpdate(on << 16 | PATTERN_DENSE, 1, 0); }); }};

  SwitchOn({{kDense, 1}});
  for (const auto& hazard : hazards) {
    ReportedErrors();
    hazard(true);
    EXPECT_EQ(Light(27), std::string(27, 'D'));  // 1.07 s at this rate
    // Once the limit is reached, ten dark frames are followed by a single throttled sparse pulse
    // in place of the dense one.
    EXPECT_EQ(Light(12), "..........t.");
    EXPECT_EQ(ReportedErrors(), IcFrameState::kProjectorHazard | IcFrameState::kProjectorError);
    hazard(false);
    EXPECT_EQ(Light(2), "DD");
    EXPECT_THAT(log.take(), HasSubstr("Pulses resumed. Projector Back On."));
  }

  // state starts at 9 so that the 0 must come from the call. Each of the two hazards lasted 27 +
  // 12 = 39 frames, the value expected in both records.
  std::uint32_t state = 9, offCount = 0, record[7] = {};
  camera.ProjectorRequest(0, 3, 4, &state, &offCount, record, 12);
  EXPECT_EQ(std::tuple(state, offCount, record[0], record[1]), std::tuple(0, 2, 39, 39));
}

TEST_F(CaptureProjectorTest, FloodPulsesThatComeTooFastSwitchItOff) {
  SwitchOn({{kFlood, 1}});
  EXPECT_EQ(Light(9), "FFFFFFFFF");
  sensor.TotalVSizeSet(800);
  // 800 lines of 20 µs take 16 ms, so the sensor's size and the model's pace have to change
  // together.
  sensor.frameMs = 16;
  EXPECT_EQ(Light(8), "FFF.....");
  Frames(2);
  EXPECT_EQ(ReportedErrors(), IcFrameState::kFloodPulseCount);
}

TEST_F(CaptureProjectorTest, AnErrorReachesTheHostsMetadata) {
  SwitchOn();
  camera.PropertyWrite(0, IC_PROPERTY_PROJECTOR_CONTROL, IcProjectorState::kFilterErrorsEachFrame);
  chip.interrupt(0x7C, 0x01);
  chip.interrupt(0x82, 0x10);
  chip.registers_[0x0A] = 7;
  Frames(12);
  const auto failed = std::ranges::find_if(frames, [](const Frame& frame) { return frame.hostProjector.errors[0]; });
  ASSERT_NE(failed, frames.end());
  // The bits of both interrupts share one word: 0x01 lands in the top byte, 0x10 in the lowest.
  // The 7 from the register sits in the low bits of the throttle word.
  EXPECT_EQ(std::pair(failed->hostProjector.errors[0], failed->hostProjector.throttle),
            std::pair(0x0100'0010u, 0x8000'0007u));
  // This must come after the checks on failed, because it empties the vector that the iterator
  // points into.
  EXPECT_EQ(ReportedErrors(), IcFrameState::kProjectorInterrupt | IcFrameState::kProjectorThrottle);
  EXPECT_THAT(log.take(), testing::AllOf(HasSubstr("START TRACKING. 01"), HasSubstr("OVERCURRENT TRACKING CLEARED")));
}

TEST_F(CaptureProjectorTest, TheRadarHearsOfEachWindowBetweenThePulses) {
  CISPTimerTq11 timer("Timer", nullptr, 0x2'2BAA'4000, 8, 24'000'000);
  camera.timers_.projector = &timer;
  camera.projector_.supervision.DebugFlagsSet(IcProjectorState::kFloodChecks | IcProjectorState::kTraceTables);
  camera.Do([&] { EXPECT_EQ(camera.ProjectorTarvekSignal(1, IcRadarState::kWindowEnd, 0), kFailed); });
  SwitchOn();
  EXPECT_THAT(log.take(), HasSubstr("ProjectorTarvekSignal 1 1 40000"));

  // Stopping the timer and signalling its event by hand ends the window at a moment that the test
  // picks. The camera must then start the timer again by itself.
  timer.Stop();
  KS_signal(camera.Trigger(IC_TRIGGER_PROJECTOR_TIMER));
  Frames(1);
  EXPECT_THAT(log.take(), testing::ContainsRegex("Signal 1 2 0 @.*Signal 1 3 360[34]"));
  EXPECT_TRUE(timer.IsStarted());
  camera.Halt();
  EXPECT_FALSE(timer.IsStarted());
}

}  // namespace
}  // namespace capture
