/*
 * Checks the tables and registers that the raw, spatial, temporal and multi-scale drivers write
 * for one sensor whose noise is known. The fixture registers a noise model and tuning parameters,
 * then hands each test a register image; the drivers are given that image but not the model or the
 * tuning objects. A test runs a driver's processing step, and its apply step where there is a call
 * for it, before reading tables and registers back. Computed deviations are mostly allowed a small
 * tolerance, while register words must match exactly.
 */
#include <memory>

#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"
#include "camfirm/IspEngine/driver/RawProcTypes.h"
#include "camfirm/IspEngine/driver/Tq11/CISPMSProcDrvTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPNOIProcDrvTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPRawProcDrvTq11.h"
#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/bases/DefectRecords.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/service/CNoiseModel.h"
#include "camfirm/service/CTuningParamService.h"
#include "tests/camfirm/IspTest.h"

namespace {

// What the drivers make of a sensor's noise at an analog gain of 2. The expected numbers were computed from the
// formulas of the sensor's noise and of each filter, in double precision.
class NoiseDriversTest : public EngineTest {
 protected:
  static constexpr std::uint32_t kSensor = 0x405;
  // Gains count 256 as one, so 512 is the gain of 2 that the expected deviations assume.
  static constexpr sNoiseTableRequest kDoubled = {.analogGain = 512};

  template <typename Body>
  void withNoise(Body body) {
    createEngine();
    firmware([&] {
      CNoiseModel noise("Noise", board, 4);
      CTuningParamService tunings("Tunings", board);
      CSensorTuningParam tuning("Tuning", board);
      // One tuning object serves both as entry 0 and as the default, so a lookup by either route
      // gives the same parameters. It is a local, like the services, and outlives the body that
      // depends on it.
      tunings.TuningParamRegister(0, &tuning);
      tunings.DefaultTuningParamRegister(&tuning);
      const sSensorNoiseModel model{1, 0x4000, 0x18000, 0x40000};
      noise.SensorNoiseModelSet(0, kSensor, &model, SENSOR_MODE_FULL, false);
      const auto image = std::make_unique<CIspHWRegConfigTq11>("Image", board, 0, false);
      body(*image);
    });
  }

  template <typename T, std::size_t kCount>
  static std::array<T, kCount> table(CIspHWRegConfigTq11& image, std::uint32_t id, std::uint32_t segment = 0) {
    std::array<T, kCount> entries = {};
    // The last argument chooses the direction: false reads from the image into the entries. A
    // two-dimensional table is read flat, so a 17 by 17 grid needs a kCount of 289.
    image.AccessTable(id, entries.data(), kCount, 0, segment, false);
    return entries;
  }

