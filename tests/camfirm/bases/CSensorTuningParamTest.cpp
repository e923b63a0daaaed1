/*
 * Checks what CSensorTuningParam derives from a frame's gains: the black level offset, the noise
 * filter setting and the defect correction mode. One tuning object keeps its properties throughout
 * a test, so the writes that upload a curve, enable it and disable it again depend on their order.
 */
#include "camfirm/bases/CSensorTuningParam.h"

#include <gtest/gtest.h>

#include "camfirm/bases/sMetaData.h"
#include "tests/camfirm/NativeHeap.h"

namespace {

class SensorTuningTest : public testing::Test {
 protected:
  std::int16_t offsetAt(std::uint16_t gain) {
    static constexpr sBLCTuningCurvePoint kCurve = {3, {256, 512, 1024}, {10, 20, 40}};
    // Half the gain with a binning factor of 128 must act as the full gain: 384 is stored as 192
    // and still has to give 15, midway between the points at 256 and 512.
    frame.ae.analogGain = gain / 2;
    frame.ae.binningFactor = 128;
    return tuning.BLCOffsetAdjustmentGet(&frame, &kCurve);
  }
  std::uint32_t read(std::uint32_t id) {
    // Stays 99 when the read delivers nothing, as for the fifth value of a curve with two points.
    std::uint32_t value = 99;
    tuning.PropertyRead(id, &value);
    return value;
  }

  CSensorTuningParam tuning{"Tuning", nullptr};
  sMetaData frame = {};
};

TEST_F(SensorTuningTest, TheBlackLevelFollowsItsCurveOrAnUploadedOne) {
  for (const auto& [gain, offset] : {std::pair{100, 10}, {384, 15}, {640, 25}, {2000, 40}})
    EXPECT_EQ(offsetAt(gain), offset);

  tuning.PropertyWrite(3072, 1);
  EXPECT_EQ(read(3072), 0u);  // there are no points yet
  tuning.PropertyWrite(3073, 2);
  for (const int value : {256, 5, 512, -9, 1000}) tuning.PropertyWrite(3074, value);
  tuning.PropertyWrite(3072, 1);
  tuning.PropertyWrite(3073, 0);  // ignored while enabled
  // Three quarters of the way from 5 to -9 is -5.5, which loses its fraction.
  EXPECT_EQ(offsetAt(448), -5);
  EXPECT_EQ(read(3073), 2u);
  for (const int value : {256, 5, 512, -9, 99}) EXPECT_EQ(static_cast<int>(read(3074)), value);
  tuning.PropertyWrite(3072, 0);
  EXPECT_EQ(offsetAt(384), 15);
}

TEST_F(SensorTuningTest, TheNoiseFilterGrowsWithTheGain) {
  const struct {
    bool enable, bypass;
    std::uint16_t gain;
    std::uint32_t strength;
    int level;
    // At gain 256 the curve falls straight to zero at entry 32, so entry 12 is 3277 x 20 / 32 =
    // 2048.
    std::array<std::uint16_t, 5> curve;  // entries 0, 12, 32, 40 and 48
  } cases[] = {
      {false, false, 900, 716, 0, {2048, 1024, 0, 0, 0}},
      {true, true, 900, 1536, 0, {2048, 1024, 0, 0, 0}},
      {true, false, 256, 716, 0, {3277, 2048, 0, 0, 0}},
      {true, false, 640, 1432, 1, {3277, 2662, 1638, 819, 0}},
      {true, false, 4096, 1432, 2, {3277, 3277, 3277, 1638, 0}},
  };
  for (const auto& c : cases) {
    sCLRProcNFConfig config;
    std::uint16_t curve[sCLRProcNFConfig::kCurveEntries];
    tuning.NFSetting(0, 0, c.enable, false, c.bypass, c.gain, &config, nullptr, curve);
    EXPECT_EQ(config.strength[0], c.strength) << c.gain;
    EXPECT_EQ(config.level, c.level) << c.gain;
    EXPECT_EQ((std::array{curve[0], curve[12], curve[32], curve[40], curve[48]}), c.curve) << c.gain;
  }
}

TEST_F(SensorTuningTest, DefectCorrectionIsGentleOnlyInGoodLight) {
  // With 256 as gain 1, the first case stays just below an analog gain of 6 and a product of 32;
  // each later case breaks one limit and gets mode 2.
  const struct {
    std::uint32_t analog, digital, isp, lux, exposure;
    int mode;
  } cases[] = {{1535, 256, 1366, 5, 66667, 1}, {1536, 256, 256, 5, 1, 2}, {256, 257, 256, 5, 1, 2},
               {1024, 256, 2049, 5, 1, 2},     {256, 256, 256, 4, 1, 2},  {256, 256, 256, 5, 66668, 2}};
  for (const auto& c : cases) {
    std::uint8_t mode = 0;
    tuning.DPCSettings(c.analog, c.digital, c.isp, c.lux, c.exposure, &mode);
    EXPECT_EQ(mode, c.mode) << &c - cases;
  }
}

}  // namespace
