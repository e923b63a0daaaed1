#include "camfirm/filters/IC/CImageCaptureTq11DualFront.h"
#include "camfirm/filters/IC/CImageCaptureTq11DualPrime.h"
#include "camfirm/filters/IC/CImageCaptureTq11Stub.h"
#include "camfirm/filters/IC/FrontEndUnits.h"
#include "camfirm/filters/IC/IcProperties.h"
#include "tests/camfirm/filters/IC/CaptureTest.h"

namespace capture {
namespace {

using Stub = Open<CImageCaptureTq11Stub>;

struct SyncedSensor : Sensor {
  using Sensor::Sensor, Sensor::StreamingStart;
  int StreamingStart(std::uint32_t, std::uint32_t, std::uint32_t) override { return StreamingStart(); }
};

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

  Stub* stubs[2];
};

// The slave is prepared, and its start is left to the pair.
template <class Base, std::uint32_t kFirst>
class PairTest : public CaptureTest {
 protected:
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
    master.PropertyWrite(0, PAIR_PROPERTY_SYNC_CONTROL, 2);
    for (int i = 0; i < 2; ++i) {
      EXPECT_EQ(sensors[i]->SyncModeGet(), SENSOR_SYNC_OFF);
      EXPECT_EQ(pair.stubs[i]->Halt(), 0);
      KS_delay(0, 1);
      EXPECT_TRUE(around[i].PoolsAreFull());
    }
  }

  Surroundings around[2];
  Pair<Base, kFirst> pair;
  Stub& master = *pair.stubs[0];
  Stub& slave = *pair.stubs[1];
  Sensor* sensors[2] = {Equip<SyncedSensor>(master, kFirst), Equip<SyncedSensor>(slave, kFirst + 1)};
};

using RearPairTest = PairTest<CImageCaptureTq11DualPrime, 0>;
using FrontPairTest = PairTest<CImageCaptureTq11DualFront, 2>;

TEST_F(RearPairTest, TheSlaveFollowsTheMastersExposureAndDeliversEveryThirdFrame) {
  EXPECT_EQ(sensors[1]->starts, 1);
  EXPECT_EQ(sensors[1]->SyncModeGet(), SENSOR_SYNC_SLAVE);
  slave.PropertyWrite(0, IC_PROPERTY_GAIN_CAP, 0x800);
  slave.PropertyWrite(0, PAIR_PROPERTY_EXPOSURE_RATIO, 2 * 256);
  MasterExpose(300'000, 0x180, 2100);
  EXPECT_EQ(sensors[0]->exposure, 300'000u);
  EXPECT_EQ(sensors[1]->exposure, 300'000u);
  EXPECT_EQ(sensors[1]->gain, 0x300);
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
  for (const std::uint32_t camera : {1, 7}) master.PropertyWrite(0, PAIR_PROPERTY_REFERENCE, camera);
  Frames(4);
  for (Surroundings& camera : around) camera.output.frames.clear();
  Frames(9);
  EXPECT_EQ(around[0].output.frames.size(), 3u);
  EXPECT_EQ(around[1].output.frames.size(), 9u);
  ExpectCleanStop();
}

TEST_F(FrontPairTest, BothCamerasFramesCarryTheSameTag) {
  MasterExpose(300'000, 0x180, 2100);
  EXPECT_EQ(sensors[0]->exposure, 300'000u);
  EXPECT_NE(sensors[1]->exposure, 300'000u);
  ASSERT_GE(around[1].output.frames.size(), 5u);
  const sMetaData& record = around[1].output.frames.back().record;
  EXPECT_EQ(record.ChannelsInSync(), 2u);
  EXPECT_EQ(record.syncTag, around[0].output.frames.back().record.syncTag);
  ExpectCleanStop();
}

TEST_F(FrontPairTest, TheWatchdogRestartsBothWhenTheSlavesFramesStop) {
  sensors[1]->dead = true;
  Frames(4);
  sensors[1]->dead = false;
  Frames(4);
  EXPECT_GE(sensors[0]->starts, 2);
  for (Surroundings& camera : around) camera.output.frames.clear();
  Frames(4);
  for (Surroundings& camera : around) EXPECT_GE(camera.output.frames.size(), 3u);
  ExpectCleanStop();
}

}  // namespace
}  // namespace capture
