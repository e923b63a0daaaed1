#include <gmock/gmock.h>

#include <random>

#include "camfirm/bases/PDAF/Sensor.h"
#include "camfirm/drivers/NVMParser/CalRecords.h"
#include "standins/camhw/board/ModuleMemory.h"
#include "tests/camfirm/drivers/SENSOR/IMXx05Test.h"

namespace {

using camhw::ModuleMemory;
using testing::ElementsAre;
using testing::HasSubstr;

class IMXx05ModuleTest : public IMXx05Test {
 protected:
  void with405(const std::function<void(CImageSensor&)>& body) {
    chip.model.moduleMemory = memory.bytes;
    withSensor(CImageSensorIMX405::IsAttached, body);
  }
  void with505(const std::function<void(CImageSensor&)>& body) {
    become505();
    chip.model.moduleMemory = memory.bytes;
    withSensor(CImageSensorIMX505::IsAttached, body);
  }

  // Hands an image to the firmware as the host's block of that boot argument.
  void announce(std::size_t argument, const ModuleMemory& image, std::uint32_t length) {
    const std::uint64_t block = std::stoul(script("print alloc(4096)\n"), nullptr, 0);
    std::memcpy(machine.memory.at(block + 32, 4), &length, 4);
    std::ranges::copy(image.bytes, machine.memory.at(block + 36, image.bytes.size()));
    host.handshake.arguments.resize(20);
    host.handshake.arguments[argument] = block;
  }
  static ModuleMemory hostImage() {
    ModuleMemory image(1024);
    image.header(3).section(18, 64).u8({1, 0}).ratios({0.5, 0.25}).at(74).f16({1.5});
    image.section(20, 100).u8({3}).at(148).u8({7});
    image.section(22, 200).u8({3}).at(211).u8({1}).f24({1, 2, 3}).at(248).f24({0.5});
    image.section(26, 300).u8({9}).at(311).f32({4.25}).f24({3, 0.125}).at(542).f32({2.5});
    return image;
  }

  static sCImageSensorModuleInfo moduleOf(CImageSensor& sensor) {
    sCImageSensorInfo info;
    sensor.InfoGet(&info);
    return info.module;
  }
  static std::vector<std::uint32_t> defectTable(CImageSensor& sensor, std::uint32_t mode) {
    sCImageSensorStaticDefecTableInfo info;
    std::uint32_t count;
    sensor.StaticDefectTableGet(mode, &info, &count, nullptr);
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(info.table) % 64, 0u);
    return {info.table, info.table + count};
  }

  ModuleMemory memory = camhw::imx405Memory();
};

TEST_F(IMXx05ModuleTest, TheDefaultModuleIsCalibratedToTheScene) {
  with405([](CImageSensor& sensor) {
    const sCImageSensorModuleInfo module = moduleOf(sensor);
    EXPECT_EQ(sensor.getSensorSerialNumString(), 0);
    EXPECT_THAT(module.moduleSerialNumString, testing::StartsWith("DN8642307TKJX9R1"));
    EXPECT_EQ(std::tuple(module.moduleYear, module.moduleWorkWeek, module.moduleDayofWeek), std::tuple(6, 42, 3));
    EXPECT_NEAR(module.colorCal[module.colorCalMode].bgD50 / 16384.0, 0.521, 0.001);
    EXPECT_EQ(std::tuple(module.afInfinityLimit, module.afInfinityPeak, module.afMacroPeak), std::tuple(300, 325, 705));
    EXPECT_NEAR(module.vcmSensitivity, 4.2, 0.001);
    EXPECT_EQ(std::tuple(module.macroChartDistance, module.vcmResonance), std::tuple(100, 80));

    sApsCalData aps;
    ASSERT_EQ(sensor.ApsCalDataGet(&aps), 0);
    EXPECT_EQ(std::tuple(aps.aps_EFL, aps.linear_Top_Delta_DAC, aps.afResFrequencyQ), std::tuple(4 << 16, 760, 8));
    EXPECT_NEAR(aps.apsBlockCoefA[1] * aps.aps_vcm_c_ummA[1], 1, 0.001);
    sDistortionCalData distortion;
    EXPECT_EQ(sensor.DistCalDataGet(&distortion), 1);

    std::uint8_t valid, table[884];
    float x[17], y[13];
    sensor.PerModuleLSCGet(&valid, table, x, y);
    EXPECT_EQ(std::tuple(valid, table[883], x[3], y[12]), std::tuple(1, 255, 0.1f, 0.99f));

    PDAF::Sensor area;
    EXPECT_TRUE(sensor.PDAFInfoGet(8, &area));
    EXPECT_EQ(std::tuple(area.x, area.y, area.width, area.height), std::tuple(96, 80, 4032, 3024));
  });
}

