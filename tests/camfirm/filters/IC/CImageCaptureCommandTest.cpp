/*
 * Sends commands to one camera and checks their effect in the sensor, the frames put out, the log
 * or the answers. Tests that need running frames call Stream() first and then let Frames() pass
 * before they look, since a gain, an orientation or a zoom is not expected to show at once. The
 * tests of handlers, configurations, properties and memories question the camera without
 * streaming.
 */
#include "camfirm/bases/CaptureCommands.h"
#include "camfirm/bases/sZoomParam.h"
#include "camfirm/drivers/NVMParser/CNVStorage.h"
#include "camfirm/filters/IC/IcProperties.h"
#include "tests/camfirm/filters/IC/CaptureTest.h"

namespace capture {
namespace {

class CaptureCommandTest : public LoneCameraTest {
 protected:
  // The order matters: a configuration and a streaming mode are chosen before capture starts, and
  // streaming comes last. A failed ASSERT leaves only this helper, not the test that called it.
  void Stream() {
    ASSERT_EQ(camera.ConfigurationSet(0, 0, kApplyNow), 0);
    ASSERT_EQ(camera.StreamingModeSet(0, STREAMING_DMA, kApplyNow), 0);
    ASSERT_EQ(camera.CaptureStart(0), 0);
    ASSERT_EQ(camera.StreamingStart(0), 0);
    Frames(4);
  }
  // The argument serves both ways: it goes in with the request and is overwritten by the answer. A
  // property that writes nothing therefore gives the argument back.
  std::uint32_t Read(std::uint32_t property, std::uint32_t argument = 0) {
    camera.PropertyRead(0, property, &argument);
    return argument;
  }
};

TEST_F(CaptureCommandTest, EveryCodeHasAHandlerButThoseThatAreRefused) {
  std::vector<int> refused;
  // Both ends of the range lie just outside the valid codes. Of the 220 codes tried 11 are
  // refused, so 209 must have a handler; comparing the whole list catches a handler gained as well
  // as one lost.
  for (int code = -1; code <= 218; ++code)
    if (!camera.CommandFind(code)) refused.push_back(code);
  EXPECT_EQ(refused, (std::vector{-1, 96, 103, 106, 117, 118, 120, 171, 178, 208, 218}));
}

TEST_F(CaptureCommandTest, AStreamStartsAndStopsAndDescribesItsFramesToTheHost) {
  camera.SetfileInfoSet(0, 12, 34);
  Stream();
  ASSERT_FALSE(frames.empty());
  const sCIspMetaDataSharedInput& input = frames.back().hostInput;
  EXPECT_EQ(input.sensorId, 0x123u);
  EXPECT_EQ(input.rawWidth, kWidth);
  EXPECT_EQ(input.rawHeight, kHeight);
  // The rate has eight fractional bits, so 25 frames per second reads 6400.
  EXPECT_EQ(input.frameRate, 25u * 256);
  EXPECT_EQ(input.setfileSubVersion, 34u);

  EXPECT_EQ(camera.CaptureStop(0, 1500), 0);
  EXPECT_FALSE(sensor.IsStreaming());
  EXPECT_NE(LogCapture::take().find("very short start-stop"), std::string::npos);
}

TEST_F(CaptureCommandTest, HeldCommandsRunInOrderAfterTheTrigger) {
  Stream();
  camera.ManualAnalogGainSet(0, 0x200, kApplyAtTrigger);
  camera.ManualAnalogGainSet(0, 0x300, kApplyAtTrigger);
  // This one does not wait behind the two held commands, so the gain is 0x180 until the trigger.
  // Then both held commands run in the order sent and 0x300 stays; the reverse order would end at
  // 0x200.
  camera.ManualAnalogGainSet(0, 0x180, kApplyNow);
  Frames(4);
  EXPECT_EQ(sensor.gain, 0x180);
  CChannelCmd::Send(camera, 0, ICCmd::Trigger{});
  Frames(4);
  EXPECT_EQ(sensor.gain, 0x300);
}

TEST_F(CaptureCommandTest, CommandsThatDoNotFitAreDroppedAndNoRecordIsLost) {
  Stream();
  // A record lost in one round would leave fewer for the next, and its last orientation would fall
  // short of 3. The gain differs by round, so a value left from the round before cannot pass.
  for (int round = 0; round < 3; ++round) {
    for (int i = 0; i < 8; ++i) camera.ManualAnalogGainSet(0, 0x200 + round, kApplyAtTrigger);
    // No frame passes between these thirteen commands. The eight gains and orientations 0 to 3
    // fit, and orientation 4 is dropped, which is why 3 is expected below even while the gains are
    // still held.
    for (int i = 0; i < 5; ++i) camera.SetImageOrientation(0, i);
    EXPECT_NE(LogCapture::take().find("no messages, dropping this command"), std::string::npos);
    Frames(2);
    EXPECT_EQ(camera.stream_.imageOrientation, 3);
    CChannelCmd::Send(camera, 0, ICCmd::Trigger{});
    Frames(12);
    CChannelCmd::Send(camera, 0, ICCmd::Trigger{});
    Frames(4);
    EXPECT_EQ(sensor.gain, 0x200 + round);
  }
}

TEST_F(CaptureCommandTest, OnlyConfigurationsThatExistAreDescribedOrChosen) {
  sCICConfigurationGet answer;
  camera.ConfigurationGet(0, 0, &answer, CONTEXT_NONE);
  EXPECT_EQ(answer.width, kWidth);
  EXPECT_EQ(answer.frameSize, 2000u);
  EXPECT_EQ(answer.pixelClock, 50'000'000u);
  camera.ConfigurationGet(0, 1, &answer, CONTEXT_NONE);
  // The answer still held kWidth from the call before, so zero shows that it was overwritten.
  EXPECT_EQ(answer.width, 0);

  camera.ConfigurationSet(0, 0, kApplyNow);
  camera.ConfigurationSet(0, 1, kApplyNow);
  // Starts at a value that neither configuration has, so that reading 0 proves an answer was
  // written.
  std::uint32_t current = 9;
  camera.ConfigurationCurrentGet(0, &current);
  EXPECT_EQ(current, 0u);
}

TEST_F(CaptureCommandTest, AZoomReachesOneFrameWholeAndLeavesTheOtherWindows) {
  Stream();
  frames.clear();
  sZoomParam zoom;
  zoom.update.fesCrop = zoom.update.besCrop = true;
  zoom.fesCrop = {8, 4, 64, 32};
  zoom.fesSize = {48, 24};
  zoom.besCrop[1] = {2, 6, 40, 16};
  // No update flag is set for this window, so it must not reach the frames: yccCropVideo keeps its
  // full width below.
  zoom.yccWindow = {1, 1, 1, 1};
  zoom.sequence = 5;
  camera.ZoomUpdate(0, &zoom);
  Frames(4);

  EXPECT_EQ(frames.front().record.zoomSequence, 0u);
  EXPECT_EQ(frames.back().record.zoomSequence, 5u);
  // Each frame must agree with its own sequence number in full. One with sequence 5 and an old
  // crop, or the reverse, would mean that the zoom was split between frames.
  for (const Frame& frame : frames) {
    const bool zoomed = frame.record.zoomSequence == 5;
    EXPECT_EQ(frame.record.fsclCrop.x, zoomed ? 8u : 0u);
    EXPECT_EQ(frame.record.fsclOutSize.width, zoomed ? 48u : kWidth);
    EXPECT_EQ(frame.record.scalerCrop[1].height, zoomed ? 16u : kHeight);
    EXPECT_EQ(frame.record.yccCropVideo.width, kWidth);
  }
}

TEST_F(CaptureCommandTest, PropertiesKeepTheirValuesWithinBounds) {
  camera.PropertyWrite(0, IC_PROPERTY_STATISTICS_INTERVAL, 3);
  EXPECT_EQ(Read(IC_PROPERTY_STATISTICS_INTERVAL), 3u);
  camera.PropertyWrite(0, IC_PROPERTY_STATISTICS_INTERVAL, 0);
  EXPECT_EQ(Read(IC_PROPERTY_STATISTICS_INTERVAL), 1u);

  const std::uint64_t size = camera.MetaDataSizeGet(0);
  camera.PropertyWrite(0, IC_PROPERTY_METADATA_SECTION, kHostMetaLensDebug);
  // There is no such section, so the size must grow by the lens section alone.
  camera.PropertyWrite(0, IC_PROPERTY_METADATA_SECTION, 1000);
  EXPECT_EQ(camera.MetaDataSizeGet(0), size + kHostMetaSectionSizes[kHostMetaLensDebug]);
  camera.PropertyWrite(0, IC_PROPERTY_METADATA_SECTIONS_RESET, 0);
  EXPECT_EQ(camera.MetaDataSizeGet(0), size);
}

// This camera has no actuator, strobe, link or memory, and the host can name any property.
TEST_F(CaptureCommandTest, PropertiesOfAbsentDevicesDoNoHarm) {
  for (std::uint32_t id = 0x500; id < 0x740; ++id) {
    if (id == IC_PROPERTY_FAKE_SENSOR) continue;
    Read(id);
    EXPECT_EQ(camera.PropertyWrite(0, id, 1), 0);
  }
  for (std::uint32_t id = IC_PROPERTY_STROBE_OVERRIDES - 1; id <= IC_PROPERTY_STROBE_OVERRIDES + 8; ++id)
    EXPECT_EQ(camera.PropertyWrite(0, id, 1), 0);
}

TEST_F(CaptureCommandTest, AReadOfAMemoryEndsWithIt) {
  const auto read = [this](eCICDevice device, std::uint32_t offset) {
    std::uint8_t buffer[16];
    std::uint32_t bytes = sizeof buffer;
    camera.DeviceNVMGet(0, device, buffer, offset, &bytes);
    return bytes;
  };
  ASSERT_TRUE(camera.devices_.nvStorage);
  const std::uint32_t size = camera.devices_.nvStorage->GetSize();
  EXPECT_EQ(read(CIC_DEVICE_STORAGE, 4), 16u);
  // The byte count is the room in the buffer on the way in and the bytes read on the way out. With
  // 4 bytes left, a request for 16 gives 4.
  EXPECT_EQ(read(CIC_DEVICE_STORAGE, size - 4), 4u);
  // One past the end is the case where size minus offset would wrap around in unsigned arithmetic
  // instead of going negative. A device number that does not exist must also give 0.
  for (const eCICDevice device : {CIC_DEVICE_SENSOR, CIC_DEVICE_STORAGE, CIC_DEVICE_STROBE_NVM_0, eCICDevice{99}})
    EXPECT_EQ(read(device, size + 1), 0u) << device;
}

}  // namespace
}  // namespace capture
