/*
 * Streams a single camera from a modelled sensor in its different modes and checks what is
 * delivered, what is dropped and how a stream ends. Start() and Frames() move the stream along,
 * the delivered frames gather in a list, and ExpectCleanStop() closes most runs. Faults are set as
 * flags on the models, such as a dead sensor or an output that keeps its buffers. Since the same
 * camera is started again within a test, anything that a stop leaves behind shows up in the next
 * start.
 */
#include "tests/camfirm/filters/IC/CaptureTest.h"

namespace capture {
namespace {

using CaptureStreamingTest = LoneCameraTest;

bool Logged(const char* text) { return LogCapture::take().find(text) != std::string::npos; }

// The sensor's first frame passes, so every test's first delivered image is its second.
TEST_F(CaptureStreamingTest, EveryModeDeliversConsecutiveFramesAndGivesEverythingBack) {
  // The alternative OTF mode reports plain OTF as its origin and SIF_DMA reports DMA, so origin is
  // listed apart from mode. Standby delivers nothing but must still stop cleanly.
  const struct {
    eStreamingMode mode;
    bool delivers, image, statistics;
    eStreamingMode origin;
  } cases[] = {
      {STREAMING_DMA, true, true, true, STREAMING_DMA},
      {STREAMING_OTF, true, false, true, STREAMING_OTF},
      {STREAMING_OTF_ALT, true, false, true, STREAMING_OTF},
      {STREAMING_DMA_OTF, true, true, true, STREAMING_DMA_OTF},
      {STREAMING_SIF_DMA, true, true, false, STREAMING_DMA},
      {STREAMING_STANDBY, false, false, false, STREAMING_STANDBY},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.mode);
    frames.clear();
    around.statisticsOutput.frames.clear();
    Start(c.mode);
    Frames(10);
    EXPECT_EQ(frames.size() >= 8, c.delivers);
    EXPECT_EQ(around.statisticsOutput.frames.size() >= 8, c.statistics);
    for (std::uint32_t i = 0; i < frames.size(); ++i) {
      // The list was emptied before the start, so this also shows that numbering begins at 0 again
      // with each stream.
      EXPECT_EQ(frames[i].record.frameNumber, i);
      EXPECT_EQ(frames[i].record.rawPixelInfo.frameOrigin, c.origin);
      EXPECT_EQ(frames[i].hasImage, c.image);
      EXPECT_TRUE(frames[i].hasHostMetadata);
    }
    EXPECT_EQ(camera.frame_.dropped, 0u);
    ExpectCleanStop();
  }
}

TEST_F(CaptureStreamingTest, TheRecordDescribesTheImageThatItTravelsWith) {
  const std::uint32_t initial[] = {2u << 28 | 0x300, 12'000 | 60u * 256 << 16, ~0u, 0};  // Gain 3, 12 ms, 60 fps.
  camera.Do([&] { camera.DataProcessor(CIC_INPUT_AE, sizeof initial, const_cast<std::uint32_t*>(initial)); });
  Start(STREAMING_DMA);
  Frames(7);

  // 60 fps were asked for, but the sensor's mode allows 25, kept in 1/256 steps. The 12,000 µs
  // become 600,000 at 50 clocks per microsecond.
  EXPECT_EQ(sensor.rate, 25 * 256);
  EXPECT_EQ(sensor.gain, 0x300);
  EXPECT_EQ(sensor.exposure, 600'000u);
  ASSERT_GE(frames.size(), 5u);
  for (std::uint32_t i = 0; i < 5; ++i) {
    const sMetaData& record = frames[i].record;
    EXPECT_EQ(frames[i].image, static_cast<std::int32_t>(i + 1));
    EXPECT_EQ(record.timestamp - frames[0].record.timestamp, i * kFrameMs * top.IspTimestampFrequency() / 1000);
    EXPECT_EQ(record.startingUp, i < 2);
    EXPECT_EQ(record.sensorId, 0x123u);
    EXPECT_EQ(record.ae.exposureTime, 12'000u);
    EXPECT_EQ(record.ae.analogGain, 0x300);
    EXPECT_EQ(record.blackLevel, 64 << 6);
    // The gain makes up for the range that the black level takes away: 256 * 1024 / 960 gives 273,
    // a little above the 256 that stands for 1.
    EXPECT_EQ(record.ae.rangeGain, 256 * 1024 / (1024 - 64));
    EXPECT_EQ(record.readoutTime, 20u * kHeight);
    EXPECT_EQ(frames[i].info.width, kWidth);
    EXPECT_EQ(frames[i].info.height, kHeight);
  }
}

TEST_F(CaptureStreamingTest, ASavedExposureThatNoLongerFitsIsMadeUpForByGain) {
  camera.handOver_.saved.enabled = true;
  camera.stream_.initExposureTimeUs = 30'000;
  camera.stream_.fastRestart = true;
  Start(STREAMING_DMA);
  Frames(3);
  ExpectCleanStop();

  sensor.maxExposureUs = 12'000;
  Start(STREAMING_DMA);
  // Of the saved 30,000 µs just 12,000 fit. The gain rises by the same ratio to keep the
  // brightness: 256 * 30,000 / 12,000 = 640. The sensor is still configured only once, as the
  // restart is a fast one.
  EXPECT_EQ(sensor.exposure, 600'000u);
  EXPECT_EQ(sensor.gain, 640);
  EXPECT_EQ(sensor.configurations, 1);
}

TEST_F(CaptureStreamingTest, WhiteBalanceResultsReachLaterFramesAndShadingIsHeldUntilTheStop) {
  const auto results = Surroundings::Pool(2, 0x20000);
  const auto deliver = [&](eCICInput pin) {
    CBuffer* buffer = results->Get(0);
    std::memset(reinterpret_cast<void*>(buffer->address[0]), 0, buffer->size[0]);
    if (pin == CIC_INPUT_AWB) BufferRecord<sAWBMetaData>(buffer)->gains[0] = 0x2345;
    camera.Do([&] { camera.BufferProcessor(pin, 1, &buffer, 0, nullptr); });
  };
  Start(STREAMING_DMA);
  Frames(3);
  deliver(CIC_INPUT_AWB);
  deliver(CIC_INPUT_LSC);
  Frames(3);
  EXPECT_EQ(frames.front().record.awb.gains[0], 0x1dbb);
  EXPECT_EQ(frames.back().record.awb.gains[0], 0x2345);
  // The white balance buffer has come back after use, while the shading buffer is held until the
  // stop.
  EXPECT_EQ(results->BufferInPoolGet(), 1u);
  ExpectCleanStop();
  EXPECT_EQ(results->BufferInPoolGet(), 2u);
}

TEST_F(CaptureStreamingTest, FramesAreDroppedWhileThePipelineHoldsTheBuffersAndFlowAgainAfterwards) {
  for (const eStreamingMode mode : {STREAMING_DMA, STREAMING_OTF, STREAMING_DMA_OTF, STREAMING_SIF_DMA}) {
    SCOPED_TRACE(mode);
    frames.clear();
    around.output.keeps = true;
    Start(mode);
    Frames(12);
    const std::size_t held = frames.size();
    EXPECT_LE(held, 6u);
    around.output.keeps = false;
    around.output.kept.clear();
    Frames(6);
    ASSERT_GE(frames.size(), held + 3);
    // Frames that were dropped still use up their numbers, so the last number runs ahead of the
    // count of delivered frames.
    EXPECT_GT(frames.back().record.frameNumber, 14u);
    EXPECT_EQ(frames.back().record.sensorId, 0x123u);
    ExpectCleanStop();
  }
}

TEST_F(CaptureStreamingTest, AFrameEndsOnlyWhenBothItsSourceAndItsDmaAreDone) {
  Start(STREAMING_DMA);
  Frames(3);
  // A dead sensor raises nothing by itself, which leaves both interrupts to the test. Each order
  // is tried, and the frame may leave only on the second one.
  sensor.dead = true;
  const auto source = [&] { top.Raise(eAispInterruptSource::SourceDone, SourceDoneBit(SensorInterfaceSource(0))); };
  const auto dma = [&] { top.Raise(SensorInterfaceDmaInterrupt(0), kImageDone); };
  using Step = std::function<void()>;
  for (const auto& [first, second] : {std::pair<Step, Step>(source, dma), std::pair<Step, Step>(dma, source)}) {
    const std::size_t before = frames.size();
    interrupt(first);
    EXPECT_EQ(frames.size(), before);
    interrupt(second);
    EXPECT_EQ(frames.size(), before + 1);
  }
}

TEST_F(CaptureStreamingTest, ASlowStatisticsFilterDelaysTheArmingButDoesNotStopTheStream) {
  around.statisticsOutput.answers = false;
  Start(STREAMING_DMA);
  Frames(12);
  EXPECT_TRUE(Logged("CaptureDataSend2Stat ffwSemaWait timeout!"));
  EXPECT_GE(frames.size(), 4u);
  ExpectCleanStop();
}

TEST_F(CaptureStreamingTest, AMissedArmCostsOneFrame) {
  Start(STREAMING_OTF);
  Frames(3);
  top.missNextGo = true;
  Frames(6);
  EXPECT_EQ(camera.errors_.missedArm, 1u);
  // Without a gap the last number would be size() - 1. Being equal to size(), it shows that
  // exactly one frame is missing.
  EXPECT_EQ(frames.back().record.frameNumber, frames.size());
  ExpectCleanStop();
}

// The stop meets every phase of the start and of a frame, with a live sensor and with one that dies at that moment.
TEST_F(CaptureStreamingTest, AStopIsAnsweredAtAnyTimeAndTheNextStartWorks) {
  for (const eStreamingMode mode :
       {STREAMING_DMA, STREAMING_OTF, STREAMING_DMA_OTF, STREAMING_SIF_DMA, STREAMING_STANDBY}) {
    // Steps of 9 ms do not divide a frame of 40 ms evenly, so the stop falls on other phases in
    // each of the three frames: 9, 18, 27 and 36, then 5, 14 and so on.
    for (unsigned ms = 0; ms < 3 * kFrameMs; ms += 9) {
      for (const bool dead : {false, true}) {
        SCOPED_TRACE(testing::Message() << "mode " << mode << " after " << ms << " dead " << dead);
        sensor.dead = false;
        Start(mode);
        if (ms) KS_delay(0, ms);
        sensor.dead = dead;
        ExpectCleanStop();
        // Ends the test at the first combination that fails, whose trace names it; later ones
        // would start from a broken state.
        ASSERT_FALSE(HasFailure());
      }
    }
    // An image that never came would show what its buffer held before.
    std::int32_t last = -1;
    for (const Frame& frame : frames) {
      // Frames of all starts in this mode are still in the list, so the image numbers must rise
      // across the stops too. The other modes are not checked.
      if (mode != STREAMING_DMA) break;
      EXPECT_GT(frame.image, std::exchange(last, frame.image));
    }
    frames.clear();
  }
  sensor.dead = false;
  Start(STREAMING_DMA);
  Frames(5);
  EXPECT_GE(frames.size(), 3u);
}

TEST_F(CaptureStreamingTest, AStopIsAnsweredWhenThePipelineNeverProgramsTheFrame) {
  around.output.answers = false;
  Start(STREAMING_OTF);
  Frames(3);
  ASSERT_EQ(camera.fsm_.Get(), IC_STATE_OTF_ARMING);
  ExpectCleanStop();
}

TEST_F(CaptureStreamingTest, AStopWaitsForThePreparationThatItInterrupts) {
  camera.Prepare(STREAMING_DMA);
  // Prepare returns before the sensor is configured, so the stop meets the preparation halfway. It
  // must let the configuration finish, yet never start the sensor.
  ASSERT_EQ(sensor.configurations, 0);
  ExpectCleanStop();
  EXPECT_EQ(sensor.configurations, 1);
  EXPECT_EQ(sensor.starts, 0);
}

TEST_F(CaptureStreamingTest, TheHostsFramesLeaveTheSensorAlone) {
  camera.Prepare(STREAMING_HOST_RAW);
  Frames(1);
  EXPECT_EQ(sensor.configurations, 0);
  ExpectCleanStop();
}

TEST_F(CaptureStreamingTest, WithoutASensorAStartLeadsBackToIdle) {
  camera.AttachDevice(DEVICE_SENSOR, nullptr);
  camera.Prepare(STREAMING_DMA);
  EXPECT_EQ(camera.fsm_.Get(), IC_STATE_IDLE);
  EXPECT_TRUE(top.IsQuiet());
}

TEST_F(CaptureStreamingTest, StoppingTheFilterEndsARunningStream) {
  Start(STREAMING_DMA);
  Frames(3);
  camera.Stop();
  KS_delay(0, 1);
  EXPECT_FALSE(sensor.IsStreaming());
  EXPECT_TRUE(around.PoolsAreFull());
}

TEST_F(CaptureStreamingTest, TheStreamRestartsAfterAReceiverErrorAndAfterTheFrameTimeout) {
  const sBTRect region = {250, 250, 500, 500};
  Start(STREAMING_DMA);
  camera.CameraControlROISet(0, &region);
  Frames(4);
  KS_signal(camera.Trigger(IC_TRIGGER_MIPI_ERROR));
  Frames(1);
  EXPECT_EQ(sensor.starts, 2);
  frames.clear();
  Frames(8);
  ASSERT_GE(frames.size(), 3u);
  // The region was set before the restart and has to survive it.
  EXPECT_EQ(frames.back().record.cameraControlRoi, region);

  sensor.dead = true;
  Frames(5);
  EXPECT_TRUE(Logged("Frame done timeout!"));
  EXPECT_EQ(sensor.starts, 3);
  sensor.dead = false;
  frames.clear();
  Frames(8);
  EXPECT_GE(frames.size(), 3u);
  ExpectCleanStop();
}

TEST_F(CaptureStreamingTest, QueuedCommandsRunAtTheFrameBoundaryOrWhenNoneComes) {
  // The callback is a plain function pointer, so its lambda cannot capture and counts in a static.
  // That is reset here because it outlives the test.
  static int runs;
  runs = 0;
  const auto queue = [&] {
    camera.Do([&] {
      auto* entry = static_cast<CMsgQueue::sEntry*>(camera.commands_.pool.Get());
      *entry = {};
      entry->callback = [](void*, std::uint64_t, std::uint64_t, void*) { ++runs; };
      entry->data[sizeof(std::uint64_t)] = kApplyNow;  // After the channel.
      // The entry is filled in completely before the event is posted, since the event makes the
      // camera look at it.
      camera.commands_.current = entry;
      camera.fsm_.Post(IC_EVENT_COMMAND);
    });
  };
  camera.stream_.flags = 0;  // No recovery.
  Start(STREAMING_DMA);
  Frames(3);
  queue();
  EXPECT_EQ(runs, 0);
  Frames(1);
  EXPECT_EQ(runs, 1);

  sensor.dead = true;
  queue();
  Frames(5);
  // No frame boundary comes from a dead sensor, so the command runs once the wait for the frame is
  // given up. The next one has nothing left to wait for and runs at once.
  EXPECT_EQ(runs, 2);
  queue();
  EXPECT_EQ(runs, 3);
}

TEST_F(CaptureStreamingTest, APauseLetsTwoFramesPassAndIsNotResumedBeforeTheLastOneHasEnded) {
  const auto send = [&](std::uint32_t resume) {
    std::uint32_t word = 3u << 28 | resume;
    camera.Do([&] { camera.DataProcessor(CIC_INPUT_AE, sizeof word, &word); });
  };
  Start(STREAMING_DMA);
  Frames(3);
  send(0);
  const std::int32_t before = sensor.frames;
  while (sensor.IsStreaming()) KS_delay(0, 1);
  EXPECT_EQ(sensor.frames, before + 3);

  const std::uint64_t paused = machine.clock.now();
  send(1);
  EXPECT_TRUE(sensor.IsStreaming());
  // The resume comes back only after the last frame has ended, about one frame time later, and the
  // sensor is then streaming already.
  EXPECT_NEAR((machine.clock.now() - paused) / kMillisecond, kFrameMs + 1, 1);

  send(0);
  Frames(20);
  // A paused stream brings no frames for 20 frame times, and this must not be taken for a timeout.
  EXPECT_FALSE(Logged("Frame done timeout!"));
  ExpectCleanStop();
  EXPECT_EQ(camera.pause_.histogram[0], 1);
  EXPECT_EQ(camera.pause_.histogram[3], 1);
}

TEST_F(CaptureStreamingTest, APoolOfRecordsMustHoldAWholeRecord) {
  // Eight bytes short of a record, so the camera has to refuse the pool.
  const auto small = Surroundings::Pool(1, sizeof(sMetaData) - 8);
  camera.Do([&] { EXPECT_EQ(camera.BufferPool(CIC_POOL_META, small.get()), kFailed); });
}

}  // namespace
}  // namespace capture
