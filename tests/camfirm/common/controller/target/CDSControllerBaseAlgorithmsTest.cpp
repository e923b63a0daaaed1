/*
 * Checks the generation's arithmetic: frame sizes from rate limits, colour biases, data rates,
 * skip ratios and zoom limits. The tests write channel and capture fields directly, make the call
 * inside firmware() and compare the results with values worked out by hand. Rates carry eight
 * fraction bits, while zoom factors count 1024 as one. The steps of a test often share one
 * channel, so a later expectation can rest on what an earlier step left behind.
 */
#include <cstring>

#include "camfirm/common/misc/CSystemConfigurator.h"
#include "tests/camfirm/common/controller/target/GenerationTest.h"

namespace {

class AlgorithmsTest : public GenerationTest {};

TEST_F(AlgorithmsTest, FrameRateLimitsBecomeFrameSizes) {
  TestCapture& capture = *generation->capture[0];
  capture.configuration.frameSize = 3200;
  capture.configuration.frameRate = 30 << 8;  // 96000 lines a second
  capture.configuration.minFrameRate = 1 << 8;
  capture.configuration.maxFrameRate = 60 << 8;
  struct Case {
    std::uint32_t framesPerSecond;
    bool isMax;
    std::uint32_t min;
    std::uint32_t max;
  };
  firmware([&] {
    // A size is 96000 lines divided by the rate, so a maximum rate sets the minimum size and the
    // other way round. A rate of 10 gives 9600 and 20 gives 4800, while 240 is first held to the
    // sensor's 60 and gives 1600. The order of the rows matters: the third still expects the 9600
    // set by the second.
    for (const auto& [rate, isMax, min, max] :
         {Case{30, true, 3200, 3200}, {10, false, 3200, 9600}, {240, true, 1600, 9600}, {20, false, 1600, 4800}}) {
      EXPECT_EQ(generation->AEMinMaxFrameRateSet(channel(0), rate << 8, isMax), 0);
      EXPECT_EQ(generation->exposure->minFrameSize, min) << rate;
      EXPECT_EQ(generation->exposure->maxFrameSize, max) << rate;
    }
    // A rate of zero has no frame size and must be refused.
    EXPECT_NE(generation->AEMinMaxFrameRateSet(channel(0), 0, true), 0);
  });
}

TEST_F(AlgorithmsTest, ColorBiases) {
  sCICHwInfo hardware;
  hardware.colorCal = {1, {8192, 4096, 0, 8192}};
  sDSCWhiteBalance& whiteBalance = channel(0).whiteBalance;
  std::uint16_t bias[4] = {};
  const auto biases = [&] {
    firmware([&] { EXPECT_TRUE(generation->GetAbsColorCalBias(channel(0), hardware, bias)); });
    return std::vector<std::uint16_t>(bias, bias + 4);
  };
  // Without ideal values the calibration is not used, and 16384 stands for a bias of one.
  EXPECT_EQ(biases(), (std::vector<std::uint16_t>{16384, 16384, 16384, 16384}));

  whiteBalance.hasIdeal = true;
  // Only three components get an ideal value; the fourth bias is 0 from here on.
  for (int i = 0; i < 3; ++i) whiteBalance.ideal[i] = 8192;
  // A bias is 16384 * calibration / ideal, so 4096 against 8192 gives 8192. The calibration of 0
  // in the third place gives the neutral 16384 instead of 0.
  EXPECT_EQ(biases(), (std::vector<std::uint16_t>{16384, 8192, 16384, 0}));

  hardware.colorCal2 = {1, {1, 1, 4096, 4096}};  // of the high temperature only
  EXPECT_EQ(biases(), (std::vector<std::uint16_t>{16384, 8192, 8192, 0}));

  // Overrides take the place of the calibration, which shows in the first bias: 16384 * 4096 /
  // 8192 is 8192, where it was 16384.
  whiteBalance.overridden = true;
  for (std::uint16_t& value : whiteBalance.overrides) value = 4096;
  EXPECT_EQ(biases(), (std::vector<std::uint16_t>{8192, 8192, 8192, 0}));
}

TEST_F(AlgorithmsTest, DataRatesOfASession) {
  std::uint64_t rates[] = {1, 1, 1, 1};
  generation->capture[0]->hardware.hasSensor = true;
  generation->capture[0]->hardware.dataRate = 1'500'000'000;
  channel(0).configuration.answer.lanes = 3;
  // Bit 1 of the mask is clear, so rates[1] keeps its 1. Entry 2 is selected, but only capture 0
  // was given a sensor, so it becomes 0. The first rate is 4 * 1'500'000'000 for a lanes value of
  // 3, which no longer fits 32 bits.
  firmware([&] { generation->MaxDataRateGet(0xffff'fff5, 2, rates); });
  EXPECT_EQ(rates[0], 6'000'000'000u);
  EXPECT_EQ(rates[1], 1u);
  EXPECT_EQ(rates[2], 0u);
}

// Names the same master whatever channel is asked about, so a test can choose it between calls.
struct TestBoard : CSystemConfigurator {
  using CSystemConfigurator::CSystemConfigurator;
  std::uint32_t MasterChannelGet(std::uint64_t) const override { return master; }
  std::uint32_t master = 0;
};

TEST_F(AlgorithmsTest, SlaveSkipsFramesOfAFastMaster) {
  struct Case {
    std::uint32_t master;
    std::uint32_t timed;
    std::uint32_t slave;
  };
  TestBoard* board = nullptr;
  firmware([&] {
    board = new TestBoard("SysConfigurator", generation);
    generation->switches_.masterSlaveSync = true;
    // Channels 0 and 1 form one pair, 2 and 3 the other. In the last row the master is channel 3,
    // yet the rate is still set on channel 2 and channel 3 is still the one that skips.
    for (const auto& [master, timed, slave] : {Case{0, 0, 1}, {1, 1, 0}, {2, 2, 3}, {3, 2, 3}}) {
      board->master = master;
      channel(timed).configuration.frameRate = 7680;
      channel(slave).multiCam.skipsFrames = true;
      // Channel 3 is the slave in two rows, and a property left from the first would break the
      // count of one below.
      generation->capture[slave]->properties.clear();
      generation->SlaveCameraFrameSkippingControl(channel(master));
      EXPECT_EQ(channel(slave).multiCam.skipRatio, 3u) << master;
      ASSERT_EQ(generation->capture[slave]->properties.size(), 1u) << master;
      EXPECT_EQ(generation->capture[slave]->properties[0], (std::pair<std::uint32_t, std::uint32_t>{0x509, 3}));
    }
  });
}

// A sensor of 4000x3000 is scaled to 2000x1500 by the front end and to 1000x500 for the main
// output. The stages shrink by different ratios, so each expected factor shows which one it came
// from.
class ZoomLimitsTest : public GenerationTest {
 protected:
  ZoomLimitsTest() {
    sDSCChannelInfo& info = channel(0);
    info.statistics.width = 4000;
    info.fes.crop1x = {0, 0, 4000, 3000};
    info.fes.width = 2000;
    info.fes.height = 1500;
    info.fes.size1x = {2000, 1500};
    info.output[OUTPUT_MAIN].configured = true;
    info.output[OUTPUT_MAIN].width = 1000;
    info.output[OUTPUT_MAIN].height = 500;
  }
  sMaxZoomFactor limits() {
    sMaxZoomFactor factors;
    firmware([&] { generation->ComputeMaxZoomFactor(0, &factors); });
    return factors;
  }
};

// The main output can zoom until it shows its input unscaled: 2000 / 1000 gives 2048 across and
// 1500 / 500 gives 3072 down. The smaller of the two limits the output, and here the total as
// well.
TEST_F(ZoomLimitsTest, FollowEachStage) {
  sMaxZoomFactor factors = limits();
  EXPECT_EQ(factors.fesHorizontal, 1024);
  EXPECT_EQ(factors.besHorizontal[OUTPUT_MAIN], 2048);
  EXPECT_EQ(factors.besVertical[OUTPUT_MAIN], 3072);
  EXPECT_EQ(factors.output[OUTPUT_MAIN], 2048);
  EXPECT_EQ(factors.output[OUTPUT_SCL1], 1024);
  EXPECT_EQ(factors.total, 2048);

  // With the crop active the front end adds its own limit: 3000 / 1500 gives 2048 down.
  channel(0).fes.cropActive = true;
  factors = limits();
  EXPECT_EQ(factors.fesHorizontal, 1024);  // the statistics are as wide as the sensor
  EXPECT_EQ(factors.fesVertical, 2048);
  EXPECT_EQ(factors.ycc, 1024);

  channel(0).zoom.upScale = true;
  // Upscaling counts the output as a tenth wider, 1100 instead of 1000, which gives 1861 after
  // integer division.
  EXPECT_EQ(limits().besHorizontal[OUTPUT_MAIN], 2000 * 1024 / 1100);
}

// 2000 / 2500 would give 819, less than one. The factor is held at 1024, because a smaller one
// would ask for more than the whole input.
TEST_F(ZoomLimitsTest, AnOutputLargerThanItsScalersInputShowsAllOfIt) {
  for (const eBackEndOutput index : {OUTPUT_MAIN, OUTPUT_SCL1}) {
    sDSCOutput& output = channel(0).output[index];
    output.configured = true;
    output.width = 2500;
    output.height = 1400;
  }
  const sMaxZoomFactor factors = limits();
  EXPECT_EQ(factors.output[OUTPUT_MAIN], 1024);
  EXPECT_EQ(factors.total, 1024);
}

// Sensor 567 allows no zoom in configuration 7, although the same geometry yields 2048 in
// configuration 6.
TEST_F(ZoomLimitsTest, SomeConfigurationsAreFixed) {
  channel(0).module.sensorId = 567;
  channel(0).configuration.selected = 7;
  EXPECT_EQ(limits().total, 1024);
  channel(0).configuration.selected = 6;
  EXPECT_EQ(limits().total, 2048);
}

// Widths of zero would otherwise end up as divisors; the total falls back to 1024.
TEST_F(ZoomLimitsTest, NothingConfigured) {
  channel(0).fes = {};
  channel(0).fes.cropActive = true;
  channel(0).statistics.width = 0;
  channel(0).output[OUTPUT_MAIN].width = 0;
  EXPECT_EQ(limits().total, 1024);
}

}  // namespace
