/*
 * Runs two cameras under one wrapper and checks that they share the hardware without disturbing
 * each other, from start to stop. Most tests use stub cameras on channels 2 and 3, each with its
 * own sensor and outputs. They reach a camera either directly or through the wrapper's index,
 * which is 0 or 1, so a mix-up of index and channel would show. The last test builds a real pair
 * from the board's wiring instead.
 */
#include "camfirm/filters/IC/CImageCaptureTq11DualFront.h"
#include "camfirm/filters/IC/CImageCaptureTq11Stub.h"
#include "camfirm/filters/IC/FrontEndUnits.h"
#include "tests/camfirm/filters/IC/CaptureTest.h"

namespace capture {
namespace {

using Stub = Open<CImageCaptureTq11Stub>;

// Channels 2 and 3, so that a camera's index is not its channel.
struct Wrapper : CImageCaptureWrapper {
  Wrapper() : CImageCaptureWrapper("Pair", nullptr, 60, 2, 2) {
    for (std::uint32_t i = 0; i < 2; ++i) {
      cameras_[i] = stubs[i] = new Stub("Camera", this, 60, 2 + i, 2 + i, this);
      stubs[i]->AttachDevice(DEVICE_SENSOR_INTERFACE, SensorInterfaceCreate(*this, 2 + i, ChannelBank(2 + i)));
    }
  }
  // Left empty because the constructor and Equip() attach what the stubs need.
  void InstallDevices() override {}

  Stub* stubs[2];
};

class CaptureWrapperTest : public CaptureTest {
 protected:
  CaptureWrapperTest() {
    wrapper.Run(true);
    for (int i = 0; i < 2; ++i) Connect(*wrapper.stubs[i], 0, around[i]);
  }
  ~CaptureWrapperTest() override { clockRuns = false; }

  void StreamBoth() {
    for (Stub* camera : wrapper.stubs) {
      // Called on the camera itself, whose own channel index is 0 for both; the wrapper's calls
      // tell them apart by 0 and 1.
      camera->ChannelStart(0);
      camera->Prepare(STREAMING_DMA);
      camera->Stream();
    }
  }

  // Stands before the wrapper so that the outputs and pools outlive the cameras that use them.
  Surroundings around[2];
  Wrapper wrapper;
  Sensor* sensors[2] = {Equip(*wrapper.stubs[0], 2), Equip(*wrapper.stubs[1], 3)};
};

TEST_F(CaptureWrapperTest, EachCameraStreamsToItsOwnOutputsAndStopsOnItsOwn) {
  StreamBoth();
  Frames(6);
  for (int i = 0; i < 2; ++i) {
    ASSERT_GE(around[i].output.frames.size(), 4u);
    EXPECT_EQ(around[i].output.frames.back().record.chIndex, 2 + i);
  }

  EXPECT_EQ(wrapper.stubs[1]->Halt(), 0);
  around[0].output.frames.clear();
  Frames(4);
  EXPECT_GE(around[0].output.frames.size(), 3u);
  EXPECT_TRUE(around[1].PoolsAreFull());

  wrapper.ChannelStop(0, kWaitForever);
  KS_delay(0, 1);
  EXPECT_TRUE(around[0].PoolsAreFull());
  EXPECT_TRUE(top.IsQuiet());
}

TEST_F(CaptureWrapperTest, OneCamerasStopDoesNotAnswerTheOthers) {
  StreamBoth();
  Frames(3);
  sensors[0]->dead = true;
  bool answered = false;
  // The dead sensor keeps this stop waiting, so it runs on its own thread while the other camera
  // is halted. The ten frames below give it time to end by itself.
  spawn(80, [&] { answered = wrapper.stubs[0]->Halt() == 0; });
  EXPECT_EQ(wrapper.stubs[1]->Halt(), 0);
  EXPECT_FALSE(answered);
  Frames(10);
  EXPECT_TRUE(answered);
}

TEST_F(CaptureWrapperTest, ACameraThatSkipsDeliversOneFrameInItsIntervalAndDropsNone) {
  wrapper.stubs[1]->pair_.skipInterval = 3;
  StreamBoth();
  Frames(12);
  const auto& frames = around[1].output.frames;
  ASSERT_GE(frames.size(), 3u);
  // With an interval of 3 the numbers are 0, 3, 6 and so on. Skipped frames count in the numbering
  // but not as dropped.
  for (std::uint32_t i = 0; i < frames.size(); ++i) EXPECT_EQ(frames[i].record.frameNumber, 3 * i);
  EXPECT_EQ(wrapper.stubs[1]->frame_.dropped, 0u);
}

TEST_F(CaptureWrapperTest, TheWaitForAStartEndsWhenTheSensorHasBooted) {
  sensors[1]->bootMs = 70;
  wrapper.ChannelStartAsync(0);
  wrapper.ChannelStartAsync(1);
  wrapper.WaitForAsyncStartDone(0);
  EXPECT_EQ(sensors[0]->moduleReads, 1);
  // The first wait must not include the second camera, which is still booting.
  EXPECT_FALSE(sensors[1]->booted);
  wrapper.WaitForAsyncStartDone(1);
  EXPECT_TRUE(sensors[1]->booted);

  // A module is discovered once.
  wrapper.ChannelStop(0, kWaitForever);
  wrapper.ChannelStart(0);
  EXPECT_EQ(sensors[0]->moduleReads, 1);
}

TEST_F(CaptureWrapperTest, SessionsAreAppendedAsFarAsTheRecordHasRoom) {
  sCIspCmdMultiCamSessionStatus status = {};
  wrapper.CmdSessionStatusGet(&status);
  EXPECT_EQ(status.count, 0);

  for (std::uint32_t i = 0; i < 2; ++i) {
    wrapper.stubs[i]->pair_.sessionActive = true;
    wrapper.stubs[i]->pair_.session.channel = 10 + i;
  }
  // Three entries are taken already. The first call adds channels 10 and 11 at 3 and 4, the second
  // adds 10 at 5; then the record is full at six and the last session is left out.
  status.count = 3;
  wrapper.CmdSessionStatusGet(&status);
  wrapper.CmdSessionStatusGet(&status);
  EXPECT_EQ(status.count, 6);
  EXPECT_EQ(status.sessions[4].channel, 11u);
  EXPECT_EQ(status.sessions[5].channel, 10u);
}

TEST_F(CaptureTest, APairIsWiredAsTheBoardSaysAndComesUpWithoutSensors) {
  CImageCaptureTq11DualFront pair("Front", nullptr, 60, 2, 2);
  ASSERT_EQ(pair.Run(true), 0);
  EXPECT_STREQ(pair.Camera(1)->Name(), "FrontIR");
  for (std::uint64_t i = 0; i < 2; ++i) {
    EXPECT_EQ(pair.ChannelStart(i), 0);
    // The MIPI device has to exist exactly when the board's connection for that channel asks for
    // it.
    EXPECT_EQ(pair.Camera(i)->Devices().mipi != nullptr,
              configurator.ConnectivitiesGet(2 + i)->AUX == sConnectivity::kAuxMipi);
    EXPECT_NE(pair.Camera(i)->Devices().dmaOut, nullptr);
    EXPECT_NE(pair.Camera(i)->Devices().dmaIn, nullptr);
  }
}

}  // namespace
}  // namespace capture
