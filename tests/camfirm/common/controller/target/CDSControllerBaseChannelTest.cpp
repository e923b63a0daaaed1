/*
 * Follows a channel through set-up, configuration, reset and tear-down. Set-up creates its pools
 * and pipes, and the heap's count of allocated bytes shows whether tear-down released them again.
 * Selecting a configuration takes the sensor's size and rate from the capture and derives the
 * front end's size and the statistics windows from them. Face detection is a small state machine
 * in which the order of the calls decides whether they succeed.
 */
#include "camfirm/drivers/FE/CConfigDrv.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDynamic.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"
#include "tests/camfirm/common/controller/target/GenerationTest.h"

namespace {

class ChannelSetupTest : public GenerationTest {};

TEST_F(ChannelSetupTest, TearDownGivesEverythingBack) {
  firmware([this] {
    sDSCChannelInfo& info = channel(2);
    // Its first use allocates an object that outlives the test, so that has to happen before the
    // heap is measured.
    CConfigDrv::Instance();  // stays
    const std::uint64_t before = heap_space_allocated();
    // The second round shows that a channel can be set up again after tear-down.
    for (int i = 0; i < 2; ++i) {
      // Set beforehand to prove that set-up clears what an earlier use left.
      info.output[OUTPUT_SCL1].cropSet = true;
      EXPECT_EQ(generation->ChannelSetupBase(info), 0);
      EXPECT_FALSE(info.output[OUTPUT_SCL1].cropSet);
      ASSERT_TRUE(info.pool[POOL_DEPTH_META]);
      EXPECT_EQ(info.pool[POOL_DEPTH_META]->Id(), 2 * kPoolStride + POOL_DEPTH_META);
      EXPECT_EQ(info.pool[POOL_DEPTH_META]->BlockSize(0), 1536u);
      // The name ends in the channel's number, written with two digits.
      EXPECT_STREQ(info.pool[POOL_PREVIEW]->Name(), "MSCPreview02");
      EXPECT_FALSE(info.pool[POOL_STAT_PIXEL]);
      EXPECT_TRUE(info.pipes.offlineFaceDetectionDcn);

      EXPECT_EQ(generation->ChannelTearDownBase(info), 0);
      for (const CBufferPoolDynamic* pool : info.pool) EXPECT_FALSE(pool);
      EXPECT_FALSE(info.pipes.reprocess);
      EXPECT_EQ(heap_space_allocated(), before);
    }
  });
}

TEST_F(ChannelSetupTest, FailsWithoutMemory) {
  firmware([this] {
    CConfigDrv::Instance();  // stays
    const std::uint64_t before = heap_space_allocated();
    std::vector<void*> taken;
    // Takes blocks of 16 MiB until none is left, then of half that size, and so on down to 4 KiB.
    // Starting large keeps the list short; ending small leaves no free block of 4 KiB for set-up
    // to use.
    for (std::size_t size = 1 << 24; size >= 1 << 12; size /= 2)
      while (void* memory = _ffwMalloc(size)) taken.push_back(memory);
    EXPECT_NE(generation->ChannelSetupBase(channel(2)), 0);
    // Tear-down must cope with a channel that was only partly set up and release whatever it did
    // get. The heap comparison below fails if anything stays behind.
    generation->ChannelTearDownBase(channel(2));
    for (void* memory : taken) _ffwFree(memory);
    EXPECT_EQ(heap_space_allocated(), before);
  });
}

// Only capture 0 gets a sensor here; the other channels go without.
class ChannelConfigurationTest : public GenerationTest {
 protected:
  ChannelConfigurationTest() {
    TestCapture& capture = *generation->capture[0];
    capture.hardware.hasSensor = true;
    capture.configuration.width = 4000;
    capture.configuration.height = 3000;
    capture.configuration.frameRate = 30 << 8;
  }
};

TEST_F(ChannelConfigurationTest, WithoutASensor) {
  firmware([this] {
    generation->ChannelConfigSelect(1, 5, 0, CONTEXT_NORMAL);
    const sDSCChannelInfo& info = channel(1);
    // A channel without a sensor falls back to 640x480 and still counts as configured.
    EXPECT_EQ(info.configuration.sensor, (sBTRect{0, 0, 640, 480}));
    EXPECT_EQ(info.fes.width, 640);
    EXPECT_EQ(info.configuration.selected, 5);
    EXPECT_TRUE(info.IsConfigured());
  });
}

TEST_F(ChannelConfigurationTest, QuadraSensorHalvesTheScalersOutput) {
  firmware([this] {
    TestCapture& capture = *generation->capture[0];
    capture.hardware.sensorId = 400;
    generation->ChannelConfigSelect(0, 2, 0, CONTEXT_NORMAL);
    EXPECT_EQ(channel(0).fes.width, 4000);
    EXPECT_EQ(capture.quadraMode, 0u);
    // Configuration 3 turns quadra mode on for this sensor. The scaler then puts out 2000x1500,
    // half of 4000x3000 each way, while the recorded sensor size stays whole.
    generation->ChannelConfigSelect(0, 3, 0, CONTEXT_NORMAL);
    EXPECT_EQ(channel(0).fes.width, 2000);
    EXPECT_EQ(channel(0).fes.height, 1500);
    EXPECT_EQ(channel(0).configuration.sensor.width, 4000u);
    EXPECT_EQ(capture.quadraMode, 2u);
  });
}

TEST_F(ChannelConfigurationTest, ContextSwitchScalesTheWindowsAndBack) {
  firmware([this] {
    constexpr std::uint32_t kSwitch = 1;
    channel(0).module.sensorId = 0x164;
    generation->capture[0]->configuration.contextSwitchMode = 1;
    generation->ChannelConfigSelect(0, 0, 0, CONTEXT_NORMAL);
    // A reference into the channel, so it shows the windows as each later selection leaves them.
    std::uint32_t(&window)[12] = channel(0).statistics.coordinates;
    EXPECT_EQ(window[2], 4000u);
    // A value of the test's own: windows rebuilt from the sensor's size, not scaled, would lose
    // it.
    window[0] = 100;

    generation->capture[0]->configuration.width = 2000;
    // With kSwitch the windows are scaled by the new width over the old: 100 * 2000 / 4000 is 50,
    // and the way back doubles it to 100 again.
    generation->ChannelConfigSelect(0, 0, kSwitch, CONTEXT_HIGH_FPS);
    EXPECT_EQ(window[0], 50u);
    EXPECT_EQ(window[2], 2000u);
    EXPECT_TRUE(channel(0).focus.highFrameRate);
    generation->capture[0]->configuration.width = 4000;
    generation->ChannelConfigSelect(0, 0, kSwitch, CONTEXT_NORMAL);
    EXPECT_EQ(window[0], 100u);
    EXPECT_EQ(window[2], 4000u);
  });
}

TEST_F(ChannelConfigurationTest, ResetStopsFaceDetectionAndShowsTheWholeSensor) {
  firmware([this] {
    sDSCChannelInfo& info = channel(0);
    // Starting needs face detection enabled first. The reset thus meets it while running and has
    // to take it all the way to disabled.
    generation->FDEnable(info);
    generation->FDStart(info);
    info.zoom.isPending = true;
    info.zoom.cascade = true;
    EXPECT_EQ(generation->ChannelResetBase(0, 4), 0);
    EXPECT_EQ(info.faceDetection.state, sDSCFaceDetection::DISABLED);
    EXPECT_EQ(info.output[OUTPUT_MAIN].crop, (sBTRect{0, 0, 4000, 3000}));
    EXPECT_EQ(info.output[OUTPUT_SCL1].crop, (sBTRect{0, 0, 4000, 3000}));
    EXPECT_EQ(info.configuration.requested, 4);
    EXPECT_FALSE(info.zoom.isPending);
    EXPECT_TRUE(info.zoom.cascade);  // the host's choice
  });
}

// Stopping or disabling what is already disabled succeeds and changes nothing. Starting before
// enabling fails, and so does disabling while running: it has to be stopped first.
TEST_F(ChannelConfigurationTest, FaceDetectionStates) {
  firmware([this] {
    sDSCChannelInfo& info = channel(0);
    EXPECT_EQ(generation->FDStop(info), 0);
    EXPECT_EQ(generation->FDDisable(info), 0);
    EXPECT_NE(generation->FDStart(info), 0);
    EXPECT_EQ(generation->FDEnable(info), 0);
    EXPECT_EQ(generation->FDStart(info), 0);
    EXPECT_NE(generation->FDDisable(info), 0);
    EXPECT_EQ(generation->FDStop(info), 0);
    EXPECT_EQ(generation->FDDisable(info), 0);
    EXPECT_EQ(info.faceDetection.state, sDSCFaceDetection::DISABLED);
  });
}

}  // namespace
