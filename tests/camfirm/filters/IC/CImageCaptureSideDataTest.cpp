/*
 * Checks that a frame is held back until the extra data that belongs to it has arrived, be it a
 * thumbnail or a side data packet. The tests let the modelled sensor finish an image, see that
 * nothing was delivered, and then raise the missing interrupt themselves. Both kinds of data draw
 * on one pool of two buffers, whose fill level shows whether the camera holds one or has given it
 * back.
 */
#include "tests/camfirm/filters/IC/CaptureTest.h"

namespace capture {
namespace {

// A sensor that can stack a second read-out under its image, and send side data.
struct RichSensor : Sensor {
  using Sensor::Sensor;
  using Sensor::streamInfo_;
  bool IsSifrOnGet(std::uint64_t) const override { return sifr; }
  std::uint32_t SifrSkipRatioGet() const override { return sifr; }
  // With the second read-out on, the image takes the upper half of the lines.
  void ImageDataRegionGet(std::uint64_t, sBTRect* region) const override {
    *region = {0, 0, kWidth, sifr ? kHeight / 2u : kHeight};
  }
  void ThumbnailGet(std::uint32_t, std::uint32_t* x, std::uint32_t* y, std::uint64_t*, std::uint64_t*) const override {
    *x = 8;
    *y = 4;
  }
  void SideDataOutputEnable(bool on) override { sendsSideData = on; }

  bool sifr = false;
  bool sendsSideData = false;
};

class CaptureSideDataTest : public CaptureTest {
 protected:
  CaptureSideDataTest() {
    camera.Run();
    Connect(camera, 0, around);
    // Both pins share the pool, so a count below 2 means that either kind of data has a buffer.
    camera.BindBufferPool(0, 0, CIC_POOL_THUMBNAIL, extra.get());
    camera.BindBufferPool(0, 0, CIC_POOL_SIDE_DATA, extra.get());
    camera.Start();
  }
  ~CaptureSideDataTest() override { clockRuns = false; }

  void Start() {
    camera.ConfigurationSet(0, 0, kApplyNow);
    camera.Prepare(STREAMING_DMA);
    camera.Stream();
  }
  // Lets frames pass up to the end of one that has been read out completely.
  void AwaitFrameEnd() {
    while (!camera.frame_.endSeen || camera.frame_.count == camera.frame_.preparedAtCount) KS_delay(0, 1);
  }

  Surroundings around;
  std::unique_ptr<CBufferPool> extra = Surroundings::Pool(2, 512, 64);
  std::vector<Frame>& frames = around.output.frames;
  Open<CImageCaptureTq11> camera{"IC", nullptr, 60, 0, false};
  RichSensor& sensor = *Equip<RichSensor>(camera, 0);
};

TEST_F(CaptureSideDataTest, AStillWithASecondReadOutWaitsForItsThumbnail) {
  sensor.sifr = true;
  Start();
  Frames(3);
  ASSERT_FALSE(frames.empty());
  EXPECT_TRUE(frames.back().record.hrActive);
  EXPECT_EQ(frames.back().record.frameHeight, kHeight / 2u);

  // Alters the record of the frame under way, so that this frame asks for a thumbnail. The loop
  // below waits until its buffer has been taken.
  camera.Do([&] { camera.record_->secondRaw = camera.record_->flashActive = true; });
  while (extra->BufferInPoolGet() == 2) KS_delay(0, 1);
  frames.clear();
  AwaitFrameEnd();
  EXPECT_TRUE(frames.empty());
  // Stands for the arrival of the thumbnail, the last thing that the finished image was waiting
  // for.
  interrupt([&] { top.Raise(SensorInterfaceDmaInterrupt(0), 1u << 14); });
  ASSERT_EQ(frames.size(), 1u);
  const sHighlightRecovery& highlight = frames[0].record.highlight;
  EXPECT_EQ(std::pair(highlight.thumbnailWidth + 0, highlight.thumbnailHeight + 0), std::pair(kWidth / 8, kHeight / 4));

  // This thumbnail never comes.
  EXPECT_EQ(camera.Halt(), 0);
  // Halt answers although the thumbnail is outstanding; its buffer must be back a millisecond
  // later.
  KS_delay(0, 1);
  EXPECT_EQ(extra->BufferInPoolGet(), 2u);
  EXPECT_TRUE(around.PoolsAreFull());
}

TEST_F(CaptureSideDataTest, AFrameWithSplitPhaseDataEndsWithItsPacketAndALatePacketEndsNone) {
  auto* link = new Link(&camera);
  camera.AttachDevice(DEVICE_LPDP, link);
  sensor.streamInfo_.streams[3] = {.enabled = true, .kind = 0x31, .size = 400};
  camera.sideData_.splitPdActive = true;
  top.Unmask(SideBandOutInterrupt(0));
  const auto packet = [&] { interrupt([&] { top.Raise(SideBandOutInterrupt(0), 1u << 1); }); };
  Start();
  Frames(2);
  AwaitFrameEnd();
  EXPECT_TRUE(sensor.sendsSideData);
  EXPECT_EQ(link->bytes, 400u);
  EXPECT_TRUE(frames.empty());
  packet();
  EXPECT_EQ(frames.size(), 1u);
  // No frame is waiting for this second packet, so the count stays at one.
  packet();
  EXPECT_EQ(frames.size(), 1u);

  // Data that would overrun its buffer is not asked for.
  sensor.streamInfo_.streams[3].size = 513;
  // 513 bytes are one more than a buffer of the pool holds, so the output has to be switched off.
  AwaitFrameEnd();
  packet();
  EXPECT_FALSE(sensor.sendsSideData);

  EXPECT_EQ(camera.Halt(), 0);
  // The link is switched on once and off once, however many frames ran in between.
  EXPECT_EQ(link->switches, (decltype(link->switches){{0x31, true}, {0x31, false}}));
  EXPECT_EQ(extra->BufferInPoolGet(), 2u);
}

}  // namespace
}  // namespace capture
