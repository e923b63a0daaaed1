/*
 * Checks how the sensor drivers decode a camera module's memory: identity, focus limits, lens,
 * stabiliser and actuator calibration, shading tables and lists of defective pixels. Most tests
 * place bytes at fixed offsets in a ModuleMemory, plug them in together with a chip number and ask
 * the driver for the decoded values inside withSensor(). The number formats are tested directly,
 * without a sensor. Expected values follow from the planted bytes, so an offset, a format and its
 * expectation have to change together. The last test feeds random memory and checks only that
 * results stay within their bounds.
 */
#include <numbers>
#include <random>

#include "camfirm/drivers/SENSOR/Legacy/FixedLayout.h"
#include "tests/camfirm/drivers/SENSOR/FamilyTest.h"

namespace {

using camhw::ModuleMemory;
using Pixels = std::vector<std::pair<int, int>>;  // column and row

constexpr char kSerial[] = "DN8642307TKJX9R1";

sCImageSensorModuleInfo moduleOf(const CImageSensor& sensor) {
  sCImageSensorInfo info;
  sensor.InfoGet(&info);
  return info.module;
}

// Returns the defects in the order in which the driver reports them, and the tests compare that
// order too. The driver must not report more than the 501 records there is room for, since
// first(count) requires count to lie within the span.
Pixels defectsOf(const CImageSensor& sensor, std::uint32_t mode) {
  std::vector<sCIspStaticDPCData> records(501);
  std::uint32_t count = 0;
  sensor.StaticDefectTableGet(mode, nullptr, &count, records.data());
  Pixels pixels;
  for (const auto& record : std::span(records).first(count)) pixels.emplace_back(record.column, record.row);
  return pixels;
}

// A module of the fixed layout, with a second bank of focus limits.
ModuleMemory fixedLayout(int project, int version, int build) {
  // The second number is the project, the third its version and the fifth the build. Identifiers
  // sit in the upper three bits of their bytes, hence 2 << 5 for the actuator and 5 << 5 for the
  // lens. The second bank at 89 holds 0xFF9C, which is -100 as a signed word, and 0x012C = 300.
  ModuleMemory memory(4096);
  memory.u8({2, project, version, 3 << 3, build, 7, 9, 0, 0, 2 << 5, 5 << 5, 4}).at(19).serial(kSerial);
  memory.at(71).bigEndian(0xF5DC'02EE'03E8'0400, 8).at(80).u8({2}).at(89).bigEndian(0xFF9C'012C, 4);
  return memory;
}

TEST(FixedLayoutTest, ConvertsItsNumberFormats) {
  using namespace Legacy;
  // The two parts are joined before the sign is applied: 0x80 and 0x00 give 0x8000. In the next
  // line the low four bits of 0x12 and the upper byte of 0x3400 give 0x234.
  EXPECT_EQ(ConvertWord(0x80, 8, 0, 8), -32768);
  EXPECT_EQ(ConvertWord(0x12, 4, 0x3400, 8), 0x234);
  // 0xFE80 is -384 as a signed word, and -384 / 256 = -1.5. In the next line the last argument
  // moves the point two places further: 48 / 16 / 4 = 0.75.
  EXPECT_EQ(ConvertQS(0xFE80, 8, 8), -1.5f);
  EXPECT_EQ(ConvertQS(0x0030, 12, 4, 2), 0.75f);
  // In this format a set top bit means plus: 0x83 is +3, the 0x80 in the low byte adds a half, and
  // the offset of 400 gives 403.5. With the top bit clear, 0x0381 is -3 + 0.5.
  EXPECT_EQ(ConvertAS(0x8381, 7, 8, 1.0f, 400.0f), 403.5f);
  EXPECT_EQ(ConvertAS(0x0381, 7, 8), -2.5f);  // The fraction keeps its own sign.
  EXPECT_EQ(ConvertAS(0x0081, 0, 8, 2.0f), -1.0f);
}

TEST_F(FamilyTest, TheFixedLayoutGivesEachSensorItsModuleInformation) {
  constexpr struct {
    std::uint16_t number, build, infinity, macro;
  } kCases[] = {{0x343, 0x5007, 924, 1324},
                {0x353, 0x5007, 0xFF9C, 300},
                {0x403, 0x5007, 0xFF9C, 300},
                {0x303, 0x50, 462, 697},
                {0x313, 0x50, 0xFF9C, 422}};
  // The modules are the same and only the chip differs. The IMX343 adds 1024 to the stored limits,
  // -100 + 1024 = 924 and 300 + 1024 = 1324, while the IMX353 and IMX403 return them as stored.
  // The build is 0x5007 where the byte after it is included and 0x50 where it is not.
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.number);
    ModuleMemory memory = fixedLayout(13, 12, 0x50);
    // The shading block has a head of three bytes, 660 bytes of table and then a checksum at 96 +
    // 663. The table adds up to 300 and the checksum is 212, together 512, which leaves 0 in the
    // low byte.
    memory.at(96).u8({3, 0, 0, 200, 100}).at(96 + 663).u8({256 - 44}).at(1214).u8({50});
    plug(c.number, memory.bytes);
    withSensor([&](CImageSensor& sensor) {
      const sCImageSensorModuleInfo module = moduleOf(sensor);
      EXPECT_EQ(std::string(module.moduleSerialNumString, 16), kSerial);
      EXPECT_EQ(module.moduleWorkWeek, 42);
      EXPECT_EQ(module.actuator.id, 2);
      EXPECT_EQ(module.lens.id, 5);
      EXPECT_EQ(module.colorCal[1].rgA, 1500 * 8);
      EXPECT_EQ(module.cameraBuild, c.build);
      EXPECT_EQ(module.afInfinityLimit, c.infinity);
      EXPECT_EQ(module.afMacroLimit, c.macro);

      // The IMX303's checksum of this build would cover the head, and the IMX403 has no such table.
      std::uint8_t valid, table[660];
      sensor.PerModuleLSCGet(&valid, table, nullptr, nullptr);
      EXPECT_EQ(valid, c.number != 0x303 && c.number != 0x403);
    });
  }
}

