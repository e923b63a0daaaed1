#include <gtest/gtest.h>

#include <functional>
#include <vector>

#include "camfirm/drivers/Algorithm/3A/CAdaptiveLS2.h"
#include "camfirm/drivers/Algorithm/3A/CInterpolation.h"
#include "camfirm/drivers/Algorithm/3A/CLensShadingTq6.h"
#include "tests/camfirm/NativeHeap.h"
#include "tests/camfirm/drivers/Algorithm/3A/ShadingCalibration.h"

namespace {

using namespace shading;

class LensShadingTest : public testing::Test {
 protected:
  sLensShadingProfile& generate(bool normalise = false, float factor = 1, std::uint16_t strength = 256) {
    lens->GenerateLSParamFESCroppedImage(calibration, &crop, normalise);
    lens->GenerateLSProfile(calibration, &crop, normalise, factor, strength, true, &record->adjustedProfile);
    return record->adjustedProfile;
  }

  std::unique_ptr<CLensShading> lens{new CLensShadingTq6};
  const sCIspCmdVorteChLSCConfigure* calibration = lens->CalibrationKeep(Calibration().get());
  std::unique_ptr<sLensShadingMeta> record = std::make_unique<sLensShadingMeta>();
  sLSParamsCropped crop = kWholeSensor;
};

TEST(InterpolationTest, WeightsTheCornersAndTruncates) {
  const _BIDataPoints values = {10, 100, 30, 200};
  const _BIDataPointsCoord corners = {0, 0, 10, 4}, line = {5, 0, 5, 4};
  const int cases[][3] = {{0, 0, 100}, {10, 0, 200}, {0, 4, 10}, {10, 4, 30}, {3, 1, 101}};
  for (const auto [x, y, expected] : cases)
    EXPECT_EQ(CInterpolation().BilinearInterpolate(&values, &corners, x, y), expected);
  EXPECT_EQ(CInterpolation().BilinearInterpolate(&values, &line, 5, 1), 0);
}

TEST_F(LensShadingTest, FullStrengthPutsTheCalibrationIntoTheHardwaresTable) {
  crop.x = 600;
  crop.width = 2000;
  lens->SetLSParamFullImage(calibration, false);
  const sLensShadingProfile& profile = generate();
  EXPECT_EQ(profile.roiColumns, 9);
  EXPECT_EQ(profile.normalization, 8192u);
  lens->GetLSConfigsFromProfiles(record.get());

  const uLensShadingConfiguration& config = record->adjustedConfig;
  EXPECT_EQ(
      std::tuple(config.cellWidthMinus1, config.startX, config.tablePitch, config.cellAreaReciprocal, config.rows),
      std::tuple(127, 600, 128u, 262144u, kRows));
  uLensShadingConfiguration full = {};
  lens->GetLSParamsCroppedImage(calibration, &crop, false, &full);
  for (const std::uint64_t address : {config.tableAddress, full.tableAddress}) {
    const auto* node = reinterpret_cast<const std::uint16_t*>(address) + 2 * 2 * 64 + 2 * 16;
    EXPECT_EQ((std::vector{node[0], node[1], node[64], node[65]}),
              (std::vector{GainAt(1, 16, 2), GainAt(0, 16, 2), GainAt(3, 16, 2), GainAt(2, 16, 2)}));
  }
}

TEST_F(LensShadingTest, LessStrengthKeepsTheColourRatios) {
  for (const std::uint32_t corner : {0, kColumns - 1}) {  // one in floating point, one in integers
    EXPECT_NEAR(generate(false, 1, 128).gains[0][corner], 12288, 2);
    const sLensShadingProfile& profile = generate(false, 1, 0);
    EXPECT_NEAR(profile.gains[0][corner], 8192, 2);
    EXPECT_NEAR(profile.gains[1][corner], GainAt(3, 0, 0) / 2, 2);
  }
}

TEST_F(LensShadingTest, Normalisations) {
  EXPECT_NEAR(generate(true, 1.1f).gains[1][0], 7447, 2);
  const std::uint16_t least = GainAt(0, 0, 0), most = GainAt(3, 0, 0);
  const struct {
    eLSNormSelect select;
    bool perNode, global;
    eLSCNormalizationType type;
    std::uint16_t corner, centre;
  } cases[] = {{LS_NORM_BY_FLAGS, false, true, LSC_NORMALIZED_GLOBAL_MAXIMUM, 8192, 8192},
               {LS_NORM_BY_FLAGS, true, false, LSC_NORMALIZED_NODE_MINIMUM, least, 8192},
               {LS_NORM_NODE_MAXIMUM, false, false, LSC_NORMALIZED_NODE_MAXIMUM, most, 8192},
               {LS_NORM_GLOBAL_MAXIMUM, true, false, LSC_NORMALIZED_GLOBAL_MAXIMUM, most, most}};
  for (const auto& each : cases) {
    lens->NormalizeAdjustedProfile(&generate(), each.perNode, each.select, each.global, record->normalizers,
                                   &record->normalizationType);
    EXPECT_EQ(std::tuple(record->normalizationType, record->normalizers[0], record->normalizers[kCentre]),
              std::tuple(each.type, each.corner, each.centre));
    EXPECT_EQ(record->adjustedProfile.gains[0][0], least * 8192 / each.corner);
  }
}

TEST_F(LensShadingTest, ABinnedImageTakesEverySecondColumnOfTheCalibration) {
  crop.shiftX = crop.shiftY = crop.binned = true;
  crop.imageWindow.width = crop.imageWidth = kWidth / 2;
  crop.imageWindow.height = crop.imageHeight = kHeight / 2;
  const sLensShadingProfile& profile = generate();
  ASSERT_EQ(profile.columns, 9);
  EXPECT_EQ(profile.cellHeightMinus1, 63);
  EXPECT_EQ(profile.gains[2][9 + 3], GainAt(1, 6, 1));
}

TEST_F(LensShadingTest, AScaledCropIsResampled) {
  crop.imageWindow = {0, 0, 1024, 768};
  crop.sensorWindow = {1024, 768, 2048, 1536};
  const sLensShadingProfile& profile = generate();
  EXPECT_EQ(profile.stepX, 33);
  EXPECT_EQ(profile.gains[3][0], GainAt(2, 4, 3));
  EXPECT_NEAR(profile.gains[3][kCentre], 8192, 30);

  crop.sensorWindow.x = 60000;
  EXPECT_EQ(generate().gains[3][0], GainAt(2, 16, 3));
}

TEST_F(LensShadingTest, ACalibrationThatWouldOverrunIsRefused) {
  const std::function<void(sLSCalibrationChannel&)> faults[] = {
      [](auto& c) { c.columns = 73; },   [](auto& c) { c.rows = 0; },      [](auto& c) { c.columns = 72, c.rows = 58; },
      [](auto& c) { c.offset = 18300; }, [](auto& c) { c.stride = 4000; },
  };
  for (const auto& spoil : faults) {
    const auto bad = Calibration();
    spoil(bad->channels[2]);
    EXPECT_EQ(lens->CalibrationKeep(bad.get()), nullptr);
  }
  EXPECT_TRUE(calibration->FitsIn(92 + 8 * kNodes));
  EXPECT_FALSE(calibration->FitsIn(91 + 8 * kNodes));
}

class AdaptiveShadingTest : public LensShadingTest {
 protected:
  void SetUp() override {
    als->SetParamsFullImage(kWidth, kHeight);
    als->SetCameraChannel(0, kWidth, kHeight, kStep, kStep, kColumns, kRows);
    als->SetParamsCroppedImage(&crop, &generate());
    als->SetEnable(true, ALS_METHOD_DEFAULT);
  }
  int cornerAt(std::uint32_t cct, std::uint32_t corner = 0) {
    als->UpdateALS(cct, &generate());
    return record->adjustedProfile.gains[2][corner];
  }

