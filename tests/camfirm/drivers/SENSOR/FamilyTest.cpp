/*
 * Runs the sensor drivers against simulated chips and checks the registers they leave behind.
 * plug() chooses the chip and, where given, the bytes of its module; withSensor() then hands the
 * body the driver that was found. A body usually picks a mode with ConfigSet(), often starts
 * streaming, changes a setting and reads the result with held() or chip->value(). Many tests loop
 * over a table that sets the differing rules of the sensors side by side, so a new sensor is
 * covered by adding rows.
 */
#include "tests/camfirm/drivers/SENSOR/FamilyTest.h"

#include "camfirm/drivers/SENSOR/FocusPixels.h"
#include "camfirm/drivers/SENSOR/IMX257/CImageSensorIMX257.h"

namespace {

using camhw::ModuleMemory;

TEST_F(FamilyTest, EverySensorIsFoundAndStreamsInEachModeWithTheExposureAndGainAskedFor) {
  constexpr struct {
    std::uint16_t number, modes, widthRegister;
  } kSensors[] = {{0x343, 9, 0x178}, {0x353, 10, 0x178}, {0x356, 10, 0x178}, {0x403, 9, 0x178}, {0x303, 8, 0x178},
                  {0x313, 8, 0x178}, {0x229, 5, 0x16C},  {0x314, 5, 0x174},  {0x354, 5, 0x174}};
  for (const auto& expected : kSensors) {
    plug(expected.number);
    withSensor([&](CImageSensor& sensor) {
      ASSERT_EQ(sensor.IDGet(), expected.number);
      ASSERT_EQ(sensor.ConfigCountGet(), expected.modes);
      for (std::uint32_t index = 0; index < expected.modes; ++index) {
        SCOPED_TRACE(testing::Message() << std::hex << expected.number << " mode " << index);
        const sCImageSensorConfig& mode = *sensor.ConfigGet(index);
        ASSERT_EQ(sensor.ConfigSet(index), 0);
        sensor.FullLinkTraining();
        sensor.StreamingStart();
        // Exposure is given in pixel clocks: the fixed fine part, 200 whole lines, and 9 clocks
        // that are too few for another line and must be dropped. That is why 200 lines are
        // expected below.
        EXPECT_EQ(sensor.ExposureWithTotalVUpdate(mode.frameLength,
                                                  sensor.FineIntegrationGet(index) + 200 * mode.lineLength + 9),
                  0);
        EXPECT_EQ(sensor.AnalogGainUpdate(1000), 0);
        EXPECT_EQ(sensor.DigitalGainUpdate(384), 0);
        const std::uint64_t before = chip->frames;
        KS_delay(0, 80);
        EXPECT_GT(chip->frames, before);
        EXPECT_NEAR(chip->exposureSeconds() * mode.pixelClock / mode.lineLength, 200, 0.5);
        // Gains are in 1/256. The analog request of 1000 / 256 is 3.91; 256 / 65 = 3.94 would
        // exceed it, so the chip gets the step below, 256 / 66 = 3.88. The digital gain is 384 /
        // 256 = 1.5.
        EXPECT_NEAR(chip->gain(), 256.0 / 66 * 1.5, 1e-6);
        EXPECT_EQ(chip->value(expected.widthRegister, 2), mode.outputWidth);
        sensor.StreamingStop();
      }
      // The index just past the last mode is refused, and the mode chosen before stays in force.
      EXPECT_EQ(sensor.ConfigSet(expected.modes), 1);
      EXPECT_EQ(sensor.ConfigIndexGet(), expected.modes - 1);
      sensor.Reset();
    });
    // Taking the log for each sensor keeps the messages of one from counting for the next. Only
    // models with an auxiliary window are expected to report a training.
    const std::string log = takeLog();
    EXPECT_EQ(log.find("training passed!") != std::string::npos, chip->model.auxWindow != 0) << expected.number;
    EXPECT_EQ(log.find("training error"), std::string::npos);
  }
}

// ~0u asks for more than a frame can hold and 0 for less than the chip allows, so the register
// shows each limit. In a frame of 4001 lines the IMX343's mode 0 keeps 15 lines free, 4001 - 15 =
// 3986. The IMX229's mode 3 counts half the lines, 2000 - 8 = 1992, yet TotalVGet() still reports
// 4001.
TEST_F(FamilyTest, AnExposureIsLimitedByEachSensorsOwnRule) {
  constexpr struct {
    std::uint16_t number, mode;
    std::uint32_t longest, longestInNewFrame, shortest;  // lines; the new frame has 4001
  } kCases[] = {{0x343, 0, 1584, 3986, 2}, {0x343, 3, 720, 3976, 0},  {0x356, 7, 2612, 3968, 0},
                {0x403, 4, 844, 3984, 0},  {0x303, 0, 6370, 3986, 2}, {0x303, 7, 3178, 3986, 2},
                {0x229, 0, 2709, 3993, 2}, {0x229, 3, 1305, 1992, 2}, {0x314, 0, 2520, 3993, 1}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(testing::Message() << std::hex << c.number << " mode " << c.mode);
    plug(c.number);
    withSensor([&](CImageSensor& sensor) {
      const auto lines = [&] { return held(chip->model.exposureLines.number, chip->model.exposureLines.bytes); };
      sensor.ConfigSet(c.mode);
      sensor.StreamingStart();
      sensor.ExposureUpdate(~0u);
      EXPECT_EQ(lines(), c.longest);
      sensor.ExposureWithTotalVUpdate(4001, ~0u);
      EXPECT_EQ(lines(), c.longestInNewFrame);
      EXPECT_EQ(sensor.TotalVGet(), 4001u);
      sensor.ExposureUpdate(0);
      EXPECT_EQ(lines(), c.shortest);
      sensor.Reset();
    });
  }
}

TEST_F(FamilyTest, EveryWayToSetTheFrameLengthOfTheIMX303AllowsForItsSecondImage) {
  plug(0x303);
  withSensor([&](CImageSensor& sensor) {
    const auto lines = [&] { return held(chip->model.frameLength.number, chip->model.frameLength.bytes); };
    sensor.ConfigSet(7);
    sensor.FrameRateSet(30 << 8);
    EXPECT_EQ(lines(), 6384u);
    sensor.TotalVSizeSet(4000);
    // Mode 7 puts two images into one frame, so the chip's register holds twice the length that
    // callers use.
    EXPECT_EQ(lines(), 8000u);
    // TotalVGet() has to return the caller's 4000. If it returned the register's 8000, handing it
    // back would double the length again.
    sensor.ExposureWithTotalVUpdate(sensor.TotalVGet(), 0);
    EXPECT_EQ(lines(), 8000u);
    sensor.Reset();
  });
}

TEST_F(FamilyTest, ChipsWithTheIdentityOfTheIMX353AreToldApartByModuleAndBoard) {
  // The chip is the same in each round; byte 52 of the module decides which driver answers.
  for (const auto& [sensorByte, number] : {std::pair{0x0C, 0x356u}, {0x10, 0x356u}, {0x14, 0x353u}}) {
    plug(0x353, ModuleMemory(64).at(52).u8({sensorByte}).bytes);
    withSensor([&](CImageSensor& sensor) { EXPECT_EQ(sensor.IDGet(), number); });
  }
}

TEST_F(FamilyTest, TheSingleLaneBoardGetsTheSlowIMX353) {
  plug(0x353);
  powerOn(164);
  withSensor([&](CImageSensor& sensor) {
    // On other boards this sensor has ten modes, here nine.
    EXPECT_EQ(sensor.ConfigCountGet(), 9u);
    sensor.ConfigSet(3);
    EXPECT_EQ(held(0x015A, 2), 0x4540u);
    EXPECT_EQ(held(0x0511, 1), 0x81u);
  });
}

TEST_F(FamilyTest, TheIMX343ChoosesItsPatchByTheModulesKindAndBuild) {
  // The log line names the module by its build and the 7 behind it: 0x2F gives "C2F07". The last
  // column is the first patched register, which stays 0 for the modules that report version 2.7.2.
  constexpr struct {
    int project, version, step, build;
    const char* line;
    std::uint32_t firstPatchValue;
  } kCases[] = {{25, 1, 45, 0x2F, "ZLVF ES2 Sensor C2F07 Config FW Ver: 2.7.2, Cfg#: 1", 0},
                {14, 1, 46, 0x2F, "ZLVF ES2 Sensor C2F07 Config FW Ver: 3.2.2", 0x3C},
                {25, 14, 36, 0x20, "ZLVE ES2 Sensor C2007 Config FW Ver: 3.2.2", 0x3B},
                {23, 1, 40, 0x30, "QFX ES2 Sensor C3007 Config FW Ver: 2.7.2", 0},
                {23, 1, 40, 0x10, "QFX ES2 Sensor C1007 Config FW Ver: 3.4.2", 0x3D}};
  for (const auto& c : kCases) {
    plug(0x343, ModuleMemory(8).u8({1, c.project, c.version, 0, c.build, 7, 0, c.step}).bytes);
    withSensor([&](CImageSensor& sensor) { sensor.ConfigSet(1); });
    EXPECT_TRUE(logged(c.line)) << c.line;
    EXPECT_EQ(chip->value(0x4905, 1), c.firstPatchValue);
  }
}

TEST_F(FamilyTest, AWindowIsWidenedToEachSensorsGroupsOfRows) {
  // Rows 21 to 118 are 98 rows. The IMX403 widens them to groups of eight, 16 to 119, and the
  // IMX356 to groups of sixteen, 16 to 127, while the IMX303 takes them as they are. The output
  // height stays that of the request, not of the wider window.
  constexpr struct {
    std::uint16_t number, mode;
    std::uint32_t start, end, height;
  } kCases[] = {{0x343, 0, 20, 119, 98}, {0x343, 4, 20, 119, 94},  // It drops the first four rows.
                {0x356, 4, 16, 127, 98}, {0x403, 0, 16, 119, 98},
                {0x303, 0, 21, 118, 98}, {0x343, 3, 320, 2703, 1188}};  // A binned mode keeps its own.
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.number);
    plug(c.number);
    withSensor([&](CImageSensor& sensor) {
      sensor.ConfigSet(c.mode);
      sensor.ReadOutSizeSet(true, 0, 0, 21, 118, true);
      EXPECT_EQ(held(0x0164, 2), c.start);
      EXPECT_EQ(held(0x0166, 2), c.end);
      EXPECT_EQ(held(0x017A, 2), c.height);
    });
  }
}