TEST_F(IMXx05ModuleTest, ASmallShadingTableHasItsCornersStretched) {
  std::vector<std::uint8_t> stored(660, 100);
  stored[0] = 61, stored[659] = 250, stored[2] = 7;
  memory.at(192).shading(2 << 2 | 3, 15, 11, stored, 8);
  with405([&](CImageSensor& sensor) {
    sensor.ShadingGridSwitchSet(true);
    sensor.ModuleInfoGet();
    std::uint8_t valid, table[660];
    sensor.PerModuleLSCGet(&valid, table, nullptr, nullptr);
    EXPECT_EQ(std::tuple(valid, table[0], table[659], table[2]), std::tuple(1, 42, 255, 7));
  });
}

TEST_F(IMXx05ModuleTest, ALargeShadingTableIsNotTakenForTheDefectsWhosePlaceItCovers) {
  memory.at(1280).shading(3 << 2 | 3, 17, 13, std::vector<std::uint8_t>(884, 0x11));
  memory.at(0xE00).defects({}, {});
  with405([](CImageSensor& sensor) { EXPECT_TRUE(defectTable(sensor, 0).empty()); });
}

TEST_F(IMXx05ModuleTest, DefectsAreMovedIntoEachModesPicture) {
  memory = ModuleMemory(6144);
  memory.at(0xE00).defects({{8, 44 + 404}}, {{8 + 5, 44 + 2048}, {8 + 6, 44 + 2047}, {9, 44 + 404}, {7, 500}});
  memory.at(0x862).hermits({{8 + 100, 44 + 100}});
  with405([](CImageSensor& sensor) {
    const std::vector<std::uint32_t> full = defectTable(sensor, 0);
    ASSERT_EQ(full.size(), 12u);
    EXPECT_EQ(full[0], 100u << 13 | 100);
    EXPECT_THAT(std::span(full).last(4), ElementsAre(407 << 13 | 1, 2047 << 13 | 6, 0xFFFFFF, 5));
    EXPECT_THAT(defectTable(sensor, 6),
                ElementsAre(2 << 13, 2 << 13 | 1, 3 << 13, 3 << 13 | 1, 823 << 13 | 2, 824 << 13 | 3));

    std::uint32_t count;
    sCIspStaticDPCData records[2];
    sensor.StaticDefectTableGet(8, nullptr, &count, records);
    EXPECT_EQ(std::tuple(count, records[0].column, records[0].row, records[0].threshold[1]),
              std::tuple(1u, 4, 20, 255));
    EXPECT_TRUE(defectTable(sensor, 9).empty());
  });
}

TEST_F(IMXx05ModuleTest, TheHostsBlockGivesTheIMX405ItsGeometry) {
  announce(0x11, hostImage(), 1024);
  with405([](CImageSensor& sensor) {
    const sDualColorReCalData color = moduleOf(sensor).dualColor;
    EXPECT_EQ(std::tuple(color.Mode, color.D50_B_G, color.D50_AE_ratio), std::tuple(1u, 0x1000, 1.5));
    sExtBaseCalData pose;
    sDistortionCalData distortion;
    sApsCalData aps;
    ASSERT_EQ(sensor.ExtBaseCalDataGet(&pose) | sensor.DistCalDataGet(&distortion) | sensor.ApsCalDataGet(&aps), 0);
    EXPECT_EQ(+pose.cameraPairs.pose.transX[0], -1);
    EXPECT_EQ(std::tuple(+distortion.polynomial.dis_oc_x, +distortion.polynomial.pixSize_um,
                         distortion.dual_info_CalibrationPosture),
              std::tuple(-0.125, 0.9f, 7));
    EXPECT_EQ(std::tuple(aps.EFL, aps.EFL_Model_Temp_COE, aps.dynamicDistortionFactor_b),
              std::tuple(0x44000, 500, 2.5));
  });
}

