/*
 * Drives a streaming camera with exposure results and manual commands, then checks frame by frame
 * that the settings the sensor used are those the frame's record reports. Tests fill the shared
 * result with Result and Bracket, hand it over with Send and let time pass with Frames; Echo then
 * finds the frame that reports a sequence number. Bracket appends to what Result has reset, so
 * Result comes first. Exposure counts 50 units per microsecond and 1000 per line here, so 2000
 * lines hold 2'000'000 units, or 40 ms.
 */
#include "camfirm/bases/CStrobeDriver.h"
#include "tests/camfirm/filters/IC/CaptureTest.h"

namespace capture {
namespace {

// Keeps the illuminator and the pulse width of every frame.
struct Illuminator : CStrobeDriver {
  explicit Illuminator(CObject* parent) : CStrobeDriver("Illuminator", parent, 0, nullptr, 0x55) {}
  void PowerOff() override {}
  void SetStrobe(std::uint32_t) override {}
  void DurationGet(std::uint32_t*, std::uint32_t*) const override {}
  using CStrobeDriver::ProjectorModeControl;
  // The comma makes the call return 0 after the type and width have been kept.
  int ProjectorModeControl(eStrobeType type, std::uint32_t, std::uint32_t, std::uint32_t width,
                           ProjectorMode*) override {
    return pulses.emplace_back(type, width), 0;
  }
  std::vector<std::pair<std::uint32_t, std::uint32_t>> pulses;
};

class CaptureExposureTest : public LoneCameraTest {
 protected:
  CaptureExposureTest() {
    Start(STREAMING_DMA);
    Frames(3);
  }

  // Clears the shared result, then describes one regular update. Clearing also sets bktCount back
  // to zero, so the entries of an earlier bracket do not linger. The returned reference lets a
  // caller change one more field in the same statement.
  sAEMetaDataIR& Result(std::uint16_t number, std::uint32_t exposure, std::uint16_t gain) {
    result = {};
    result.updateFlags = kAEUpdateRegular;
    result.csTransition = kAENoContextTransition;
    result.sequenceNumber = number;
    result.exposure = exposure;
    result.analogGain = gain;
    result.ispGain = result.binningFactor = kUnityGain;
    result.vFrameSize = 2000;
    return result;
  }
  // Appends an entry at bktCount and returns it, so that a test can mark it as first or last. The
  // index is taken before the count goes up, which numbers three calls 0, 1 and 2.
  EITUpdateParams& Bracket(std::uint32_t exposure, std::uint16_t gain) {
    EITUpdateParams& entry = result.bktPrimary[result.bktCount];
    entry.updateFlags = kAEUpdateRegular;
    entry.exposure = exposure;
    entry.analogGain = gain;
    entry.ispGain = kUnityGain;
    entry.vFrameSize = 2000;
    entry.bktIndex = result.bktCount++;
    return entry;
  }
  void Send() {
    camera.Do([this] { camera.AeControl(0, &result, false); });
  }

  // Returns the first delivered frame that echoes a result.
  const Frame* Echo(std::uint16_t number) const {
    // The pointer reaches into frames, which lets tests look at neighbours with [-1] or [i]. More
    // frames may move the storage, so tests fetch it after the frames they need have arrived.
    const auto frame = std::ranges::find_if(frames, [&](auto& f) { return f.record.ae.sequenceNumber == number; });
    return frame != frames.end() ? &*frame : nullptr;
  }

  void ExpectRecordsMatchTheSensor() {
    for (const Frame& frame : frames) {
      // Tests number their results from 1, so 0 means that none of them is behind this frame.
      if (frame.record.ae.sequenceNumber == 0) continue;
      SCOPED_TRACE(frame.image);
      const Sensor::Settings& exposed = sensor.exposed.at(frame.image);
      EXPECT_EQ(frame.record.ae.exposure, exposed.exposure);
      EXPECT_EQ(frame.record.ae.analogGain, exposed.gain);
      EXPECT_EQ(frame.record.ae.sensorDigitalGain, exposed.digitalGain);
      // The host gets microseconds: 100'000 units become 2000.
      EXPECT_EQ(frame.hostAE.exposureTime, exposed.exposure / 50);
      EXPECT_EQ(frame.hostAE.analogGain, exposed.gain);
    }
  }

