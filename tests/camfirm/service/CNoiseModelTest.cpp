#include "camfirm/service/CNoiseModel.h"

#include <cmath>

#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/service/CTuningParamService.h"
#include "tests/camfirm/service/ServiceTest.h"

namespace {

constexpr double kConversion = 0.25, kHighGainNoise = 1.5, kUnitGainNoise = 4;
constexpr sSensorNoiseModel kModel{1, 0x4000, 0x18000, 0x40000};

// The deviation of an output level, derived from the physics rather than from the tables.
double expected(double level, double analog, double digital = 1) {
  const double before = (64 * kHighGainNoise * kHighGainNoise - kUnitGainNoise * kUnitGainNoise) / 63;
  const double read = kUnitGainNoise * kUnitGainNoise + (analog * analog - 1) * before;
  return digital * kConversion * 0x1p22 * std::sqrt(read + analog * level / digital / kConversion);
}

class CNoiseModelTest : public ServiceTest {
 protected:
  CNoiseModelTest() {
    firmware([] { CNoiseModel::instance->SensorNoiseModelSet(1, 0x405, &kModel, SENSOR_MODE_FULL, false); });
  }

  static double at(const sNoiseTableRequest& request, std::uint16_t level, std::uint32_t sensor = 0x405) {
    std::uint32_t deviation = 0;
    CNoiseModel::instance->GetStdTableByID(sensor, request, &level, 1, &deviation);
    return deviation;
  }
};

TEST_F(CNoiseModelTest, EveryWayOfApplyingGainsAgreesWithTheModel) {
  firmware([] {
    const struct {
      sNoiseTableRequest request;
      double analog, digital;
    } cases[] = {
        {{.analogGain = 700}, 700 / 256.0, 1},
        {{.analogGain = 700, .digitalGain = 384}, 700 / 256.0, 1.5},
        {{.quarterDigitalGain = true, .analogGain = 512, .digitalGain = 2048}, 2, 2},
        {{.allowPrecomputed = true, .analogGain = 200}, 1, 1},
        {{.allowPrecomputed = true, .analogGain = 2048, .digitalGain = 0}, 8, 1},
        {{.allowPrecomputed = true, .analogGain = 1024, .digitalGain = 512}, 4, 2},
        {{.allowPrecomputed = true, .analogGain = 8192, .digitalGain = 384}, 16, 3},
        {{.combineGains = true, .allowPrecomputed = true, .analogGain = 1024, .digitalGain = 512}, 8, 1},
        {{.combineGains = true, .allowPrecomputed = true, .analogGain = 4096, .digitalGain = 768}, 16, 3},
    };
    for (const auto& c : cases)
      for (const std::uint16_t level : noise::kStandardLevels)
        ASSERT_NEAR(at(c.request, level) / expected(level, c.analog, c.digital), 1, 1e-5) << &c - cases << " " << level;
  });
}

TEST_F(CNoiseModelTest, InterpolatesBetweenGainsAndLevels) {
  firmware([] {
    EXPECT_NEAR(at({.allowPrecomputed = true, .analogGain = 640}, 64), (3 * expected(64, 2) + expected(64, 4)) / 4, 10);
    EXPECT_NEAR(at({}, 20), (3 * expected(16, 1) + expected(32, 1)) / 4, 10);
    EXPECT_EQ(at({}, 5000), at({}, 1024));
  });
}

TEST_F(CNoiseModelTest, ANewModelReplacesTheCachedTable) {
  firmware([] {
    const sNoiseTableRequest precomputed{.allowPrecomputed = true};
    const double before = at({}, 0);
    const sSensorNoiseModel noisier{1, 0x4000, 0x30000, 0x80000};
    CNoiseModel::instance->SensorNoiseModelSet(1, 0x405, &noisier, SENSOR_MODE_BINNING2, false);
    EXPECT_NEAR(at({}, 0), 2 * before, 10);
    EXPECT_NEAR(at(precomputed, 0), before, 10);  // these follow only the full read-out's model
    CNoiseModel::instance->SensorNoiseModelSet(1, 0x353, &noisier, SENSOR_MODE_FULL, true);
    EXPECT_NEAR(at({.useModelB = true, .allowPrecomputed = true}, 0, 0x353), 2 * before, 10);
    EXPECT_NEAR(at(precomputed, 0), before, 10);  // Another sensor's model B leaves the first model its own.
    EXPECT_EQ(at({}, 0, 0x999), 0);               // channel 0 has no model
  });
}

struct TwoReadouts : CSensorTuningParam {
  using CSensorTuningParam::CSensorTuningParam;
  bool NoiseModelNonMonotonicGet() override { return true; }
};

TEST_F(CNoiseModelTest, ScaledLevels) {
  firmware([] {
    const sNoiseTableRequest quartered{.levelScale = 1024};
    EXPECT_NEAR(at(quartered, 64), expected(256, 1) / 4, 10);
    EXPECT_NEAR(at(quartered, 0), (2 * expected(16, 1) - expected(32, 1)) / 4, 10);
    EXPECT_NEAR(at(quartered, 288), (3 * expected(1024, 1) - 2 * expected(960, 1)) / 4, 20);
    EXPECT_GT(at({.levelScale = 65535}, 512), 0);

    TwoReadouts tuning("tuning", nullptr);
    CTuningParamService::instance->TuningParamRegister(1, &tuning);
    CNoiseModel::instance->SensorNoiseModelSet(1, 0x405, &kModel, SENSOR_MODE_FULL, false);
    EXPECT_NEAR(at(quartered, 176), expected(704, 1) / 4, 10);
    EXPECT_NEAR(at(quartered, 256), expected(256, 1, 2), 20);
    EXPECT_NEAR(at(quartered, 192), (4 * expected(704, 1) / 4 + expected(256, 1, 2)) / 5, 20);
  });
}

}  // namespace