// The crosstalk of this sensor's phase pixels takes 120 bytes.
TEST_F(FamilyTest, PhasePixelMapsMayEndWithTheModulesImage) {
  plug(0x403);
  withSensor([](CImageSensor& sensor) {
    const std::vector<std::uint8_t> image(1000, 0x55);
    const Nvm::Bytes bytes(image.data(), image.size());
    // 880 + 120 = 1000 ends exactly with the image and is accepted. From 881 the last byte would
    // lie beyond it, so Describe() must offer no unit.
    for (const std::size_t crosstalk : {880, 881}) {
      SensorFamily::FocusPixels pixels(PDAF::XKQ_IMX403_1x1HVD);
      pixels.Decode(bytes, bytes.From(crosstalk));
      EXPECT_EQ(pixels.Describe({{}, *sensor.ConfigGet(0), {}}, false).unit != nullptr, crosstalk == 880);
    }
  });
}

TEST_F(FamilyTest, QuietTimesFollowTheWindowAndTheSecondImage) {
  plug(0x403);
  withSensor([&](CImageSensor& sensor) {
    sensor.ConfigSet(7);  // whose list is that of mode 1
    EXPECT_EQ(held(0x0160, 4), 64u << 16 | 3111);
    EXPECT_EQ(held(0x0176, 2), 12u);
    sensor.ReadOutSizeSet(true, 0, 0, 1008, 2007, true);
    sensor.UpdateQuietTime();
    EXPECT_EQ(held(0x03C1, 3), 1032u);
    EXPECT_EQ(held(0x03C5, 3), 2232u);
    EXPECT_EQ(held(0x03CD, 3), 6714u + 2232);
    // Without a second image its quiet time falls back to 4, the value that also appears below for
    // a window that does not fit the mode.
    sensor.SifrSkipRatioSet(0);
    sensor.UpdateQuietTime();
    EXPECT_EQ(held(0x03CD, 3), 4u);
    sensor.ReadOutSizeSet(true, 0, 0, 0, 3999, true);  // more rows than the mode reads
    sensor.UpdateQuietTime();
    EXPECT_EQ(held(0x03C1, 3), 4u);
  });
  plug(0x303);
  withSensor([&](CImageSensor& sensor) {
    sensor.ConfigSet(7);  // whose frame holds two images
    EXPECT_EQ(held(0x0156, 2), 6384u);
    sensor.ReadOutSizeSet(true, 0, 0, 24, 3047, false);
    // The second image starts half a frame later, 6384 / 2 = 3192 lines, and the window has 3047 -
    // 24 + 1 = 3024 rows. Here ReadOutSizeSet() alone brings the register up to date.
    EXPECT_EQ(held(0x0369, 3), 113u + 3192 + 3024);
  });
  plug(0x353);
  withSensor([&](CImageSensor& sensor) {
    sensor.ConfigSet(9);
    sensor.StreamingStart();
    sensor.UpdateQuietTime();
    EXPECT_EQ(held(0x0369, 3), 3112u);
    EXPECT_EQ(held(0x0371, 3), 3023u + 3198 + 121);
    sensor.StreamingStop();
    sensor.ConfigSet(0);
    sensor.ReadOutSizeSet(true, 0, 0, 400, 1399, false);
    sensor.UpdateQuietTime();
    EXPECT_EQ(held(0x0369, 3), 1472u);
  });
  plug(0x356);
  withSensor([&](CImageSensor& sensor) {
    sensor.ConfigSet(9);
    sensor.TotalVSizeSet(6400, 3300);
    sensor.UpdateQuietTime();
    EXPECT_EQ(held(0x0369, 3), 3112u);
    EXPECT_EQ(held(0x0371, 3), 6444u);
    EXPECT_EQ(held(0x0375, 3), 3172u);
    EXPECT_EQ(sensor.NonImageDataMaxSizeGet(9), 528u * 756 * 2);
    sensor.UpdateHdrWB(4096, 8192);
    EXPECT_EQ(held(0x01E0, 2), 1023u);
    EXPECT_EQ(held(0x01E6, 2), 520u);
  });
}