TEST_F(FamilyTest, TheStabilisersCalibrationIsDerivedFromSensitivitiesAndStops) {
  ModuleMemory memory = fixedLayout(25, 1, 0x20);
  memory.at(896).bigEndian(0x0400'0200, 4).at(902).u8({2, 0}).at(920).bigEndian(0x0A00'FB00, 4);
  // The 90 stored here is an angle in degrees and comes back as pi / 2.
  memory.at(926).bigEndian(0x0800'0400, 4).at(939).u8({0, 90, 0}).at(946).bigEndian(0x0080'00C0, 4);
  // 0xF830 is -2000 as a signed word and returns in the expected hardStopNY.
  memory.at(960).bigEndian(0x00C8'0000, 4).at(972).bigEndian(0x0000'F830, 4);
  plug(0x343, memory.bytes);
  withSensor([&](CImageSensor& sensor) {
    sOisCalData ois;
    ASSERT_EQ(sensor.OisCalDataGet(&ois), 0);
    EXPECT_EQ(ois.hToMicrons[0], 64 * 624);
    EXPECT_EQ(ois.micronsToB[1], 209);
    EXPECT_EQ(ois.emCoupling[0], -65536);
    EXPECT_EQ(ois.emCoupling[1], 32768);
    EXPECT_FLOAT_EQ(ois.radiansFromXtoH[1], std::numbers::pi_v<float> / 2);
    EXPECT_EQ(ois.hardStopPX, 23040);  // It was found nearer than the least.
    EXPECT_EQ(ois.hardStopNX, -23040);
    EXPECT_NEAR(ois.hardStopPY, 208 * (5 + 512), 1);
    EXPECT_NEAR(ois.hardStopNY, 208 * (-2000 + 5 - 512), 1);
    EXPECT_EQ(ois.controllerVersion, 6);
    // The factor applies from the next OisCalDataGet() on and here halves hToMicrons, from 64 *
    // 624 to 64 * 312.
    sensor.OisCalFudgeFactorSet(1);
    sensor.OisCalDataGet(&ois);
    EXPECT_EQ(ois.hToMicrons[0], 64 * 312);
  });
}

