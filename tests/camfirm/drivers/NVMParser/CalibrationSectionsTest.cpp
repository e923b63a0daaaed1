/*
 * Checks, field by field, how the calibration sections for actuator, stabiliser, distortion and
 * camera pose are decoded. Where a layout is under test, noise fills a section of a given revision
 * and returns its bytes, and the expected values are read from these at literal offsets. Elsewhere
 * a section is written with chosen numbers whose result can be worked out by hand. The helpers
 * aps, ois and distortion parse the image again on each call, so a test can change the image and
 * ask once more. Several records draw on more than one section or on the project in the header.
 */
#include <numbers>

#include "tests/camfirm/drivers/NVMParser/ParserTest.h"

namespace {

using namespace Nvm;
using testing::DoubleNear;
using testing::ElementsAre;
using testing::FloatEq;
using testing::HasSubstr;

// Pairs of a decoded field and the stored number that it must equal.
#define EXPECT_FIELDS(...)                                                                         \
  for (int row = 0; const auto& [field, stored] : std::vector<std::array<double, 2>>{__VA_ARGS__}) \
  EXPECT_EQ(field, stored) << "row " << row++

class CalibrationSectionsTest : public ParserTest {
 protected:
  sApsCalData aps() {
    sApsCalData record;
    parse().GetAPSCalData(&record, APS_CAL_AUTOMATIC);
    return record;
  }
  sOisCalData ois() {
    sOisCalData record;
    parse().GetOISCalData(&record);
    return record;
  }
  sDistortionCalData distortion() {
    sDistortionCalData record;
    EXPECT_EQ(parse().GetDistortionCalData(&record), 0);
    return record;
  }
  // These four read the stored number straight from the bytes kept by the last call of noise, so
  // that has to be assigned first.
  double u16(std::size_t offset) const { return bytes.As<U16>(offset); }
  double f16(std::size_t offset) const { return bytes.As<F16>(offset); }
  double f24(std::size_t offset) const { return bytes.As<F24>(offset); }
  double f32(std::size_t offset) const { return bytes.As<F32>(offset); }
  // Integer fields need this conversion because a braced list of doubles rejects a narrowing
  // integer.
  static double d(double value) { return value; }

  // A stabiliser whose first sensor lies along the Y coil, and whose second points against the X coil.
  void swappedStabiliser(std::uint8_t revision) {
    section(kWexolCal).u8({revision, 0, 0x12, 0x34, 5, 6}).f16({2, 4, 8}).f32({0, 90});
    at(kWexolCal, 24).f16({10, 20, 1, 2, 5, 6}).f32({90, 180});
    at(kWexolCal, 48).f16({9, 0.5, 0.25, 9, 60, 70}).u16({10, -120, 10, 160, 110, 20, -20, 20});
    at(kWexolCal, 78).f16({1, 2, 3, 4});
  }