TEST_F(FamilyTest, ARunningLinkChangesItsRateWithinEachSensorsLimits) {
  // A small request is an index into the sensor's table of rates, a large one is the rate itself:
  // 2 gives 30020, while 31390 is taken as it stands. A refused request returns 1 and leaves the
  // old rate, and 0xFFFF returns 0 without changing it.
  constexpr struct {
    std::uint16_t number, request;
    int result;
    std::uint32_t rate, sleeps;
  } kCases[] = {{0x343, 2, 0, 30020, 0},     {0x343, 31390, 0, 31390, 0},  {0x343, 29200, 1, 31080, 0},
                {0x353, 20000, 0, 20000, 1}, {0x353, 0xFFFF, 0, 31080, 0}, {0x403, 100, 1, 37550, 1},
                {0x403, 5, 0, 39240, 1},     {0x303, 27300, 1, 25750, 0},  {0x313, 28300, 0, 28300, 0}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(testing::Message() << std::hex << c.number << " asked for " << std::dec << c.request);
    plug(c.number, {1});
    withSensor([&](CImageSensor& sensor) {
      sensor.ConfigSet(0);
      sensor.StreamingStart();
      EXPECT_EQ(sensor.MipiFreqConfigSet(c.request), c.result);
      sensor.ExposureUpdate(0);
      EXPECT_EQ(held(0x0528, 2), c.rate);
      EXPECT_EQ(held(0x0550, 1), c.sleeps);
      sensor.Reset();
    });
  }
}