TEST_F(FamilyTest, TheActuatorsCalibrationFollowsTheProject) {
  // The delta block starts at 1248 for two of the sensors and at 2176 for the other two, with the
  // same offsets inside. The end step is stored as 600, and the IMX343 and IMX303 add 1024 to it.
  constexpr struct {
    std::uint16_t number, project, deltaBlock;
    std::int32_t controller, focalLength;
    std::uint16_t endStep;
  } kCases[] = {{0x343, 14, 1248, 4, 0x5'4000, 1024 + 600},
                {0x353, 26, 1248, 7, 0x7'D999, 600},
                {0x303, 13, 2176, 4, 0x5'4000, 1024 + 600},
                {0x313, 14, 2176, 7, 0x7'D999, 600}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.number);
    ModuleMemory memory = fixedLayout(c.project, 13, 0x30);
    // A whole byte followed by a fraction byte: 90 + 128 / 256 = 90.5.
    memory.at(1208).u8({90, 128}).at(1448).bigEndian(0xD0'0000, 3).at(1512).bigEndian(0xD000'0001, 4);
    // As signed words, 0xE000 with 14 fraction bits is -0.5, and 0x0180 with 8 is 1.5.
    memory.at(c.deltaBlock + 20).bigEndian(0xE000, 2).at(c.deltaBlock + 122).bigEndian(0x0180, 2);
    memory.at(c.deltaBlock + 174).bigEndian(600, 2).at(2347).u8({1});
    plug(c.number, memory.bytes);
    withSensor([&](CImageSensor& sensor) {
      sApsCalData aps;
      ASSERT_EQ(sensor.ApsCalDataGet(&aps), 0);
      EXPECT_EQ(aps.afResFrequency, 90.5f);
      EXPECT_EQ(aps.controllerVersion, c.controller);
      EXPECT_EQ(aps.aps_EFL, c.focalLength);
      EXPECT_EQ(aps.APS_Delta_C[1], -0.5f);
      EXPECT_EQ(aps.ois_inter_c[1], 1.5f);
      EXPECT_EQ(aps.vcmEndStepDAC, c.endStep);
    });
  }
}

TEST_F(FamilyTest, ThePairsThermalValuesGoBothWays) {
  plug(0x343, fixedLayout(25, 1, 0x20).at(1784).u8({31, 128}).bytes);
  withSensor([&](CImageSensor& sensor) {
    sExtBaseCalData pair = {};
    pair.singleSet.wide.DEFLdt = 0.002;
    // The call works in both directions. It fills in the temperature from the module, 31 + 128 /
    // 256 = 31.5, and takes over the caller's DEFLdt, which ApsCalDataGet() later returns times
    // 1000: 0.002 becomes 2.
    ASSERT_EQ(sensor.ExtBaseCalDataSet(&pair), 0);
    EXPECT_EQ(+pair.singleSet.wide.tempCorrectedTemp, 31.5);
    sApsCalData aps;
    sensor.ApsCalDataGet(&aps);
    EXPECT_EQ(aps.EFL_Model_Temp_COE, 2);
  });
}

TEST_F(FamilyTest, TheBuildOfTheIMX313sModuleChoosesItsRecordsLayouts) {
  // The bytes are the same in each round apart from the build, so differing results come from the
  // chosen layout alone. The same translation of 2.5 is found in pair.sensor for build 0x30 and in
  // floatPose for the others, and build 0x50 leaves the lens version at 0.
  for (const int build : {0x30, 0x40, 0x50}) {
    ModuleMemory memory = fixedLayout(14, 12, build);
    memory.at(904).serial(kSerial).at(932).bigEndian(0x8280'0001, 4).at(1094).bigEndian(0x8019'0001, 4);
    memory.at(1512).bigEndian(0xC000'0001, 4).at(1558).bigEndian(0x8180'0001, 4).at(1948).u8({100, 0});
    plug(0x313, memory.bytes);
    withSensor([&](CImageSensor& sensor) {
      const auto lens = std::make_unique<sDistortionCalData>();
      sExtBaseCalData pair;
      ASSERT_EQ(sensor.DistCalDataGet(lens.get()), 0);
      ASSERT_EQ(sensor.ExtBaseCalDataGet(&pair), 0);
      EXPECT_EQ(+lens->version, build == 0x30 ? 0xC301u : build == 0x40 ? 0xC401u : 0);
      EXPECT_NEAR(lens->calSensorTemp, build == 0x50 ? 0 : 31.3116, 1e-4);
      EXPECT_EQ(build == 0x30 ? pair.sensor.pose.transY : pair.floatPose.transY, 2.5);
      if (build == 0x30) {
        EXPECT_NEAR(lens->charts.efl, 7.6, 1e-6);
        EXPECT_EQ(+lens->charts.dynamic_inverse[0], 3.0);
        EXPECT_EQ(+pair.sensor.values[6], 25.0);
        EXPECT_EQ(std::string(pair.sensor.vasku_SN, 16), kSerial);
      }
      // At this level the driver logs the decoded records. The checks after the loop look for
      // lines from this round.
      if (build == 0x40) sensor.DbgLevelSet(100);
    });
  }
  EXPECT_TRUE(logged("kzx_dis_dynamic_inverse_order_0 = 1.500000\n"));
  EXPECT_TRUE(logged("kzx_dis_chart1000_focus3_sensor_temp = 100.000000\n"));
}

TEST_F(FamilyTest, AModuleOfSectionsIsLeftToItsParser) {
  ModuleMemory memory(6144);
  // Eight border columns are taken off and this mode halves the rest: (108 - 8) / 2 = 50.
  memory.header(1).at(0x1000).defects({}, {{108, 433}}).at(0x17E2).u8({3 << 3});
  plug(0x403, memory.bytes);
  withSensor([&](CImageSensor& sensor) {
    EXPECT_EQ(defectsOf(sensor, 4), (Pixels{{50, 3}}));
    // Starts as true, so that the false below must come from the driver.
    std::uint8_t valid = true, table[884];
    sensor.PerModuleLSCGet(&valid, table, nullptr, nullptr);
    EXPECT_FALSE(valid);  // It has no shading section.
  });
  EXPECT_TRUE(logged("IMX403:colorFilterType = 3 process = 5\n"));
}

TEST_F(FamilyTest, EachFormOfDefectListIsExpandedAndMappedToTheMode) {
  // Packs the column, twelve bits of row and two bits of type, then shifts them by 5 so that the
  // record starts at the top of its four big-endian bytes. Type 3 stands for two pixels: the one
  // named and another four columns to the left and four rows down.
  const auto pair25 = [](std::uint64_t column, std::uint64_t row, int type) {
    return (column << 14 | row << 2 | type) << 5;
  };
  const struct {
    std::uint16_t number, mode;
    ModuleMemory memory;
    Pixels expected;
  } cases[] = {
      {0x343,
       1,
       ModuleMemory(4096).at(0xB00).defects({}, {{108, 13}, {103, 20}}).at(0xA85).hermits({{208, 12}}),
       {{104, 0}, {4, 1}}},
      {0x303, 0, ModuleMemory(4096).at(0xAA4).u8({1}).bigEndian(pair25(108, 212, 3), 4), {{100, 200}, {96, 204}}},
      {0x229,
       1,
       ModuleMemory(768).at(0x200).u8({2}).bigEndian(3300 << 12 | 2200, 3).bigEndian(3308 << 12 | 5, 3),
       {{7, 1}}},
      {0x229, 3, ModuleMemory(768).at(0x200).u8({1}).bigEndian(3300 << 12 | 2200, 3), {}},
      {0x314,
       0,
       ModuleMemory(2176).at(0x7B2).u8({1}).bigEndian(108 << 12 | 256, 3).u8({0x80}),
       {{100, 200}, {106, 200}}},
      {0x354, 4, ModuleMemory(2176).at(0x866).u8({1}).at(0x412).u8({1}).bigEndian(108 << 12 | 61, 3), {{100, 3}}},
  };
  for (const auto& c : cases) {
    plug(c.number, c.memory.bytes);
    withSensor([&](CImageSensor& sensor) { EXPECT_EQ(defectsOf(sensor, c.mode), c.expected) << std::hex << c.number; });
  }
}

TEST_F(FamilyTest, TheIMX314FindsItsDataByTheFormatAndMendsTheShadingsCorners) {
  ModuleMemory memory(2176);
  memory.u8({3}).at(0x10).u8({0x40, 1}).at(0x20).u16({1500}).at(0x40).serial(kSerial);
  // The checksum follows a head of three bytes and 468 bytes of table: 100 + 150 + 6 = 256, so the
  // low byte is 0.
  memory.at(0x120).u8({4 << 2 | 3, 0, 0, 100, 150}).at(0x120 + 471).u8({6});
  plug(0x314, memory.bytes);
  withSensor([&](CImageSensor& sensor) {
    EXPECT_EQ(moduleOf(sensor).colorCal[1].rgA, 1500 * 8);
    EXPECT_EQ(moduleOf(sensor).sensorVersion, 3);
    EXPECT_EQ(sensor.getSensorSerialNumString(), 0);
    std::uint8_t valid, table[468];
    sensor.PerModuleLSCGet(&valid, table, nullptr, nullptr);
    EXPECT_TRUE(valid);
    // The first entry, a corner, comes back 11 lower than stored although the checksum was right.
    EXPECT_EQ(table[0], 100 - 11);
  });
}

TEST_F(FamilyTest, RandomMemoryIsSurvived) {
  // The fixed seed makes a failure repeatable. One generator serves all rounds, so a sensor added
  // in the middle also changes the memory of those after it.
  std::mt19937 random(1);
  for (const std::uint16_t number : {0x343, 0x353, 0x356, 0x403, 0x303, 0x313, 0x229, 0x314, 0x354}) {
    // The random bytes are given heads with different first bytes, so that more than one path of
    // the decoders is tried.
    for (const std::vector<std::uint8_t>& head :
         {std::vector<std::uint8_t>{0xFE, 0, 2}, {243, 14, 13, 0, 'P'}, {3, 13, 10}}) {
      std::vector<std::uint8_t> memory(6144);
      std::ranges::generate(memory, [&] { return static_cast<std::uint8_t>(random()); });
      std::ranges::copy(head, memory.begin());
      memory[52] = 0;  // no early IMX356
      plug(number, memory);
      withSensor([&](CImageSensor& sensor) {
        for (std::uint32_t mode = 0; mode < sensor.ConfigCountGet(); ++mode) {
          const sCImageSensorConfig& size = *sensor.ConfigGet(mode);
          for (const auto& [column, row] : defectsOf(sensor, mode))
            ASSERT_TRUE(column < size.outputWidth && row < size.outputHeight);
        }
        std::uint8_t columns, rows, valid;
        std::uint16_t bytes;
        sensor.PerModuleLSCInfoGet(&columns, &rows, &bytes);
        // The extra byte is a guard: it must still be 0x5A after the call, or the driver wrote
        // beyond the size it had announced.
        std::vector<std::uint8_t> table(bytes + 1, 0x5A);
        sensor.PerModuleLSCGet(&valid, table.data(), nullptr, nullptr);
        EXPECT_EQ(table.back(), 0x5A);
      });
    }
  }
}

}  // namespace
