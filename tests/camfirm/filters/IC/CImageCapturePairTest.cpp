/*
 * Runs two cameras as a synchronized pair and checks what ties them together: exposure, sync tags,
 * the rate of delivered frames, calibration and the restart of a silent slave. The fixture
 * prepares both cameras but streams the master alone, which has to bring up the slave.
 * MasterExpose likewise addresses the master, so what the slave's sensor then holds shows whether
 * it follows. Frames of master and slave collect in around[0] and around[1], which tests clear
 * before they count.
 */
#include <cmath>
#include <numbers>

#include "camfirm/bases/CAutoFocusDevice.h"
#include "camfirm/bases/DistortionRecords.h"
#include "camfirm/drivers/NVMParser/CalRecords.h"
#include "camfirm/filters/IC/CImageCaptureTq11DualFront.h"
#include "camfirm/filters/IC/CImageCaptureTq11DualPrime.h"
#include "camfirm/filters/IC/CImageCaptureTq11Stub.h"
#include "camfirm/filters/IC/FrontEndUnits.h"
#include "camfirm/filters/IC/IcProperties.h"
#include "camfirm/filters/PDE/PDERecords.h"
#include "tests/camfirm/filters/IC/CaptureTest.h"

namespace capture {
namespace {

using Stub = Open<CImageCaptureTq11Stub>;

// Both records are borrowed. While a pointer is null its getter returns 1, so the pair has no
// calibration until a test provides it.
struct SyncedSensor : Sensor {
  using Sensor::Sensor, Sensor::StreamingStart;
  // The synchronized start goes through the plain one, so the base class handles both alike.
  int StreamingStart(std::uint32_t, std::uint32_t, std::uint32_t) override { return StreamingStart(); }
  int DistCalDataGet(sDistortionCalData* data) override { return distortion ? *data = *distortion, 0 : 1; }
  int ExtBaseCalDataGet(sExtBaseCalData* data) override { return pose ? *data = *pose, 0 : 1; }

  const sDistortionCalData* distortion = nullptr;
  const sExtBaseCalData* pose = nullptr;
};

struct FocusedLens : CAutoFocusDevice {
  FocusedLens(CObject* parent, int image) : CAutoFocusDevice("Lens", parent, nullptr, 0x0c), imageDistance(image) {}
  int MoveToPosition(std::uint16_t) override { return 0; }
  int APSGetOpticalFocusPosition(int) override { return imageDistance; }

  const int imageDistance;  // mm, 16.16
};

// Camera numbers run from kFirst, and the pair is the parent of both cameras. The stubs array
// repeats cameras_ with the concrete type, which gives tests access to what Open exposes.
template <class Base, std::uint32_t kFirst>
struct Pair : Base {
  Pair() : Base("Pair", nullptr, 60, kFirst, 2) {
    for (std::uint32_t i = 0; i < 2; ++i) {
      this->cameras_[i] = stubs[i] = new Stub("Camera", this, 60, kFirst + i, kFirst + i, this);
      stubs[i]->AttachDevice(DEVICE_SENSOR_INTERFACE,
                             SensorInterfaceCreate(*this, kFirst + i, ChannelBank(kFirst + i)));
    }
  }
  void InstallDevices() override {}
  using Base::AllChannelsReady;

  Stub* stubs[2];
};

// The slave is prepared, and its start is left to the pair.
template <class Base, std::uint32_t kFirst>
class PairTest : public CaptureTest {
 protected:
  // Synchronization is switched on before either camera is prepared, and both channels run before
  // the master streams, since that one call has to start the slave too.
  PairTest() {
    pair.Run(true);
    master.PropertyWrite(0, PAIR_PROPERTY_SYNC_CONTROL, 3);
    for (int i = 0; i < 2; ++i) {
      Connect(*pair.stubs[i], 0, around[i]);
      pair.stubs[i]->ChannelStart(0);
      pair.stubs[i]->Prepare(STREAMING_DMA);
    }
    master.Stream();
    Frames(5);
  }
  ~PairTest() override { clockRuns = false; }

  void MasterExpose(std::uint32_t exposure, std::uint16_t gain, std::uint32_t lines) {
    auto ae = std::make_unique<sAEMetaDataExt>();
    ae->updateFlags = kAEUpdateRegular;
    ae->csTransition = kAENoContextTransition;
    ae->exposure = exposure;
    ae->analogGain = gain;
    ae->ispGain = ae->sensorDigitalGain = ae->binningFactor = kUnityGain;
    ae->vFrameSize = lines;
    master.Do([&] { master.AeControl(0, ae.get(), false); });
    Frames(5);
  }

  void ExpectCleanStop() {
    // Synchronization ends before either camera halts, and the loop checks that both sensors have
    // left their sync mode.
    master.PropertyWrite(0, PAIR_PROPERTY_SYNC_CONTROL, 2);
    for (int i = 0; i < 2; ++i) {
      EXPECT_EQ(sensors[i]->SyncModeGet(), SENSOR_SYNC_OFF);
      EXPECT_EQ(pair.stubs[i]->Halt(), 0);
      // Leaves a moment for the last buffers to return to their pools.
      KS_delay(0, 1);
      EXPECT_TRUE(around[i].PoolsAreFull());
    }
  }