TEST_F(FamilyTest, ChoosingARateOfTheTableEndsAnOverride) {
  for (const std::uint16_t number : {0x343, 0x303, 0x313}) {
    plug(number, {1});
    withSensor([&](CImageSensor& sensor) {
      sensor.ConfigSet(0);
      sensor.StreamingStart();
      const std::uint32_t rate = held(0x0528, 2);
      // Sets a rate outside the table. Index 0 must then bring back the first rate and not leave
      // the extra 100 in place.
      EXPECT_EQ(sensor.MipiFreqConfigSet(rate + 100), 0);
      EXPECT_EQ(sensor.MipiFreqConfigSet(0), 0);
      sensor.ExposureUpdate(0);
      EXPECT_EQ(held(0x0528, 2), rate);
      sensor.Reset();
    });
  }
}

TEST_F(FamilyTest, TheFirstRevisionOfTheIMX303TakesTwoFramesForANewRate) {
  plug(0x303);
  // Marks the chip as the first revision. Its new rate needs two triggers, and 0x0551 shows a
  // different step after each of them.
  chip->setValue(0x0008, 1, 1);
  withSensor([&](CImageSensor& sensor) {
    sensor.ConfigSet(4);
    sensor.StreamingStart();
    EXPECT_EQ(sensor.MipiFreqConfigSet(8), 1);
    EXPECT_EQ(sensor.MipiFreqConfigSet(26000), 0);
    sensor.SensorAgileMipiTrigger();
    EXPECT_EQ(held(0x0528, 2), 26000u);
    EXPECT_EQ(held(0x0551, 1), 0x02u);
    // 100 / 8.86 = 11.3, rounded up so that the wait is not too short.
    EXPECT_EQ(held(0x055C, 1), 12u);  // 100 µs in lines of 8.86
    sensor.SensorAgileMipiTrigger();
    EXPECT_EQ(held(0x0551, 1), 0x10u);

    // Asks for 3700 lines of 7104 clocks. The second exposure is set to 408 lines, and the ratio
    // is returned in 1/256: 947200 / 408, cut to 2321.
    sensor.ExposureUpdate(3700 * 7104);
    EXPECT_EQ(held(0x0196, 2), 408u);
    EXPECT_EQ(sensor.SIFRRatioGet(), 3700 * 256 / 408);
    sensor.Reset();
  });
}

