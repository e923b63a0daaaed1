#include "tests/camfirm/drivers/SENSOR/IMXx05Test.h"

#include "camfirm/bases/CStrobeDriver.h"

namespace {

constexpr std::uint32_t kFine = 6128, kLine = 4712;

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

  become505();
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
    EXPECT_EQ(sensor.MipiFreqConfigSet(0), 0);
    EXPECT_EQ(held(0x0528, 2), 31050u);
    EXPECT_EQ(sensor.MipiFreqConfigSet(1), 0);
    EXPECT_EQ(held(0x0528, 2), 30050u);
    EXPECT_EQ(sensor.LpdpFreqGet(1), 6'010'000'000u);
  });
}

TEST_F(IMXx05Test, TheTemperatureIsReadOnlyWhileStreamingAndBlackLevelsAreSigned) {
  withSensor(CImageSensorIMX405::IsAttached, [&](CImageSensor& sensor) {
    chip.setValue(0x012A, 2, 2047);
    EXPECT_EQ(sensor.SensorTemperatureReadGet(), 0);
    sensor.ConfigSet(1);
    sensor.StreamingStart();
    EXPECT_EQ(sensor.SensorTemperatureReadGet(), 96);
    EXPECT_EQ(chip.value(0x0129, 1), 1u);

    chip.setValue(0x0400, 2, 0xFFFE);
    chip.setValue(0x0404, 4, 0x0001'0002);
    chip.setValue(0x04BD + 6, 3, 0x01'FFFD);
    std::array<int, 5> image, second;
    sensor.ReadBlackLevel(image.data(), second.data(), true, true, true);
    EXPECT_EQ(image, (std::array{2, 1, 0, 0, -2}));
    EXPECT_EQ(second, (std::array{0, 0, 0, -3, 0}));
  });
}

TEST_F(IMXx05Test, ALinkPatternNeedsAStreamAndIsUndoneBeforeTheNext) {
  withSensor(CImageSensorIMX405::IsAttached, [&](CImageSensor& sensor) {
    sensor.ConfigSet(1);
    sensor.TestPatternSet(7, true);
    EXPECT_EQ(chip.value(0xA543, 1), 0u);
    sensor.StreamingStart();
    sensor.TestPatternSet(7, true);
    EXPECT_EQ(chip.value(0xA543, 2), 0x0601u);
    sensor.TestPatternSet(0, false);
    EXPECT_EQ(chip.value(0xA543, 2), 0u);
    sensor.TestPatternSet(6, true);
    EXPECT_EQ(chip.value(0xB910, 2), 0x0201u);
    sensor.TestPatternSet(3, true);
    EXPECT_EQ(chip.value(0xB910, 2), 0u);
    EXPECT_EQ(std::pair(chip.value(0x0600, 4), chip.value(0x0604, 4)), std::pair(0x1'0000u, 1023u << 16));
  });
  EXPECT_NE(takeLog().find("PRBS7 Test Pattern not available unless streaming started."), std::string::npos);
}

TEST_F(IMXx05Test, TheFlashIsTimedInLines) {
  withSensor(CImageSensorIMX405::IsAttached, [&](CImageSensor& sensor) {
    sensor.ConfigSet(1);
    sensor.FlashOutPulseConfig(1000, 0);
    EXPECT_EQ(std::pair(held(0x0365, 3), held(0x0359, 3)), std::pair(216u, 2u));
    const std::uint32_t usual = std::exchange(CStrobeDriver::strobe_hi_period_frames, 2);
    sensor.FlashOutRequest(true);
    CStrobeDriver::strobe_hi_period_frames = usual;
    EXPECT_EQ(std::pair(held(0x0359, 3), held(0x0340, 1)), std::pair(17318u, 1u));
    sensor.FlashOutRequest(false);
    EXPECT_EQ(held(0x012F, 1) | held(0x0340, 1) | held(0x0348, 1), 0u);
  });
}

TEST_F(IMXx05Test, ThumbnailsFollowTheModeAndTheSecondImageItsSkipRatio) {
  withSensor(CImageSensorIMX405::IsAttached, [&](CImageSensor& sensor) {
    sensor.ConfigSet(8);
    const sSensorStream& thumbnail = sensor.StreamInfoGet(8)->streams[2];
    EXPECT_EQ(std::tuple(thumbnail.width, thumbnail.height, thumbnail.size), std::tuple(252u, 189u, 381'024u));
    EXPECT_EQ(held(0x01DD, 2), 0x0808u);
    sensor.SifrSkipRatioSet(2);
    EXPECT_EQ(sensor.SIFRRatioGet(), 256);
    sensor.ConfigSet(4);
    EXPECT_EQ(sensor.SIFRRatioGet(), 2048);
    sensor.ThumbnailEnable(eImageSensorDataType{2}, true);
    EXPECT_TRUE(thumbnail.enabled && held(0x01DC, 1) == 1);
    sensor.SifrSkipRatioSet(0);
    EXPECT_EQ(sensor.SIFRRatioGet(), 256);
  });
}

}  // namespace
