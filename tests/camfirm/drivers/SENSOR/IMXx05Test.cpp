#include <memory>

#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/SENSOR/IMX405/CImageSensorIMX405.h"
#include "camfirm/drivers/SENSOR/IMX505/CImageSensorIMX505.h"
#include "tests/camfirm/BoardTest.h"

namespace {

constexpr std::uint32_t kFine = 6128, kLine = 4712;

class IMXx05Test : public BoardTest {
 protected:
  using Probe = decltype(&CImageSensorIMX405::IsAttached);

  std::unique_ptr<CImageSensor> attach(Probe probe) {
    return std::unique_ptr<CImageSensor>(probe(configurator->SMBInstanceGet(0), "Sensor", configurator, nullptr, 0, 0));
  }
  void withSensor(Probe probe, const std::function<void(CImageSensor&)>& body) {
    powerOn();
    inTask([&] {
      const auto sensor = attach(probe);
      ASSERT_TRUE(sensor);
      sensor->ModuleInfoGet();
      body(*sensor);
    });
  }
  // What the chip holds once the queued writes have arrived.
  std::uint32_t held(std::uint16_t number, unsigned bytes) {
    KS_delay(0, 2);
    return chip.value(number, bytes);
  }

  camhw::SensorChip& chip = board.wide.sensor;
};

TEST_F(IMXx05Test, AProbeNeedsTheIdentityAndTheModulesMemory) {
  powerOn();
  inTask([&] {
    EXPECT_FALSE(attach(CImageSensorIMX505::IsAttached));
    EXPECT_EQ(configurator->SMBInstanceGet(0)->ErrorCountGet(), 0u);
    chip.model.moduleMemory.clear();
    EXPECT_FALSE(attach(CImageSensorIMX405::IsAttached));
  });
  EXPECT_NE(takeLog().find("Sensor NVM Data not accessible"), std::string::npos);
}

TEST_F(IMXx05Test, EveryModeOfBothChipsStreamsAtItsRateWithTheExposureAskedFor) {
  const auto streamEveryMode = [&](CImageSensor& sensor) {
    for (std::uint32_t index = 0; index < sensor.ConfigCountGet(); ++index) {
      SCOPED_TRACE(index);
      const sCImageSensorConfig& mode = *sensor.ConfigGet(index);
      ASSERT_EQ(sensor.ConfigSet(index), 0);
      sensor.FullLinkTraining();
      sensor.StreamingStart(mode.frameLength, sensor.FineIntegrationGet(index) + 101 * mode.lineLength, 700);
      const std::uint64_t before = chip.frames;
      KS_delay(0, 100);
      EXPECT_NEAR(chip.frames - before, mode.maxFrameRate / 2560.0, 1);
      EXPECT_EQ(chip.value(0x014D, 3), 100u);
      EXPECT_NEAR(chip.gain(), 700 / 256.0, 0.04);
      EXPECT_LE(chip.gain(), 700 / 256.0);
      EXPECT_EQ(chip.value(0x0178, 2), mode.outputWidth);
      sensor.StreamingStop();
    }
  };
  withSensor(CImageSensorIMX405::IsAttached, streamEveryMode);
  EXPECT_NE(takeLog().find("LPDP full link training passed!"), std::string::npos);

  board.bus(0).attach(0x20, chip);
  chip.setValue(0x0000, 2, 0x0505);
  inTask([&] { streamEveryMode(*attach(CImageSensorIMX505::IsAttached)); });
}

TEST_F(IMXx05Test, ExposureAndGainStayWithinTheSensorsLimits) {
  withSensor(CImageSensorIMX405::IsAttached, [&](CImageSensor& sensor) {
    sensor.ConfigSet(0);
    for (const auto& [exposure, lines] :
         {std::pair{6000u, 2u}, {kFine + 3 * kLine, 2}, {kFine + 9 * kLine, 8}, {~0u, 3576}}) {
      sensor.ExposureUpdate(exposure);
      EXPECT_EQ(held(0x014D, 3), lines);
    }
    EXPECT_EQ(sensor.SensorShutterValueQuery(kFine + 7 * kLine), kFine + 4 * kLine);
    for (const auto& [gain, code] : {std::pair{512, 128u}, {100, 0}, {4096, 224}}) {
      sensor.AnalogGainUpdate(gain);
      EXPECT_EQ(held(0x0149, 1), code);
    }
    EXPECT_EQ(sensor.FrameRateSet(30 * 256), 30 * 256);
    sensor.DigitalGainUpdate(4000);
    EXPECT_EQ(held(0x014B, 1), 255u);
    EXPECT_EQ(held(0x0155, 3), 7214u);
    EXPECT_EQ(sensor.ConfigSet(9), 1);
    EXPECT_EQ(sensor.ConfigIndexGet(), 0);
  });
}

TEST_F(IMXx05Test, AnUpdateThatMissesTheBlankingIsWrittenWhenItIsRepeated) {
  withSensor(CImageSensorIMX405::IsAttached, [&](CImageSensor& sensor) {
    sensor.ConfigSet(1);
    CSMBusController& bus = *configurator->SMBInstanceGet(0);
    bus.RegisterVBlankMargin([](void*, eDeviceI2CUpdateType) { return 0u; }, nullptr);
    EXPECT_NE(sensor.AnalogGainUpdate(512), 0);
    EXPECT_NE(sensor.TotalVSizeSet(9000), 0);
    EXPECT_EQ(sensor.TotalVGet(), 7216u);
    bus.RegisterVBlankMargin(nullptr, nullptr);
    EXPECT_EQ(sensor.AnalogGainUpdate(512), 0);
    EXPECT_EQ(held(0x0149, 1), 128u);
  });
}

TEST_F(IMXx05Test, WindowsAreWidenedToGroupsOfRows) {
  withSensor(CImageSensorIMX405::IsAttached, [&](CImageSensor& sensor) {
    sensor.ConfigSet(2);
    EXPECT_EQ(held(0x0160, 4), 400u << 16 | 2775);
    sensor.ReadOutSizeSet(true, 0, 0, 5, 100, true);
    EXPECT_EQ(held(0x0164, 4), 103u);
    EXPECT_EQ(held(0x017A, 2), 96u);
  });
}

TEST_F(IMXx05Test, ARunningLinkChangesItsRateOnlyALittle) {
  withSensor(CImageSensorIMX405::IsAttached, [&](CImageSensor& sensor) {
    sensor.ConfigSet(1);
    sensor.StreamingStart();
    EXPECT_EQ(sensor.MipiFreqConfigSet(31050 + 1600), 1);
    EXPECT_EQ(sensor.MipiFreqConfigSet(31050 + 1500), 0);
    EXPECT_EQ(held(0x0528, 2), 32550u);
    EXPECT_EQ(sensor.MipiFreqConfigSet(1), 0);
    EXPECT_EQ(held(0x0528, 2), 30050u);
    EXPECT_EQ(sensor.LpdpFreqGet(1), 6'010'000'000u);
  });
}

}  // namespace