TEST_F(FamilyTest, TheIMX229HalvesItsBinnedFrameAndRetunesForHighGain) {
  plug(0x229);
  withSensor([&](CImageSensor& sensor) {
    sensor.ConfigSet(2);
    sensor.TotalVSizeSet(2626);
    // Half of 2626 is 1313, and the register gets the even number below it.
    EXPECT_EQ(held(0x0160, 2), 1312u);
    EXPECT_EQ(held(0x49A8, 4), 0x00B1'00B3u);
    sensor.AnalogGainUpdate(2048);
    EXPECT_EQ(held(0x49A8, 4), 0xFFu);
    // The highest rate the mode allows, 30689 / 256 or about 119.88 frames per second.
    EXPECT_EQ(sensor.FrameRateSet(0xFFFF), 30689);
    sensor.ContextSwitch(2);
    EXPECT_EQ(sensor.ConfigIndexGet(), 2);
    EXPECT_FALSE(sensor.IsStreaming());
  });
}

TEST_F(FamilyTest, TheIMX257TrainsItsLinkAndSurvivesADeadAuxiliaryChannel) {
  plug(0x257);
  withSensor([&](CImageSensor& sensor) {
    ASSERT_EQ(sensor.IDGet(), 0x257u);
    EXPECT_EQ(sensor.FullLinkTraining(), 0);
    EXPECT_EQ(held(0x5430, 4), 1080u << 16 | 1920);
    EXPECT_EQ(held(0x5A17, 1), 0x80u);

    // A write to 0x6183 clears 0x6188 and other writes keep only its lowest bit, so the channel
    // never answers. The read must give up with an error and leave the caller's buffer as it was.
    chip->onWrite = [&](std::uint16_t number, std::uint8_t) { chip->registers[0x6188] &= number != 0x6183; };
    std::uint8_t buffer[2] = {5, 5};
    EXPECT_NE(static_cast<CImageSensorIMX257&>(sensor).imx257v_aux_read(0, buffer), 0);
    EXPECT_EQ(buffer[0], 5);
  });
  EXPECT_TRUE(logged("Succeeded in reading dpcd 12 bytes"));
}

TEST_F(FamilyTest, TemperatureAndBlackLevelComeFromEachSensorsRegisters) {
  constexpr struct {
    std::uint16_t number, reading, bytes, value;
    float degrees;
    std::uint16_t firstColor;
    int tooHigh;
  } kCases[] = {{0x343, 0x129, 1, 127, 43.5f, 0x406, 0},
                {0x356, 0x129, 1, 254, 95, 0x406, 0},
                {0x403, 0x12A, 2, 2047, 95, 0x406, 0},
                {0x303, 0x129, 1, 254, 96, 0x406, 65},
                {0x314, 0x141, 1, 127, 43, 0x426, 65}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.number);
    plug(c.number);
    withSensor([&](CImageSensor& sensor) {
      sensor.ConfigSet(0);
      sensor.FullLinkTraining();
      sensor.StreamingStart();
      sensor.TemperatureAtRestEnable(true);
      chip->setValue(c.reading, c.bytes, c.value);
      EXPECT_FLOAT_EQ(sensor.SensorTemperatureReadGet(), c.degrees);
      EXPECT_EQ(held(0x0510, 1), chip->model.auxWindow != 0);  // The link runs on.
      // Negative levels must keep their sign: -64 is stored as 0xFFC0 and read back as -64. A
      // level of 65 is returned as 0 by the first three sensors and unchanged by the last two.
      for (const auto& [stored, given] : {std::pair{-64, -64}, {65, c.tooHigh}}) {
        int image[5], second[5];
        chip->setValue(c.firstColor, 2, stored);
        sensor.ReadBlackLevel(image, second, true, true, true);
        EXPECT_EQ(image[0], given);
        EXPECT_EQ(image[1], 0);
      }
      sensor.Reset();
    });
  }
}