  // Declared ahead of the pair, so that both outlive the cameras connected to them.
  Surroundings around[2];
  Pair<Base, kFirst> pair;
  Stub& master = *pair.stubs[0];
  Stub& slave = *pair.stubs[1];
  SyncedSensor* sensors[2] = {Equip<SyncedSensor>(master, kFirst), Equip<SyncedSensor>(slave, kFirst + 1)};
};

using RearPairTest = PairTest<CImageCaptureTq11DualPrime, 0>;
using FrontPairTest = PairTest<CImageCaptureTq11DualFront, 2>;

TEST_F(RearPairTest, TheSlaveFollowsTheMastersExposureAndDeliversEveryThirdFrame) {
  EXPECT_EQ(sensors[1]->starts, 1);
  EXPECT_EQ(sensors[1]->SyncModeGet(), SENSOR_SYNC_SLAVE);
  slave.PropertyWrite(0, IC_PROPERTY_GAIN_CAP, 0x800);
  // The ratio has eight fractional bits, so the slave's gain becomes 0x180 * 2 = 0x300, below the
  // cap of 0x800, while the exposure is taken over unchanged.
  slave.PropertyWrite(0, PAIR_PROPERTY_EXPOSURE_RATIO, 2 * 256);
  MasterExpose(300'000, 0x180, 2100);
  EXPECT_EQ(sensors[0]->exposure, 300'000u);
  EXPECT_EQ(sensors[1]->exposure, 300'000u);
  EXPECT_EQ(sensors[1]->gain, 0x300);
  // Three lines shorter than the master's 2100.
  EXPECT_EQ(sensors[1]->TotalVGet(), 2097u);

  for (Surroundings& camera : around) camera.output.frames.clear();
  Frames(9);
  EXPECT_EQ(around[0].output.frames.size(), 9u);
  ASSERT_EQ(around[1].output.frames.size(), 3u);
  const sMetaData& record = around[1].output.frames[1].record;
  EXPECT_EQ(record.ChannelsInSync(), 2u);
  EXPECT_FALSE(record.prevMS || record.statMS);
  EXPECT_EQ(std::ranges::count(around[0].output.frames, record.syncTag, [](auto& f) { return f.record.syncTag; }), 1);
  ExpectCleanStop();
}

TEST_F(RearPairTest, TheReferenceCanChangeButOnlyToOneOfThePair) {
  // Camera 1 is one of the pair and becomes the reference; 7 is not and must leave that choice
  // alone.
  for (const std::uint32_t camera : {1, 7}) master.PropertyWrite(0, PAIR_PROPERTY_REFERENCE, camera);
  Frames(4);
  for (Surroundings& camera : around) camera.output.frames.clear();
  Frames(9);
  // The roles have swapped: camera 0 now delivers one frame in three.
  EXPECT_EQ(around[0].output.frames.size(), 3u);
  EXPECT_EQ(around[1].output.frames.size(), 9u);
  ExpectCleanStop();
}

// The pixels are so large that the sensors' few cover the usual area.
TEST_F(RearPairTest, CalibratedCamerasReportTheirOpticsAndTheWindowsThatShowTheSame) {
  // The second camera has twice the focal length, so it sees half the width that the first one
  // does.
  constexpr double kPixelUm = 42, kFocal[] = {4, 8};
  constexpr double kTransX = 10, kRotZ = 1;
  std::unique_ptr<sDistortionCalData> records[2];
  sExtBaseCalData pose = {};
  pose.version = sExtBaseCalData::kSingleSetVersion2;
  pose.singleSet.pose.transX = kTransX;
  pose.singleSet.pose.rotZ = kRotZ;
  for (int i = 0; i < 2; ++i) {
    records[i] = std::make_unique<sDistortionCalData>();
    records[i]->version = sDistortionCalData::kDrumkaV2Version;
    records[i]->charts.efl = kFocal[i];
    records[i]->charts.radius = 3;
    // One pixel in millimetres, which moves the expected centre to kWidth / 2 + 1.
    records[i]->charts.dis_oc_x = kPixelUm / 1000;
    records[i]->charts.pixSize_um = kPixelUm;
    records[i]->charts.base_inverse[0] = 0.25;
    for (int set = 0; set < 2; ++set) {
      records[i]->outputWindowWidth[set] = kWidth;
      records[i]->outputWindowHeight4x3[set] = records[i]->outputWindowHeightWide[set] = kHeight;
    }
    sensors[i]->distortion = records[i].get();
    sensors[i]->pose = &pose;
    pair.stubs[i]->AttachDevice(DEVICE_FOCUS, new FocusedLens(pair.stubs[i], static_cast<int>(kFocal[i] * 65536)));
  }
  // Comes after records and lenses are in place; the configuration is then set again, so that new
  // frames show them.
  master.Do([&] { pair.AllChannelsReady(); });
  for (Stub* camera : pair.stubs) camera->ConfigurationSet(0, 0, true);
  for (Surroundings& camera : around) camera.output.frames.clear();
  Frames(9);

  ASSERT_FALSE(around[0].output.frames.empty() || around[1].output.frames.empty());
  const sMetaData& wide = around[0].output.frames.back().record;
  const sMetaData& tele = around[1].output.frames.back().record;
  EXPECT_FLOAT_EQ(wide.lensCal.movedDistortionCentre[0], kWidth / 2 + 1);
  // Micrometres with eight fractional bits: 4 mm are 4000 * 256.
  EXPECT_EQ(wide.lensCal.imageDistance, 4 * 256'000);
  EXPECT_EQ(wide.channelsPresent, 3);
  EXPECT_EQ(tele.visionRect, (sBTRect{0, 0, kWidth, kHeight}));
  // The whole tele picture corresponds to the middle half of the wide one.
  EXPECT_NEAR(wide.visionRect.width, kWidth / 2, 1);
  EXPECT_NEAR(wide.visionRect.x + wide.visionRect.width / 2.0, kWidth / 2, 2);

  // The depth filter finds its correction in the frames that were taken with it.
  const sPDEGMSFit correction = {.ppx = 0, .ppy = 3, .efl = 1.01, .counter = 7};
  master.Do([&] {
    pair.BufferProcessor(CIC_INPUT_PDE, 0, nullptr, sizeof correction, const_cast<sPDEGMSFit*>(&correction));
  });
  // Six frames, because one of the cameras delivers just every third.
  Frames(6);
  for (const Surroundings& camera : around) EXPECT_EQ(camera.output.frames.back().record.lensCal.correctionId, 7);

  sCICCmdDistortionInfo info = {};
  EXPECT_EQ(slave.DistortionInfoGet(0, &info), 0);
  // Values are in millionths: 8 mm give 8'000'000. The 0.25 stored at base_inverse[0] turns up one
  // place later, as 250'000.
  EXPECT_EQ(info.efl, 8'000'000);
  EXPECT_EQ(info.base_inverse_order[0], 0);
  EXPECT_EQ(info.base_inverse_order[1], 250'000);
  EXPECT_EQ(info.extrinsicMatrix[0][0], 1'000'000);
  EXPECT_EQ(master.DistortionInfoGet(0, &info), 0);
  // The master reports the pose inverted, so x is -10 * cos(1 degree), about -9'998'477
  // millionths.
  EXPECT_NEAR(info.extrinsicMatrix[0][3], -1e6 * kTransX * std::cos(kRotZ * std::numbers::pi / 180), 2);

  const auto block = std::make_unique<sDistortionCalData>();
  // Words of 64 bits keep the block aligned, and the extra one covers a size that is no multiple
  // of 8.
  std::vector<std::uint64_t> optics(sCICCmdDistortionData::kBytesB / 8 + 1);
  sExtBaseCalData mirrored;
  sCICCmdDistortionData data = {block.get(), optics.data(), &mirrored};
  EXPECT_EQ(master.DistortionDataGet(0, &data), 0);
  EXPECT_EQ(std::memcmp(block.get(), records[0].get(), sizeof *block), 0);
  EXPECT_EQ(reinterpret_cast<sDistortionOptics&>(optics[0]).sensorWidth, kWidth);
  // The unary plus passes a value, so EXPECT_EQ binds no reference to the field itself. Mirroring
  // turns the sign of the translation and leaves the rotation.
  EXPECT_EQ(+mirrored.singleSet.pose.transX, -kTransX);
  EXPECT_EQ(+mirrored.singleSet.pose.rotZ, kRotZ);
  ExpectCleanStop();
}

TEST_F(FrontPairTest, BothCamerasFramesCarryTheSameTag) {
  MasterExpose(300'000, 0x180, 2100);
  EXPECT_EQ(sensors[0]->exposure, 300'000u);
  // Unlike the rear slave, the front one keeps its own exposure; it shares the tags.
  EXPECT_NE(sensors[1]->exposure, 300'000u);
  ASSERT_GE(around[1].output.frames.size(), 5u);
  const sMetaData& record = around[1].output.frames.back().record;
  EXPECT_EQ(record.ChannelsInSync(), 2u);
  EXPECT_EQ(record.syncTag, around[0].output.frames.back().record.syncTag);
  ExpectCleanStop();
}

TEST_F(FrontPairTest, TheWatchdogRestartsTheSlaveWhenItsFramesStop) {
  sensors[1]->dead = true;
  Frames(4);
  sensors[1]->dead = false;
  Frames(4);
  // The test itself asks for no restart, so the slave's second start has to come from the pair,
  // and the master must run on undisturbed.
  EXPECT_EQ(sensors[0]->starts, 1);
  EXPECT_GE(sensors[1]->starts, 2);
  for (Surroundings& camera : around) camera.output.frames.clear();
  Frames(4);
  for (Surroundings& camera : around) EXPECT_GE(camera.output.frames.size(), 3u);
  ExpectCleanStop();
}

}  // namespace
}  // namespace capture
