#include "camfirm/drivers/NVMParser/CalDumps.h"
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV1/LaterLayouts.h"
#include "camfirm/drivers/SENSOR/ModuleSerial.h"
#include "tests/camfirm/drivers/NVMParser/ParserTest.h"

namespace {

using namespace Nvm;
using testing::ElementsAre;
using testing::HasSubstr;

// The revisions of the sections of each layout.
struct Layout {
  int build, colorAF, wexol, aps, dualHeader, distortion;
};
constexpr Layout kLayout1 = {1, 1, 1, 1, 0, 1}, kLayout2 = {2, 2, 3, 3, 1, 2}, kLayout3 = {2, 2, 3, 5, 2, 5};
constexpr Layout kLayout4 = {2, 3, 4, 6, 2, 5}, kLayout6 = {3, 3, 4, 7, 3, 5}, kLayout7 = {3, 6, 7, 17, 4, 6};

class MonolithicLayouts : public ParserTest {
 protected:
  enum Offset : std::uint16_t {
    kBuild = 64,
    kColorAF = 128,
    kWexol = 256,
    kAps = 512,
    kDual = 1008,
    kReCal = 1104,
    kDistortion = 2048,
    kFocusPixels = 3072
  };

  // A stabiliser whose first sensor reads 2 and whose second reads 4 for each µm, half of it from the magnet.
  void build(const Layout& layout, const Build& module) {
    memory = camhw::ModuleMemory(4096);
    memory.header(1);
    memory.section(6, kBuild).u8({layout.build, 0, module.project, module.version, module.plant << 3, module.build});
    memory.at(kBuild + 7).serial("DN8642307TKJX9R1").at(kBuild + 21).u8({module.actuator << 5});
    memory.section(8, kColorAF).u8({layout.colorAF, 0}).u16({1000, 1100, 1200, 1300, 10, 500, 0, 40, 450});
    memory.section(22, kWexol).u8({layout.wexol, 0, 0x12, 0x34, 5, 6}).f16({1, 8, 8}).f32({0, 90});
    memory.at(kWexol + 24)
        .f16({10.5, -20.5, 2, 4})
        .at(kWexol + 36)
        .f32({0, 90})
        .at(kWexol + 48)
        .f16({0.5, 0.5, 0.5, 0.5});
    memory.section(24, kAps).u8({layout.aps});
    memory.section(26, kDual).u8({layout.dualHeader});
    memory.section(kDual + (&layout == &kLayout1 ? 10 : 14), kDistortion)
        .u8({layout.distortion})
        .at(kDistortion + 6)
        .f32({4.25});
    memory.section(28, kFocusPixels).u8({1, 0}).f32({0.5});
  }

  CNVMParserV7& parse() {
    return *(monolithic = std::make_unique<CNVMParserV7>("SensorNVM", nullptr, Bytes(memory.bytes)));
  }
  sOisCalData ois() {
    sOisCalData record;
    EXPECT_EQ(parse().GetOISCalData(&record), 0);
    return record;
  }