  // HRDProcess and MsMBNRSetup are passed no sensor or noise request beside the frame, so the
  // frame has to carry both: the sensor whose model was registered, and an analog gain of 512 that
  // agrees with kDoubled.
  static std::unique_ptr<sMetaData> linearisedFrame() {
    auto frame = std::make_unique<sMetaData>();
    frame->sensorId = kSensor;
    frame->slinEnable = 1;
    frame->exposureGainA = 256;
    frame->ae.analogGain = 512;
    frame->ae.sensorDigitalGain = 256;
    return frame;
  }
};

TEST_F(NoiseDriversTest, SpatialThresholdsFollowNoiseTuningAndStrength) {
  withNoise([](CIspHWRegConfigTq11& image) {
    CISPNOIProcDrvTq11 drv("Noise", nullptr, &image);
    const sBTRGGB16 gains{8192, 4096, 4096, 6144};
    // The rows are luma, Cb and Cr, with 4096 as one. The first adds up to 4094, nearly one, and
    // the others to 1 and 0, so grey gives almost no chroma.
    const std::int16_t toYCbCr[] = {1224, 2404, 466, -691, -1356, 2048, 2048, -1715, -333};
    drv.NFProcess({kSensor, kDoubled, 100, 200, 512, false, &gains, toYCbCr});
    drv.NFApply();
    const auto luma = table<std::uint16_t, 33>(image, 86);
    for (const auto& [entry, deviation] : {std::pair{0, 111}, {1, 195}, {17, 797}, {32, 1094}})
      EXPECT_NEAR(luma[entry], deviation, 1) << entry;
    // An entry is 17 * row + column, which puts the middle of the grid at 17 * 8 + 8. Of the
    // points checked, the deviation is least there, 122, and far larger toward the edges.
    const auto cb = table<std::uint16_t, 17 * 17>(image, 88), cr = table<std::uint16_t, 17 * 17>(image, 89);
    EXPECT_NEAR(cb[17 * 8 + 8], 122, 1);
    EXPECT_NEAR(cb[17 * 0 + 8], 2330, 1);
    EXPECT_NEAR(cb[17 * 8 + 0], 2296, 1);
    EXPECT_NEAR(cb[17 * 3 + 12], 3375, 1);
    // The two grids have their axes the other way round, so row 0, column 8 of Cr equals row 8,
    // column 0 of Cb.
    EXPECT_EQ(cr[17 * 0 + 8], cb[17 * 8 + 0]);
    EXPECT_EQ(image.Register(0x40578), 32u);
    EXPECT_EQ(image.Register(0x405D0), 27u | 15 << 16);
    EXPECT_EQ(image.Register(0x405D4), 22u | 13 << 16);
  });
}

TEST_F(NoiseDriversTest, TheTemporalFilterWeighsDifferencesByTheNoise) {
  withNoise([](CIspHWRegConfigTq11& image) {
    CISPNOIProcDrvTq11 drv("Noise", nullptr, &image);
    float levels[5], weight;
    drv.CTFProcess({.noise = kDoubled, .gain = 612, .stdScale = 768, .stdGain = 160, .strongChroma = true}, levels,
                   &weight);
    EXPECT_NEAR(levels[0], 70.508, 0.01);
    EXPECT_NEAR(levels[2], 682.474, 0.01);
    EXPECT_NEAR(weight, 43.8857, 0.001);
    // The last word packs three bytes, 48, 36 and 36 from the low end up. The image is read right
    // after CTFProcess, with no separate apply step.
    constexpr std::pair<std::uint32_t, std::uint32_t> kWords[] = {
        {0x40188, 112}, {0x4018C, 56}, {0x40190, 56}, {0x40258, 1}, {0x401B4, 48 | 36 << 8 | 36 << 16}};
    for (const auto& [offset, value] : kWords) EXPECT_EQ(image.Register(offset), value) << std::hex << offset;
    // The first level above is about 70.508 and the first entry must be exactly 70, not the 71
    // that rounding would give.
    const auto luma = table<std::uint16_t, 33>(image, 80);
    for (const auto& [entry, deviation] : {std::pair{0, 70}, {1, 250}, {32, 1359}})
      EXPECT_EQ(luma[entry], deviation) << entry;
    const auto chroma = table<std::uint16_t, 9 * 9>(image, 81);
    for (const auto& [entry, deviation] : {std::pair{4, 141}, {9 * 8, 2719}, {9 * 3 + 7, 2012}})
      EXPECT_EQ(chroma[entry], deviation) << entry;
  });
}

TEST_F(NoiseDriversTest, TheRawFilterStoresInverseDeviationsByColour) {
  withNoise([](CIspHWRegConfigTq11& image) {
    CISPRawProcDrvTq11 drv("Raw", nullptr, &image);
    drv.RNFProcess({kSensor, kDoubled, 1024, 512, 64, {500, 250, 400}});
    drv.RNFApply(false);
    for (const auto& [tap, weight] : {std::pair{0, 1230}, {1, 2029}, {4, 3348}})
      EXPECT_EQ(image.Register(0x38058 + 4 * tap), static_cast<std::uint32_t>(weight)) << tap;
    constexpr struct {
      std::uint32_t phase, entry, word;
    } kWords[] = {{0, 0, 0x3A5C61}, {1, 0, 0x39ECBD}, {2, 16, 0x3705C8}, {3, 32, 0x364CA0}};
    // Segments 1 to 4 of the table hold the four phases, hence phase + 1. The extra parentheses
    // keep the comma between the template arguments from splitting the macro's own arguments.
    for (const auto& [phase, entry, word] : kWords)
      EXPECT_NEAR((table<std::uint32_t, 33>(image, 57, phase + 1)[entry]), word, 8) << phase;
    EXPECT_EQ(image.Register(0x380F4), 69u | 69 << 16);
    EXPECT_EQ(image.Register(0x380F8), 62u | 62 << 16);
  });
}

TEST_F(NoiseDriversTest, AFrameIsJudgedByItsCamerasOwnNoise) {
  withNoise([](CIspHWRegConfigTq11& image) {
    const auto frame = linearisedFrame();
    CISPRawProcDrvTq11 raw("Raw", nullptr, &image);
    raw.HRDProcess(frame.get(), 64);
    const auto thresholds = table<std::uint16_t, 33>(image, 58);
    for (const auto& [entry, threshold] : {std::pair{0, 271}, {16, 363}, {32, 405}})
      EXPECT_NEAR(thresholds[entry], threshold, 1) << entry;

    CISPMSProcDrvTq11 multiScale("MultiScale", nullptr, &image);
    multiScale.MsMBNRSetup({.frame = frame.get(),
                            .strength = 100,
                            .sigmaY = {128, 128},
                            .sigmaC = {64, 64},
                            .strengthScale = 0.5f,
                            .filterMode = 5,
                            .boostCoarse = true});
    const auto inverses = table<std::uint32_t, 65>(image, 93);
    EXPECT_NEAR(inverses[0], 0x3A8E59, 8);
    EXPECT_NEAR(inverses[64], 0x364A8F, 8);
    // The second set of registers lies 0x24 bytes after the first. Only the low halves differ, 35
    // against 49, while both high halves are 31.
    EXPECT_EQ(image.Register(0x4415C), 35u | 31 << 16);
    EXPECT_EQ(image.Register(0x4415C + 0x24), 49u | 31 << 16);
    EXPECT_EQ(image.Register(0x440B0), 0x17Cu);
  });
}

TEST_F(NoiseDriversTest, HighlightRecoveryFollowsWhiteBalanceAndGrid) {
  withNoise([](CIspHWRegConfigTq11& image) {
    CISPRawProcDrvTq11 drv("Raw", nullptr, &image);
    sHRout recovery = {};
    recovery.enable = 1;
    // All ones show the width of the field: 29 bits arrive in the register, 0x1FFF'FFFF.
    recovery.thresholdA = 0xFFFF'FFFF;
    recovery.width = 2000;
    recovery.height = 1500;
    // These fractions are exact in binary, so products with them can be compared for equality.
    const float gains[] = {1.5f, 0.5f, 0.25f};
    drv.HRParamSet(&recovery, 4, gains, 2, 50000, 0.5f, 32, 24);
    // Two of the words are steps scaled by 2^32 and divided by the frame's size: 30 * 2^32 / 2000
    // gives 64424509 and 30 * 2^32 / 1500 gives 85899345, both with the fraction dropped.
    constexpr std::pair<std::uint32_t, std::uint32_t> kWords[] = {
        {0x385E0, 0xBE0004}, {0x385EC, 25000},      {0x385F0, 50000},         {0x385F4, 12500},    {0x385F8, 25000},
        {0x38624, 25000},    {0x38618, 0x1FFFFFFF}, {0x3860C, 31 | 31 << 16}, {0x38610, 64424509}, {0x38614, 85899345},
        {0x38630, 2048},     {0x38620, 29},         {0x38674, 2048},          {0x38670, 8192}};
    for (const auto& [offset, value] : kWords) EXPECT_EQ(image.Register(offset), value) << std::hex << offset;
  });
}

}  // namespace