  std::unique_ptr<CAdaptiveLS2> als{new CAdaptiveLS2};
};

TEST_F(AdaptiveShadingTest, InterpolatesBetweenTheReferenceTemperatures) {
  const std::int64_t tenthAtTheCorner[] = {0, 0, 0, (1ll << 59) / 12800};
  als->SetALSPolynomialTable(2, 4, 6000, tenthAtTheCorner);
  const int plain = GainAt(1, 0, 0);
  EXPECT_EQ(cornerAt(4000), plain);
  EXPECT_NEAR(cornerAt(6000), plain * 1.1, 5);
  EXPECT_NEAR(cornerAt(4500), plain * 1.025, 5);
  EXPECT_NE(cornerAt(2000), plain);
  als->SetALSCOperationMode(ALSC_MODE_INNER_PAIR);
  EXPECT_EQ(cornerAt(2000), plain);
  als->EnableHalfALSC(true);
  EXPECT_GT(cornerAt(9000), plain);
  EXPECT_EQ(cornerAt(9000, kColumns - 1), plain);
}

TEST_F(AdaptiveShadingTest, FiltersTheTemperatureWithinItsLimits) {
  als->SetCCTFilter(ALSC_CCT_FILTER_RECURSIVE);
  als->SetCCTConvSpeed(1, 4);
  als->SetCCTDeltaThres(50);
  als->SetCCTLimits(3000, 6000);
  als->SetALSManualCCT(1, 9000);
  sLsConfigMeta frame;
  std::uint32_t cct = 4000;
  EXPECT_EQ(als->UpdateT(&frame, &cct), 1);
  EXPECT_EQ(cct, 4494u);
  als->SuspendALSUpdates(true);
  EXPECT_EQ(als->UpdateT(&frame, &cct), 0);
  als->SuspendALSUpdates(false);
  for (const auto& [lux, settled] : {std::pair{1000, 6000u}, {65535, 4000u}}) {
    frame.lux = lux;
    for (int i = 0; i < 20; ++i) als->UpdateT(&frame, &cct);
    EXPECT_EQ(cct, settled);
  }
}

// The scene is grey, and both colours fall off towards the corners by what candidate 12 restores.
TEST_F(AdaptiveShadingTest, ASearchFindsTheCandidateThatFlattensTheThumbnail) {
  als->SetEnable(true, ALS_METHOD_CANDIDATES);
  ASSERT_EQ(als->prepareThumbnailGainMaps(kWidth, kHeight, 128, 128, 0, 0, 65536, 65536), 1);
  std::vector<float> a, b;
  for (int block = 0; block < 768; ++block) {
    const float x = block % 32 - 15.5f, y = block / 32 - 11.5f, r2 = (x * x + y * y) / 400;
    const float level = 0.0244f * r2 - 0.0049f * r2 * r2;
    a.push_back(1 / (1 + 2 * level));
    b.push_back(1 / (1 + level));
  }
  const std::vector<std::uint8_t> mask(768, 1);
  const auto frame = [&] {
    als->ApplyALS2(18 << 12, 17 << 12, -1, &generate(), a.data(), b.data(), mask.data(), mask.data(), false, false);
    return record->adjustedProfile.gains[2][0] / static_cast<double>(GainAt(1, 0, 0));
  };
  EXPECT_EQ(frame(), 1);
  als->SearchStart(0, 0);
  for (int i = 0; i < 200; ++i) frame();
  sALS2state state;
  als->getALS2state(&state);
  EXPECT_EQ(std::pair(+state.index[0], +state.index[1]), std::pair(12, -1));
  EXPECT_NEAR(frame(), 1.039, 0.001);

  als->SearchStart(0, 0);
  int frames = 0;
  for (; !als->IsSearchIdle(); ++frames) frame();
  EXPECT_EQ(frames, 21);

  for (const auto& [index, factor] : {std::pair{2, 0.98}, {63, 1.0}}) {
    als->ApplyALS2(0, 0, index, &generate(), nullptr, nullptr, nullptr, nullptr, true, false);
    EXPECT_NEAR(record->adjustedProfile.gains[2][0], factor * GainAt(1, 0, 0), 15);
  }
}

}  // namespace