  std::unique_ptr<CNVMParserV7> monolithic;
};

TEST_F(MonolithicLayouts, EachLayoutGivesItsRecordsThroughTheLatestParser) {
  const struct {
    const Layout& layout;
    int project;
    std::size_t sensitivityAt;
    int oisController, apsController;
    std::uint32_t distortionVersion;
    std::int32_t efl;
  } cases[] = {{kLayout1, 23, 243, 7, 8, 0xC303, 0x4'4000},  {kLayout1, 24, 249, 8, 9, 0xC303, 0x4'4000},
               {kLayout2, 25, 254, 10, 4, 0xC304, 0x4'4000}, {kLayout3, 24, 280, 19, 9, 0xC305, 0x4'4000},
               {kLayout4, 35, 295, 15, 8, 0xC305, 0x4'4000}, {kLayout6, 36, 295, 19, 9, 0xC305, 0x4'4000},
               {kLayout7, 25, 295, 10, 10, 0xC305, 0}};
  for (const auto& each : cases) {
    SCOPED_TRACE(&each - cases);
    build(each.layout, {.project = each.project, .build = '2'});
    memory.at(kAps + each.sensitivityAt).f24({2.5});
    EXPECT_EQ(ois().controllerVersion, each.oisController);

    const auto aps = std::make_unique<sApsCalData>();
    ASSERT_EQ(monolithic->GetAPSCalData(aps.get()), 0);
    EXPECT_EQ(aps->controllerVersion, each.apsController);
    EXPECT_EQ(aps->vcmSensitivity, 2.5f);
    EXPECT_EQ(aps->oisBiasReg, 0x1234);
    EXPECT_EQ(aps->mcupPeak, 1024 + 450);
    EXPECT_EQ(aps->EFL, each.efl);

    sDistortionCalData distortion;
    monolithic->GetDistortionCalData(&distortion);
    EXPECT_EQ(+distortion.version, each.distortionVersion);
    EXPECT_EQ(+distortion.charts.efl, 4.25);

    std::uint16_t color[4], limits[2];
    monolithic->GetABSColorCal(&color[0], &color[1], &color[2], &color[3]);
    monolithic->GetAFLimits(&limits[0], &limits[1]);
    EXPECT_THAT(color, ElementsAre(8800, 10400, 8000, 9600));
    EXPECT_THAT(limits, ElementsAre(1034, 1524));

    char serial[18];
    EXPECT_EQ(SensorFamily::SerialNumber::Of(*monolithic).TextMake(serial), 0);
    EXPECT_THAT(serial, testing::StartsWith("DN8642307TKJX9R1"));

    std::uint32_t revision, valid;
    uCIspFPDCCoeff coefficients;
    EXPECT_EQ(monolithic->GetFPDCCoeffs(&revision, &coefficients, &valid), 0);
    EXPECT_EQ(std::tuple(revision, valid, std::bit_cast<float>(coefficients.words[0])), std::tuple(1u, 0u, 0.5f));
  }
}

TEST_F(MonolithicLayouts, TheProjectTellsHowTheHallSensorsLie) {
  build(kLayout2, {.project = 23, .build = '2'});
  sOisCalData wide = ois();
  EXPECT_THAT(wide.neutralHallPosition, ElementsAre(-5248, -2688));
  EXPECT_THAT(wide.hToMicrons, ElementsAre(39976, 79953));
  EXPECT_THAT(wide.emCoupling, ElementsAre(16384, 8192));
  EXPECT_THAT(wide.micronsToB, ElementsAre(1678, 1678));

  // The first sensor is reversed, so it points along X when it is stored as pointing against it.
  build(kLayout2, {.project = 24, .build = '2'});
  memory.at(kWexol + 36).f32({180}).at(kWexol + 60).u16({-130, 0, 50, 0});
  const sOisCalData tele = ois();
  EXPECT_THAT(tele.hToMicrons, ElementsAre(65536, 32768));
  EXPECT_NEAR(tele.hardStopPX, (130 + 10) * 256, 1);
  EXPECT_EQ(tele.hardStopNX, -90 * 256) << "a stop is at least 90 um from the centre";
}

TEST_F(MonolithicLayouts, ARecalibrationReplacesTheNeutralPositionAndTheScale) {
  build(kLayout2, {.project = 25, .build = '2'});
  memory.at(kReCal).u8({0x22, 0}).f16({1, 3.75, -7.75});
  sOisCalData record;
  CNVMParserV2("SensorNVM", nullptr, Bytes(memory.bytes)).GetOISCalData(&record);
  EXPECT_THAT(record.neutralHallPosition, ElementsAre(3 * 256, -7 * 256));
  EXPECT_EQ(record.calFudgeFactor, 0.9794f);
  EXPECT_EQ(record.controllerVersion, 8);

  build(kLayout1, {.project = 24, .build = '2'});
  EXPECT_THAT(ois().neutralHallPosition, ElementsAre(-2688, -5248)) << "offset 0 is no section";
}

TEST_F(MonolithicLayouts, TheCorrectionOfATeleCamerasStopIsLimitedSinceLayout4) {
  build(kLayout4, {.project = 24, .build = '2'});
  memory.at(kWexol).u8({0x84}).at(kWexol + 24).f16({0, 0}).at(kWexol + 54).f16({1}).at(kWexol + 60).u16({-200, 100});
  memory.at(kWexol + 86).f24({0, 8, 90, 8}).at(kWexol + 110).f24({180, 2, 60, 1, 0.5, 0});
  // 200 readings at 256 each, and 100 at 256 cos 60, raised by a tenth.
  EXPECT_NEAR(ois().hardStopPX, 200 * 256 + 100 * 128 * 1.1, 2);
}

TEST_F(MonolithicLayouts, ContactStopsExistForOneVersionOfProject25) {
  for (const int version : {16, 17}) {
    build(kLayout7, {.project = 25, .version = version, .build = '2'});
    memory.at(kWexol + 86).u16({800, 0}).at(kWexol + 102).u16({210, -20});
    const sOisCalData record = ois();
    EXPECT_EQ(bool(record.calFlags & sOisCalData::CONTACT_HARD_STOPS_VALID), version == 17);
    EXPECT_NEAR(record.contactHardStopPX, version == 17 ? (210 - 10 + 100) * 1.22 * 256 : 0, 2);
  }
}

TEST_F(MonolithicLayouts, AnUnmeasuredSagFollowsFromTheChartsCodesAndPositions) {
  for (const Layout* layout : {&kLayout2, &kLayout3}) {
    build(*layout, {.project = 26, .build = '2'});
    for (int chart = 0; const int code : {100, 200, 300, 500}) {
      memory.at(kDistortion + 293 + 10 * chart).u16({1024 + code});
      memory.at(kDistortion + 345 + 2 * chart++).f16({2.0 * code + 50});
    }
    sApsCalData focus;
    parse().GetAPSCalData(&focus);
    EXPECT_NEAR(focus.vcmSagUm, 2 * 50, 0.01) << layout->distortion;
  }
}

TEST_F(MonolithicLayouts, ColourComesFromTheDevicesBlockOrIsCorrectedForOnePlant) {
  std::uint16_t color[4];
  build(kLayout6, {.project = 25, .version = 14, .build = '0', .plant = 1});
  parse().GetABSColorCal(&color[0], &color[1], &color[2], &color[3]);
  EXPECT_THAT(color, ElementsAre(8795, 10388, 8134, 9750));

  memory.section(kDual + 8, 3000).u8({2, 0}).u16({1, 2, 3, 4});
  parse().GetABSColorCal(&color[0], &color[1], &color[2], &color[3]);
  EXPECT_THAT(color, ElementsAre(16, 32, 8, 24));
  monolithic->Info(CLogger::Print);
  EXPECT_THAT(log.take(), HasSubstr("Override Color Cal                      1"));
}

TEST_F(MonolithicLayouts, TheMislabelledExtrinsicSectionOfTheEarlyStageIsReadAsRevision2) {
  build(kLayout2, {.project = 24, .build = '@'});
  memory.at(1116).u8({1, 0}).f24({11.5, -0.25});
  CNVMParserV2 second("SensorNVM", nullptr, Bytes(memory.bytes));
  sExtBaseCalData record;
  ASSERT_EQ(second.GetExtBaseCalData(&record), 0);
  EXPECT_EQ(+record.singleSet.pose.transY, -0.25);
}

TEST_F(MonolithicLayouts, NoiseAndImagesThatAreCutShortAreSurvived) {
  std::minstd_rand random(1);
  for (const Layout* layout : {&kLayout1, &kLayout2, &kLayout3, &kLayout4, &kLayout6, &kLayout7}) {
    for (const int project : {23, 24, 25, 26}) {
      build(*layout, {.project = project, .version = 17, .build = '2'});
      for (std::size_t at = kColorAF + 1; at < memory.bytes.size(); ++at) {
        const bool isKept = IsOneOf(at, {kWexol, kAps, kDistortion, kFocusPixels}) || (at >= kDual && at < kDual + 16);
        if (!isKept) memory.bytes[at] = project == 26 ? 0 : static_cast<std::uint8_t>(random());
      }
      for (const std::size_t size : {4096, 2100, 600, 260, 7, 0}) {
        memory.bytes.resize(size);
        memory.bytes.shrink_to_fit();
        sOisCalData stabiliser;
        sApsCalData focus;
        std::uint8_t table[660];
        EXPECT_EQ(parse().GetOISCalData(&stabiliser), size <= kWexol && size != 7);
        monolithic->GetAPSCalData(&focus);
        if (project == 26) {
          EXPECT_EQ(focus.vcmSagUm, 0) << "charts without codes have no sag";
        }
        EXPECT_EQ(monolithic->GetLSC(table), 0);
        monolithic->Info(CObject::InfoOutputterNull);
      }
    }
  }
}

}  // namespace