  Bytes bytes;
};

TEST_F(CalibrationSectionsTest, TheFirstActuatorLayoutIsDecodedUpToItsLastRevision) {
  begin(1, {.project = 35, .version = 27});
  bytes = noise(kAPSComCal, 16);
  // A known divisor replaces the noise here, as the field is not the stored number but 0.85
  // divided by it.
  at(kAPSComCal, 310).f16({0.8125});
  const sApsCalData a = aps();
  EXPECT_FIELDS({d(a.apsCurrentBiasReg), d(bytes.As<BeU16>(10))}, {d(a.afeOffsetReg), u16(14)},
                {a.singleModulePFL, f32(20)}, {d(a.apsAuxQ8), std::trunc(f16(30) * 256)},
                {a.APS_macro_ChartDistance, u16(34)}, {a.APS_sensor_macro_temp, f16(40)}, {a.afResFrequencyQ, f16(52)},
                {a.APS_Delta_C[2], f24(68)}, {a.APS_Lin_C1, f24(74)}, {a.pAps_B_zPos, f16(103)},
                {a.alpha_Delta, f24(112)}, {a.APS_Delta_A[1], f24(118)}, {a.coilInitialRes_Delta, f16(126)},
                {d(a.apsAuxCode3), u16(138)}, {a.endstop_temp_E, f16(148)}, {d(a.linear_Top_Delta_DAC), u16(156)},
                {a.aps_topEndStop_zPos, f16(166)}, {d(a.emCouplingCodeN), u16(176)}, {a.ois_inter_b1, f24(187)},
                {a.ois_inter_c_M[0], f24(214)}, {a.ois_inter_tele_c_M[5], f24(265)}, {a.aps_vcm_c_mAum[3], f24(277)},
                {a.vcmSensitivityInv, f24(280)}, {a.aps_vcm_c_ummA[0], f24(283)}, {a.vcmHighPrecision, f24(295)},
                {d(a.aps_topFullLinearRegionADC), u16(302)}, {a.aps_bottomFullLinearRegionZPos, f16(308) * 256},
                {a.afResQScale, 0.85f / 0.8125f}, {a.viscoElasticLowTempRho1, f32(322)},
                {a.viscoElasticHighTemp, f16(348)}, {a.afResFrequencyQSaddleHTemp, f16(354)});
}

TEST_F(CalibrationSectionsTest, TheSecondActuatorLayoutsMoveTheirBlocks) {
  // Revisions 3 and 18 have these blocks 8 bytes later than 2 and 7. Revision 19 leaves out the 36
  // bytes of ois_inter_c, so its sensitivity moves from 0x121 to 0xfd and the rest moves with it.
  // An auxCount of 0 means that the revision stores no such value and the field must be zero.
  const struct {
    std::uint8_t revision;
    std::size_t referenceZ, topDac, ownSet, sensitivity, hotSaddle, auxCount;
  } cases[] = {{2, 0x5b, 0x90, 0xb6, 0x119, 0x154, 0},
               {7, 0x5b, 0x90, 0xb6, 0x119, 0x154, 0x156},
               {3, 0x63, 0x98, 0xbe, 0x121, 0x15c, 0},
               {18, 0x63, 0x98, 0xbe, 0x121, 0x15c, 0x15e},
               {19, 0x63, 0x98, 0xbe, 0xfd, 0x138, 0}};
  for (const auto& c : cases) {
    SCOPED_TRACE(+c.revision);
    begin(2, {54});
    bytes = noise(kAPSComCal, c.revision);
    const sApsCalData a = aps();
    EXPECT_FIELDS({a.APS_macro_ChartDistance, u16(0x20)}, {a.afResFrequency, f16(0x2e)}, {a.APS_Lin_C0, f24(0x43)},
                  {a.pAps_B_zPos, f16(c.referenceZ)}, {d(a.Top_endStop_DAC), u16(c.topDac)},
                  {a.ois_inter_tele_c[0], f24(c.ownSet)}, {a.ois_inter_c[0], c.sensitivity == 0x121 ? f24(0xe2) : 0},
                  {a.vcmSensitivity, f24(c.sensitivity)}, {a.afResFrequencyQSaddleHTemp, f16(c.hotSaddle)},
                  {d(a.apsAuxCount), c.auxCount ? u16(c.auxCount) : 0}, {d(a.apsAuxFlag), d(c.revision > 3)});
  }
}

TEST_F(CalibrationSectionsTest, TheProjectChoosesTheActuatorsControllers) {
  // 23 is what a build without support gets, as with version 17 of project 44, where version 16
  // yields 15, 22 and 19. An unsupported version still keeps the chart distance of its project. An
  // empty text matches any log, so those rows check no message.
  const struct {
    std::uint8_t generation, revision;
    Build build;
    std::array<int, 3> controllers;
    float chart;
    const char* logged;
  } cases[] = {
      {1, 7, {23}, {8, 23, 23}, 100, ""},
      {1, 9, {36}, {9, 17, 23}, 400, ""},
      {1, 7, {35, 25, 'Q', 1, 2}, {14, 23, 23}, 100, ""},
      {1, 7, {44, 25, 0x41}, {15, 16, 18}, 100, ""},
      {1, 7, {35, 25, 0x48}, {23, 23, 23}, 100, "Unsupport XKQ build 0x48"},
      {1, 6, {35, 25, 'P'}, {8, 0, 0}, 100, ""},
      {1, 6, {36}, {9, 0, 0}, 0, ""},
      {2, 3, {44, 16}, {15, 22, 19}, 100, "Loading bracket cal"},
      {2, 3, {44, 17}, {23, 23, 23}, 100, "Unsupport KJQ project version 0x11"},
      {2, 3, {54}, {15, 21, 20}, 400, ""},
      {2, 3, {40}, {23, 23, 23}, 0, "Unsupport project 0x28"},
  };
  for (const auto& c : cases) {
    begin(c.generation, c.build);
    noise(kAPSComCal, c.revision);
    const sApsCalData a = aps();
    EXPECT_EQ((std::array{a.controllerVersion, a.controllerVersionIL, a.controllerVersionIDOL}), c.controllers);
    EXPECT_EQ(a.afCalChartDistance, c.chart);
    EXPECT_THAT(log.take(), HasSubstr(c.logged));
  }
}

TEST_F(CalibrationSectionsTest, EarlyBuildsKeepTheActuatorsSensitivityElsewhere) {
  begin(1, {25, 14, '0'});
  bytes = noise(kAPSComCal, 7);
  // For this early build the value comes from a fixed address in the image, not from offset 280 of
  // the section, which holds noise. The second build shows that the section is used otherwise.
  memory.at(1236).f24({3.5});
  EXPECT_EQ(aps().vcmHighPrecision, 3.5);
  begin(1, {24, 14, '0', 2});
  bytes = noise(kAPSComCal, 7);
  EXPECT_EQ(aps().vcmHighPrecision, f24(280));
}

TEST_F(CalibrationSectionsTest, TheActuatorsRecordIsCompletedByTheOtherSections) {
  begin(1, {26});
  section(kAPSComCal).u8({7});
  at(kAPSComCal, 103).f16({10});
  section(kColorAFCal).u8({3});
  section(kWexolCal).u8({4, 0, 0x12, 0x34});
  section(kExtCal).u8({2});
  at(kExtCal, 47).f24({0.5});
  section(kDistCal).u8({5});
  // Focus codes are stored with 1024 added, and the estimates rise by 2 for each code from 50.
  // Code 300 therefore has 650, the pflZEstimate expected at the end.
  for (int chart = 0; const int code : {100, 200, 300, 500}) {
    at(kDistCal, 293 + 10 * chart).u16({1024 + code});
    at(kDistCal, 345 + 2 * chart++).f16({2.0 * code + 50});
  }
  sApsCalData a = aps();
  EXPECT_NEAR(a.vcmSagUm, 80, 0.01);
  // The bias register is the bytes 0x12 and 0x34 of the stabiliser section, high byte first, and
  // the coefficient is the 0.5 of the pose section times 1000.
  EXPECT_EQ(std::tuple(a.oisBiasReg, a.EFL_Model_Temp_COE), std::tuple(0x1234, 500));

  // Cleared so that the zero sag expected next cannot be left over from the automatic mode. The
  // single mode returns 1 but still fills the other two fields.
  a = {};
  EXPECT_EQ(parser->GetAPSCalData(&a, APS_CAL_SINGLE), 1);
  EXPECT_EQ(std::tuple(a.vcmSagUm, a.oisBiasReg, a.pflZEstimate), std::tuple(0, 0x1234, 650));
}

TEST_F(CalibrationSectionsTest, SwappedHallSensorsAreBroughtIntoTheOrderOfTheAxes) {
  begin(2, {54});
  swappedStabiliser(5);
  const sOisCalData o = ois();
  using Ois = sOisCalData;
  EXPECT_EQ(o.calFlags, Ois::PRESENT | Ois::HALL_SWAP | Ois::DERIVED | Ois::CONTACT_HARD_STOPS_VALID);
  EXPECT_THAT(o.signHx, ElementsAre(-1, 1));
  // The X axis takes the second sensor with its sign turned, so the stored 10 and 20 become -20
  // and 10, in units of 1/256.
  EXPECT_THAT(o.neutralHallPosition, ElementsAre(-20 * 256, 10 * 256));
  EXPECT_THAT(o.vkf_BzH_emCoupling_p, ElementsAre(-4, 2));
  EXPECT_THAT(o.micronsToB, ElementsAre(2 * 256, 4 * 256));
  // Each factor multiplies the coil's scale by that of the sensor lying along it: 2 * 2 for X with
  // the second sensor, 4 * 1 for Y with the first.
  EXPECT_THAT(o.hToMicrons, ElementsAre(4 * 65536, 4 * 65536));
  EXPECT_THAT(o.emCoupling, ElementsAre(0.375 * 65536, 0.0625 * 65536));
  EXPECT_THAT(o.radiansFromXtoH, ElementsAre(0, FloatEq(std::numbers::pi / 2)));
  EXPECT_EQ(std::tuple(o.hToBXScaling, o.hToBYScaling, o.emXCorrection, o.emYCorrection), std::tuple(16, 8, 1, -3));
  // Resonance values belong to the coils and keep their stored order although the sensors are
  // exchanged.
  EXPECT_EQ(std::tuple(o.wexolYResFreq, o.wexolXResQ, o.controllerVersion), std::tuple(70, 5, 23));

  // The X coil's own field is so strong that both X stops end at the least travel.
  EXPECT_EQ(std::tuple(o.hardStopPX, o.hardStopNX), std::tuple(23040, -23040));
  // The first sensor reads 110 at this stop. Less its neutral 10 and the coil's own field at full
  // drive, 1023 * 0.0625 = 63.94, some 36.06 counts of 4 µm remain, about 144 µm.
  EXPECT_NEAR(o.hardStopPY, (110 - 10 - 1023 * 0.0625) * 4 * 256, 1);
  EXPECT_EQ(o.hardStopNY, -23040);

  // A later calibration replaces the neutral positions, and its 1 and 2 go through the same
  // exchange and change of sign.
  section(kWexolReCal).u8({0x46, 0}).f16({4, 1, 2});
  const sOisCalData again = ois();
  EXPECT_THAT(again.neutralHallPosition, ElementsAre(-2 * 256, 256));
  EXPECT_EQ(again.hToMicrons[1], 8 * 65536);
}

// The second sensor reads 200 counts of 1 µm at the positive X stop, along which it lies at 60 degrees. Its gain grows
// by 0.002 for each µm. The coarse parameters put the stop inside the least travel.
TEST_F(CalibrationSectionsTest, HardStopsAreRefinedWithThePreciseParameters) {
  // At 60 degrees the 200 counts give 200 * 0.5 = 100 µm along the axis. The growing gain adds 200
  // * 0.002 = 0.4 of the previous result on each pass: 100, 140, 156. Where the correction is
  // limited to a tenth it ends at 110, and the coarse parameters give the least travel of 90.
  const struct {
    std::uint8_t generation, revision;
    Build build;
    double stop;                                                // µm
  } cases[] = {{2, 0x87, {54}, 100 + 0.4 * (100 + 0.4 * 100)},  // two passes
               {2, 0x87, {54, 1, 'P'}, 90},                     // coarse parameters
               {1, 0x84, {24}, 110},                            // a correction of at most a tenth
               {1, 0x84, {99}, 90}};
  for (const auto& c : cases) {
    begin(c.generation, c.build);
    section(kWexolCal).u8({c.revision});
    at(kWexolCal, 6).f16({1, 1, 1}).f32({0, 90});
    at(kWexolCal, 28).f16({2, 2, 0, 0}).f32({0, 60});
    at(kWexolCal, 48).f16({1, 0, 0, 1, 0, 0}).u16({0, 200});
    at(kWexolCal, 86).f24({0, 1, 90, 1, 0, 0, 0, 0, 0, 1, 60, 1, 0.002});
    EXPECT_NEAR(ois().hardStopPX / 256.0, c.stop, 0.01) << c.build.project;
  }
}

TEST_F(CalibrationSectionsTest, LaterStabiliserSectionsAddTheDamping) {
  // Revisions 8 and 17 place these fields 12 bytes later than 7 and 16. Zero stands for a field
  // that the revision does not store; revisions 16 and 17 add the second time constant and the
  // resonances, which changes the flag from 1 to 2.
  const struct {
    std::uint8_t revision;
    std::size_t rho1Y, tau2X, resonanceQY, temp;
    int controller;
  } cases[] = {
      {7, 178, 0, 0, 182, 22}, {8, 190, 0, 0, 194, 22}, {16, 178, 182, 204, 206, 24}, {17, 190, 194, 216, 218, 24}};
  for (const auto& c : cases) {
    begin(2, {44});
    bytes = noise(kWexolCal, c.revision);
    const sOisCalData o = ois();
    EXPECT_FIELDS({o.viscoElasticY.rho1, f32(c.rho1Y)}, {o.viscoElasticX.tau2, c.tau2X ? f32(c.tau2X) : 0},
                  {o.viscoElasticY.resFreqQ, c.tau2X ? f16(c.resonanceQY) : 0}, {o.viscoElasticX.temp, f16(c.temp)},
                  {d(o.viscoElasticFlags), c.tau2X ? 2.0 : 1.0}, {d(o.controllerVersion), d(c.controller)});
  }
}

TEST_F(CalibrationSectionsTest, PolynomialsAreMirroredForCoordinateModelOne) {
  begin(2, {44});
  bytes = noise(kDistCal, 9);
  section(kExtCal).u8({5});
  // The model number comes from the pose section, yet it turns the sign of the horizontal centres
  // in the distortion record; oc_Y keeps its sign.
  at(kExtCal, 11).u8({1});
  section(kMultiBuildInfo).u8({4});
  at(kMultiBuildInfo, 15).u8({6});
  const sDistortionCalData record = distortion();
  const auto& p = record.polynomial;
  EXPECT_FIELDS({p.efl, f32(11)}, {p.dis_oc_x, -f24(18)}, {p.oc_X, -f24(24)}, {p.oc_Y, f24(27)},
                {p.dynCoef[4], f32(90)}, {p.baseInverseCoef[7], bytes.As<F64>(154)},
                {d(p.dynPolynomialOrder[7]), d(bytes[221])}, {record.calSensorTemp, f16(234)},
                {p.focusPFLChartMax, f32(254)}, {record.pixSize_nm, f16(271) * 1000}, {p.pixelScale, f16(281)},
                {d(record.outputWindowHeight4x3[1]), 864.0}, {d(record.dual_info_CalibrationPosture), 6.0});
}

TEST_F(CalibrationSectionsTest, WhatADistortionSectionLacksComesFromTheProject) {
  // The 0.9 is widened from float because the comparison is exact and a double 0.9 would differ.
  for (const auto& [revision, size] : {std::pair{1, 0.0}, {4, double{0.9f}}}) {
    begin(2, {53});
    section(kDistCal).u8({revision});
    EXPECT_EQ(+distortion().polynomial.pixSize_um, size);
  }
  begin(2, {54, 1, 'P'});
  section(kDistCal).u8({3});
  at(kDistCal, 11).f32({4});
  at(kDistCal, 222).f16({100, 200, 300});
  // No actuator section exists in this image, so the offset comes from the project and the
  // distortion section. While the fourth value at 228 is blank, it is the fixed 3.8.
  EXPECT_FLOAT_EQ(aps().apsOpticalOffset, 3.8f);
  at(kDistCal, 228).f16({400});
  // With the fourth value present the stored focal length 4 is used: 1 / (1/4 - 0.0081891363) is
  // about 4.1355, and adding 11 and dividing by 4 gives about 3.784.
  EXPECT_FLOAT_EQ(aps().apsOpticalOffset, (1 / (0.25 - 0.0081891363) + 12 - 1) / 4);
}

TEST_F(CalibrationSectionsTest, TheFourChartsOfTheFirstGenerationSkipThatAt1500) {
  begin(1, {23});
  bytes = noise(kDistCal, 5);
  const sDistortionCalData record = distortion();
  const auto& c = record.charts;
  // The record has five charts but the section stores four, so the fourth stored one goes to
  // chart[4] and chart[3] stays zero. Focus codes take ten bytes per chart from offset 289: the
  // third code of the third chart is at 289 + 20 + 4 = 313.
  EXPECT_FIELDS({c.oc_y, f24(22)}, {c.dynamic_approx_inverse_coef[6], bytes.As<F64>(177)}, {c.chart[3].mag_oc_x, 0.0},
                {c.chart[4].mag_oc_y, f24(206)}, {c.chart[1].focus_pfl[4], f32(245)},
                {c.chart[2].focus_dac[2], u16(313)}, {c.chart[4].focus_pfl_zestimate[4], f16(383)},
                {record.calSensorTemp, f16(373)}, {c.chart[1].wexol_b2, u16(383)}, {c.lensTempT1ze_um, f24(422)},
                {c.lensTempChangedegC, f16(438)}, {c.pixSize_um, f16(440)});
}

TEST_F(CalibrationSectionsTest, PosesAreConvertedToTheFirmwaresCoordinates) {
  // Model 1 turns the sign of x and model 2 that of z. The angles have to be worked out anew for
  // the mirrored axes, which is why 10, 20 and 30 do not just change sign. An unknown model such
  // as 9 leaves the pose as stored and is logged.
  const struct {
    int revision, model, pair;
    std::size_t pose, refTemp;
    std::array<double, 6> expected;
  } cases[] = {{4, 1, 0, 12, 48, {-1, 2, 3, 19.008, -11.822, -33.754}},
               {2, 2, 1, 30, 75, {1, 2, -3, -1.116, 22.242, -28.452}},
               {6, 9, 0, 12, 42, {1, 2, 3, 10, 20, 30}}};
  for (const auto& c : cases) {
    begin(2, {44});
    section(kExtCal).u8({c.revision});
    at(kExtCal, 11).u8({c.model});
    at(kExtCal, c.pose).f24({1, 2, 3, 10, 20, 30});
    at(kExtCal, c.refTemp).f16({25});
    sExtBaseCalData record;
    ASSERT_EQ(parse().GetExtBaseCalData(&record), 0);
    const auto& [x, y, z, rx, ry, rz] = record.cameraPairs.pose;
    EXPECT_THAT((std::array{x[c.pair], y[c.pair], z[c.pair], rx[c.pair], ry[c.pair], rz[c.pair]}),
                testing::Pointwise(DoubleNear(0.001), c.expected));
    // Just the pair that the revision describes is marked as present: revision 2 fills the second,
    // the other two the first.
    EXPECT_THAT(record.cameraPairs.setPresent, ElementsAre(c.pair == 0, c.pair == 1));
    EXPECT_EQ(+record.cameraPairs.refTemp, 25);
  }
  EXPECT_THAT(log.take(), HasSubstr("unsupported model number 9"));
}

}  // namespace