  sAEMetaDataIR result;
};

TEST_F(CaptureExposureTest, AnExposureAndItsGainActOnTheSameFrameWhichReportsThem) {
  // First one result at a time, then one for every frame, so that the queue never drains.
  for (std::uint16_t i = 1; i <= 8; ++i) {
    // Result 1 asks for 100'000 units, analog gain 0x140 and digital gain 0x110. Each later result
    // changes all three, so a frame that mixes two results cannot match.
    Result(i, 100'000 * i, 0x100 + 0x40 * i).ispGain = 0x100 + 0x10 * i;
    result.luxMean = 10 * i;
    Send();
    Frames(i < 3 ? 4 : 1);
  }
  Frames(4);

  ExpectRecordsMatchTheSensor();
  for (std::uint16_t i = 1; i <= 8; ++i) {
    ASSERT_TRUE(Echo(i)) << i;
    EXPECT_EQ(Echo(i)->record.ae.exposure, 100'000u * i);
    EXPECT_EQ(Echo(i)->record.ae.analogGain, 0x100 + 0x40 * i);
    // The gain was asked for as ispGain, but here the sensor applies it, so the record reports it
    // as sensorDigitalGain.
    EXPECT_EQ(Echo(i)->record.ae.sensorDigitalGain, 0x100 + 0x10 * i);
  }
  // Results 3 to 8 went out one per frame, so they have to sit on six images in a row.
  EXPECT_EQ(Echo(8)->image - Echo(3)->image, 5);
  EXPECT_EQ(frames.back().record.ae.luxMean, 80);
  EXPECT_EQ(frames.back().record.ae.status, 0);
  ExpectCleanStop();
}

// Result 1 wants 3'000'000 units where 2000 lines hold 2'000'000. The missing factor of 1.5 turns
// gain 0x600 into 0x900, of which 0x800 goes to the analog gain and the remaining 0x900 / 0x800,
// or 0x120, to ispGain. The manual result is cut to its 2500 lines too, but keeps the gain it
// asked for.
TEST_F(CaptureExposureTest, GainMakesUpForAnExposureThatDoesNotFitUnlessItIsManual) {
  Result(1, 3'000'000, 0x600);
  Send();
  Frames(4);
  Result(2, 3'000'000, 0x600).aeSequenceMode = kAESequenceManual;
  result.vFrameSize = 2500;
  Send();
  Frames(4);

  ExpectRecordsMatchTheSensor();
  ASSERT_TRUE(Echo(1) && Echo(2));
  const sAEMetaData &fitted = Echo(1)->record.ae, &manual = Echo(2)->record.ae;
  EXPECT_EQ(fitted.exposure, 2'000'000u);
  EXPECT_EQ(fitted.analogGain, 0x800);
  EXPECT_EQ(fitted.ispGain, 0x120);
  EXPECT_EQ(manual.exposure, 2'500'000u);
  EXPECT_EQ(manual.analogGain, 0x600);
  // 2500 lines of 20 microseconds make 50 ms, which is 20 frames a second with eight fractional
  // bits.
  EXPECT_EQ(Echo(2)->record.frameRate, 20 * 256);
}

// Going from 200'000 to 600'000 units at the same gain would triple the brightness in one step.
// Gain 0x200 on the last short frame makes it go 1, 2, 3 instead.
TEST_F(CaptureExposureTest, AnIntermediateGainSmoothsTheFrameBeforeTheNewExposure) {
  Result(1, 200'000, 0x100);
  Send();
  Frames(4);
  Result(2, 600'000, 0x100).updateFlags |= kAEUpdateIntermediateGain;
  result.intermediateGain = 0x200;
  Send();
  Frames(4);

  ExpectRecordsMatchTheSensor();
  ASSERT_TRUE(Echo(2));
  EXPECT_EQ(Echo(2)[-1].record.ae.analogGain, 0x200);
  EXPECT_EQ(Echo(2)[-1].record.ae.exposure, 200'000u);
  EXPECT_EQ(Echo(2)->record.ae.analogGain, 0x100);
}

// One result numbered 10 is spread over frames 10, 11 and 12, and the preview's 500'000 units come
// back on frame 13 without a new result.
TEST_F(CaptureExposureTest, BracketsFollowEachOtherAndThePreviewIsRestored) {
  Result(1, 500'000, 0x200);
  Send();
  Frames(4);
  Result(10, 0, 0).bktValid = 1;
  result.ispGain = 0x300;  // The head repeats the last entry.
  Bracket(100'000, 0x180).bktFirst = 1;
  Bracket(900'000, 0x280).bktRatio = 0x55;
  Bracket(1'500'000, 0x380).bktLast = 1;
  // Only the last entry gets this gain, so the same value in the head must not show on the first
  // two.
  result.bktPrimary[2].ispGain = 0x300;
  Send();
  Frames(8);

  ExpectRecordsMatchTheSensor();
  const Frame* first = Echo(10);
  ASSERT_TRUE(first && Echo(13));
  EXPECT_TRUE(first[-1].record.ae.bktStartsNext);
  const std::uint32_t exposures[] = {100'000, 900'000, 1'500'000, 500'000};
  for (int i = 0; i < 4; ++i) {
    const sAEMetaData& ae = first[i].record.ae;
    EXPECT_EQ(ae.sequenceNumber, 10 + i);
    EXPECT_EQ(ae.exposure, exposures[i]);
    // The product of both gains is compared, so the check holds however 0x300 is split between
    // sensor and ISP.
    EXPECT_EQ(ae.sensorDigitalGain * ae.ispGain >> 8, i == 2 ? 0x300 : 0x100);
    EXPECT_EQ(first[i].hostAE.bktValid, i < 3);
    EXPECT_EQ(first[i].record.bracketNotFirst, i == 1 || i == 2);
  }
  EXPECT_EQ(first[1].hostAE.bktRatio, 0x55u);
}

// The properties set beforehand are matched to the bracket by position: entry 0 requests a reflow,
// entry 1 merges one, and the types run 1, 0, 2. The fourth frame lies outside the bracket and has
// none of them.
TEST_F(CaptureExposureTest, TheFramesOfAUnifiedBracketAreWhatTheHostWantsOfEach) {
  constexpr std::uint8_t kTypes[] = {1, 0, 2};
  constexpr sAWBReflowParam kReflow[] = {{1, 0}, {0, 1}, {0, 0}};
  camera.UBCaptureFramePropertySet(0, kTypes, kReflow, 3);
  Result(10, 0, 0).bktValid = 1;
  Bracket(100'000, 0x180).bktFirst = 1;
  Bracket(200'000, 0x180);
  Bracket(300'000, 0x180).bktLast = 1;
  for (EITUpdateParams& entry : result.bktPrimary) entry.bktMode = kBracketUnified;
  Send();
  Frames(8);

  const Frame* first = Echo(10);
  ASSERT_TRUE(first && Echo(13));
  for (int i = 0; i < 4; ++i) {
    const sMetaData& record = first[i].record;
    EXPECT_EQ(record.captureFrameType, i < 3 ? kTypes[i] : 0);
    EXPECT_EQ(record.awbReflowRequest, i == 0);
    EXPECT_EQ(record.awbReflowMerge, i == 1);
  }
}

TEST_F(CaptureExposureTest, ADeadBusFillsTheQueueWithoutHarmAndTheUpdatesResume) {
  sensor.busResult = 1;
  // No frames are awaited between the 70 results, so they pile up until the queue is full.
  for (std::uint16_t i = 1; i <= 70; ++i) Result(i, 10'000 * i, 0x100), Send();
  Frames(3);
  const std::string text = LogCapture::take();
  EXPECT_NE(text.find("AETrigger i2c fail!"), std::string::npos);
  EXPECT_NE(text.find("AE update queue is full"), std::string::npos);
  // A result whose write has failed must not be echoed.
  EXPECT_FALSE(Echo(1));

  sensor.busResult = 0;
  Frames(5);
  // Result 1 has waited in the queue and is not among those that found it full.
  EXPECT_TRUE(Echo(1));
  ExpectRecordsMatchTheSensor();
  ExpectCleanStop();
}

TEST_F(CaptureExposureTest, AFailedWriteAddsNoPhotographToABracket) {
  Result(10, 0, 0).bktValid = 1;
  Bracket(100'000, 0x180).bktFirst = 1;
  Bracket(200'000, 0x180);
  Bracket(300'000, 0x180).bktLast = 1;
  Send();
  // Steps one frame at a time, at most five, to the first bracket frame, so that the bus fails
  // while the rest of the bracket is still under way.
  for (int i = 0; i < 5 && !Echo(10); ++i) Frames(1);
  sensor.busResult = 1;
  Frames(2);
  sensor.busResult = 0;
  Frames(8);
  EXPECT_EQ(std::ranges::count_if(frames, [](const Frame& frame) { return frame.record.ae.bktValid != 0; }), 3);
}

TEST_F(CaptureExposureTest, ManualCommandsAreTimedLikeResults) {
  // Five frames give a command time to reach the records before the newest one is returned.
  const auto last = [this] { return Frames(5), frames.back().record; };
  // 7000 microseconds are 350'000 units, and 20 frames a second need 50'000 / 20 = 2500 lines.
  camera.ManualExposureGainSet(0, 7000, 0x240, 0x130, 0x120, 20 * 256, 77, kApplyNow);
  sMetaData record = last();
  EXPECT_EQ(record.ae.exposureTime, 7000u);
  EXPECT_EQ(record.ae.ispGain, 0x130);
  EXPECT_EQ(record.ae.vFrameSize, 2500u);
  EXPECT_EQ(frames.back().hostAE.hostTag, 77u);
  EXPECT_EQ(sensor.exposed.back(), (Sensor::Settings{350'000, 0x240, 0x120}));

  // 45'000 microseconds fill 2250 lines, and the frame shrinks from 2500 to that length instead of
  // holding the earlier rate.
  camera.ManualExposureTimeSet(0, 45'000, kApplyNow);
  record = last();
  EXPECT_EQ(record.ae.vFrameSize, 2250u);
  EXPECT_EQ(sensor.exposed.back(), (Sensor::Settings{2'250'000, 0x240, 0x120}));

  // Ten frames a second take 5000 lines. The raise-only request may not slow the camera down, so
  // 2250 stay; the fixed one gets its 5000.
  camera.ManualFrameRateSet(0, 10 * 256, MANUAL_FRAME_RATE_RAISE_ONLY, kApplyNow);
  EXPECT_EQ(last().ae.vFrameSize, 2250u);
  camera.ManualFrameRateSet(0, 10 * 256, MANUAL_FRAME_RATE_FIXED, kApplyNow);
  EXPECT_EQ(last().ae.vFrameSize, 5000u);

  // Those with tags have a frame each. More of them than the queue holds end with the last one, and its tag.
  camera.Do([this] {
    for (std::uint32_t tag = 1; tag <= 70; ++tag)
      camera.CmdExposureGainSet({7000 + 100 * tag, 0x200, kUnityGain, kUnityGain, 0, tag});
    // Changes the gain alone, so the end state joins the exposure and tag of command 70 (14'000
    // microseconds, 700'000 units) with gain 0x240.
    camera.CmdAGCSet(0x240);
  });
  Frames(64);
  EXPECT_EQ(std::ranges::count(frames, 40u, [](const Frame& frame) { return frame.hostAE.hostTag; }), 1);
  EXPECT_EQ(last().ae.exposureTime, 14'000u);
  EXPECT_EQ(frames.back().hostAE.hostTag, 70u);
  EXPECT_EQ(sensor.exposed.back(), (Sensor::Settings{700'000, 0x240, kUnityGain}));

  const sCICFlashParam flash = {};
  EXPECT_EQ(camera.DoFlash(0, &flash), 0);
  // With a flash requested, the manual gain must not take hold.
  camera.ManualAnalogGainSet(0, 0x400, kApplyNow);
  EXPECT_EQ(last().ae.analogGain, 0x240);
}

// The test gives both sync points of each frame itself, since only the IR camera has the read-out sync.
TEST_F(CaptureExposureTest, ARepeatingPatternKeepsEachIlluminatorWithItsExposure) {
  auto* illuminator = new Illuminator(&camera);
  camera.Do([&] {
    camera.devices_.strobe = illuminator;
    std::vector<std::uint32_t> reported;
    const auto run = [&](int count) {
      illuminator->pulses.clear();
      reported.clear();
      for (int i = 0; i < count; ++i) {
        // Read ahead of the triggers, because they may program the next exposure, while the pulse
        // belongs to the one the sensor already holds.
        const std::uint32_t programmed = sensor.exposure;
        camera.AEUpdateTrigger(true);
        camera.AEUpdateTrigger(false);
        reported.push_back(camera.record_->ae.strobe.type);
        if (reported.back() == 0) continue;
        EXPECT_EQ(camera.record_->ae.exposure, programmed);
        EXPECT_EQ(illuminator->pulses.back(), std::pair(reported.back(), programmed / 50));
      }
    };

    Result(1, 0, 0).aeSequenceMode = kAESequenceRepeatIR;
    result.updateFlags |= kAEUpdateStrobe;
    Bracket(100'000, 0x200);
    Bracket(150'000, 0x100);
    result.bktStrobe[0].type = STROBE_FLOOD;
    result.bktStrobe[1].type = STROBE_DENSE;
    camera.AeControl(0, &result, false);
    run(6);
    // Flood is 3 and dense is 4. The first round reports 0, since the exposure it programs acts
    // one round later; then the two entries alternate.
    EXPECT_EQ(reported, (std::vector<std::uint32_t>{0, 3, 4, 3, 4, 3}));

    // Replaces the exposure of the illuminator named in strobe.type. The dense exposure of 150'000
    // units is already in the sensor and still gives 3000 microseconds; at its next turn the new
    // 250'000 give 5000, while flood stays at 2000.
    Result(2, 250'000, 0x200).aeSequenceMode = kAESequenceRepeatIRExposure;
    result.strobe.type = STROBE_DENSE;
    camera.AeControl(0, &result, false);
    run(4);
    EXPECT_EQ(illuminator->pulses, (decltype(illuminator->pulses){{4, 3000}, {3, 2000}, {4, 5000}, {3, 2000}}));

    Result(3, 200'000, 0x200).aeSequenceMode = kAESequenceRepeatIRExposure;
    result.strobe.type = STROBE_FLOOD;
    camera.AeControl(0, &result, false);
    run(2);
    EXPECT_EQ(illuminator->pulses, (decltype(illuminator->pulses){{4, 5000}, {3, 4000}}));

    // The three rounds after the cancel make a single call, with type 0 and the 5000 microseconds
    // of the dense exposure that was still in the sensor.
    Result(4, 0, 0).aeSequenceMode = kAESequenceRepeatIRCancel;
    camera.AeControl(0, &result, false);
    run(3);
    EXPECT_EQ(illuminator->pulses, (decltype(illuminator->pulses){{0, 5000}}));
    EXPECT_EQ(camera.AEUpdatesPending(true), 0u);
  });
}

}  // namespace
}  // namespace capture