TEST_F(IMXx05ModuleTest, ABlockOfAnAbsurdLengthIsIgnored) {
  announce(0x11, hostImage(), 0x8000'0000);
  with405([](CImageSensor& sensor) { EXPECT_EQ(moduleOf(sensor).dualColor.Mode, 0u); });
}

TEST_F(IMXx05ModuleTest, TheIMX505LeavesItsModuleToTheSectionParser) {
  std::vector<std::uint8_t> ramp;
  for (int node = 0; node < 1140; ++node) ramp.push_back(3 * (node % 19) + 5 * (node / 19 % 15));
  std::vector<std::uint8_t> stored = ramp;
  for (const int corner : {0, 1, 19, 20, 38, 1139, 1138, 1120, 1119, 1101}) stored[corner] = 99;
  memory = ModuleMemory(6144);
  memory.header(3).section(6, 64).u8({1, 0}).u16({0xAC}).u8({2, 3 << 3, 'E', 4}).serial("DN8642307TKJX9R1");
  memory.section(8, 128).u8({1, 0}).ratios({1, 0.25, 0.5, 0.75});
  memory.section(10, 256).shading(2 << 2 | 1, 19, 15, stored);
  memory.section(34, 2000).u8({1}).at(2026).hermits({{40 + 30, 228 + 20}});
  announce(0x12, hostImage(), 1024);
  with505([&](CImageSensor& sensor) {
    const sCImageSensorModuleInfo module = moduleOf(sensor);
    const sModuleColorRatios& color = module.colorCal[1];
    EXPECT_EQ(std::tuple(color.rgA, color.bgA, color.rgD50, color.bgD50), std::tuple(0x4000, 0x1000, 0x2000, 0x3000));
    EXPECT_EQ(std::tuple(module.cameraBuild, module.lscVersion, module.moduleWorkWeek, module.dualColor.Mode),
              std::tuple(0x4504, 2, 42, 1u));
    EXPECT_EQ(sensor.GetProjectID(), 0xFFFF'FFACu);
    bool known = false;
    EXPECT_EQ(sensor.GetFixedPinHoleFocalLength(known), 2.5);

    std::uint8_t valid;
    sensor.PerModuleLSCGet(&valid, stored.data(), nullptr, nullptr);
    EXPECT_TRUE(valid);
    EXPECT_EQ(stored, ramp);
    EXPECT_THAT(defectTable(sensor, 0), ElementsAre(20 << 13 | 30));
  });
  EXPECT_THAT(takeLog(), HasSubstr("Parse syscfg data"));
}

TEST_F(IMXx05ModuleTest, AShadingTableOfAnotherSizeIsNeitherValidNorCopied) {
  memory = ModuleMemory(6144);
  memory.header(2).section(10, 256).shading(2 << 2 | 1, 20, 15, std::vector<std::uint8_t>(1200, 9));
  with505([](CImageSensor& sensor) {
    std::uint8_t valid = 1, table[1200] = {};
    sensor.PerModuleLSCGet(&valid, table, nullptr, nullptr);
    EXPECT_FALSE(valid || table[600]);
  });
}

TEST_F(IMXx05ModuleTest, BlankAndRandomMemoriesAreHarmless) {
  powerOn();
  std::mt19937 random(1);
  for (int round = 0; round < 8; ++round) {
    if (round == 4) become505();
    std::ranges::generate(chip.model.moduleMemory, [&] {
      return round % 4 == 0 ? 0 : round % 4 == 1 ? 0xFF : random();
    });
    inTask([&] {
      const auto sensor = attach(round < 4 ? CImageSensorIMX405::IsAttached : CImageSensorIMX505::IsAttached);
      sensor->ModuleInfoGet();
      std::uint8_t valid, table[1140];
      sensor->PerModuleLSCGet(&valid, table, nullptr, nullptr);
      EXPECT_FALSE(valid);
      EXPECT_LE(defectTable(*sensor, 0).size(), 501u);
      EXPECT_EQ(std::strlen(moduleOf(*sensor).moduleSerialNumString), 17u);
      sensor->DbgLevelSet(104);
    });
  }
}

}  // namespace