TEST_F(FamilyTest, FlashPatternAndSynchronisationReachEachSensorsOwnRegisters) {
  constexpr struct {
    std::uint16_t number, flashOn, syncPin, masterValue;
  } kCases[] = {{0x343, 0x034C, 0x4126, 14},
                {0x403, 0x034C, 0x6F25, 7},
                {0x303, 0x034F, 0x4126, 14},
                {0x354, 0x0328, 0x40D6, 14}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.number);
    plug(c.number);
    withSensor([&](CImageSensor& sensor) {
      // The mode is set before ConfigSet() and streaming, and the sync register is checked only
      // after both.
      sensor.SetSyncMode(SENSOR_SYNC_MASTER);
      sensor.ConfigSet(0);
      sensor.StreamingStart();
      EXPECT_EQ(held(c.syncPin, 1), c.masterValue);
      sensor.FlashOutRequest(true);
      EXPECT_EQ(held(c.flashOn, 1), 1u);
      sensor.TestPatternSet(2, true);  // red
      // Two registers in one read: the pattern number 1 in the upper half and the red level in the
      // lower, 1023 being the most that ten bits hold.
      EXPECT_EQ(held(0x0600, 4), 1u << 16 | 1023);
      sensor.TestPatternSet(2, false);
      EXPECT_EQ(held(0x0600, 2), 0u);
      sensor.Reset();
    });
  }
}

TEST_F(FamilyTest, TwoSensorsCanBeSimulated) {
  for (const std::uint32_t number : {0x303, 0x314}) {
    // No chip is plugged in and no module bytes follow the header, hence the length of 0. With
    // fake set, the probes for simulated sensors choose the driver by sensorId alone.
    const sSensorModuleDeviceData module = {.sensorId = number, .fake = 1, .reserved = {}, .length = 0};
    withSensor(
        [&](CImageSensor& sensor) {
          EXPECT_EQ(sensor.IDGet(), number);
          EXPECT_TRUE(sensor.IsSimulated());
          EXPECT_EQ(sensor.ConfigSet(1), 0);
        },
        FakeSensorProbesGet(), &module);
  }
}

}  // namespace
