/*
 * Runs the white balance driver frame by frame on painted statistics and checks the gains,
 * matrices and host metadata it reports. The fixture owns one block of statistics memory, which a
 * test paints with a light and then feeds to the driver through run(). State carries over from
 * frame to frame, so the number of frames and the order of the settings matter. White points are
 * compared in bins of the chroma plane, where a smaller x stands for colder light.
 */
#include <gmock/gmock.h>

#include "camfirm/drivers/Algorithm/3A/AWB/AWBProperties.h"
#include "tests/camfirm/NativeHeap.h"
#include "tests/camfirm/drivers/Algorithm/3A/AWB/WhiteBalanceTest.h"

namespace {

using namespace awbtest;
using awb::Point;
using testing::ElementsAre;

class CAWBAFETest : public testing::Test {
 protected:
  CAWBAFETest() {
    frameDefaults(meta);
    use(new CAWBAFETq11("AWBDev", nullptr, 194));
  }
  void use(CAWBAFE* other) {
    // Replaces the driver and configures it again from the start, because the new one knows none
    // of the tables. The reset comes first, so that it can't undo the settings after it.
    driver.reset(other);
    driver->InitialReset(true);
    driver->UpdateCSCConfig(kConversion);
    driver->UpdateColorHistConfig(kScales);
    driver->SetScheme(AWB_SCHEME_2D_HISTOGRAM);
  }
  void run(int frames = 1, bool flash = false) {
    while (frames-- > 0) {
      ++meta.frameNumber;
      // Statistics, flash state and frame rate have to be in place before Process() uses them, and
      // the metadata is fetched afterwards. The frame number moves on first, so that no two frames
      // share one.
      driver->SetStats(&scene.header, memory.size(), nullptr);
      driver->SetFlashStateForHistAWB(flash, {20, 10, 30});
      driver->SetFrameRateForHistAWB(meta.frameRate);
      driver->Process(meta);
      report();
    }
  }
  // The result is cleared before it is filled, so nothing from an earlier frame can satisfy a
  // check. The host record isn't cleared.
  void report() { driver->GetMetaData(result = {}, &host); }
  // The white point that the gains stand for.
  Point white() const {
    // Gains 0, 1 and 3 are red, one of the two greens, and blue.
    return plane().Locate({1.0f * result.gains[0], 1.0f * result.gains[1], 1.0f * result.gains[3]}, AWB_STAT_GAINS,
                          awb::ChromaPlane::kExact);
  }
  void settleOn(Point light) {
    scene.paint(light);
    // Enough frames for a fresh driver to reach the light and report itself stable.
    run(18);
  }
  // Only the bins from `first` to `last` of each row are plausible.
  void columnsAllow(int first, int last) {
    std::vector<sCIspCmdVorteChAWBHistogramWeightEntry> maps;
    // The same map is given for six light levels, so brightness doesn't change which bins count.
    for (const std::uint16_t lux : {1, 60, 400, 1500, 6400, 20000}) {
      maps.push_back({lux, {}});
      awb::ForEachBin([&](int i, int column, int) { maps.back().weights[i] = column >= first && column <= last; });
    }
    driver->SetHistogramWeight(maps);
  }

  std::vector<std::uint8_t> memory = std::vector<std::uint8_t>(Statistics::kBytes);
  // Points into the vector above, which therefore has to be declared first and must not be
  // resized.
  Statistics scene{memory.data()};
  sMetaData meta = {};
  std::unique_ptr<CAWBAFE> driver;
  sAWBMetaData result = {};
  sCIspMetaDataSharedAWB host = {};
};

TEST_F(CAWBAFETest, BothGenerationsFollowAChangeAtALimitedSpeedAndThenRest) {
  for (const bool eleventh : {true, false}) {
    if (!eleventh) use(new CAWBAFE("AWBDev", nullptr));
    settleOn(k4997K);
    EXPECT_NEAR(result.cct, 4997, 150);
    EXPECT_TRUE(result.stable);

    scene.paint(k3192K);
    // The first frames get the move under way, so that the measured ones run at the full speed.
    run(3);
    const float before = white().x;
    run(4);
    EXPECT_NEAR(white().x - before, 4 * 0.125, 0.01);
    meta.frameRate = 120 << 8;
    run(4);
    // The limit holds per time, not per frame. At 30 frames a second a frame moves 0.125 bins; at
    // 120, four frames together move that much, which makes 4 + 1 steps since the start. The rate
    // has eight fractional bits.
    EXPECT_NEAR(white().x - before, 5 * 0.125, 0.01);
    meta.frameRate = 30 << 8;
    run(60);
    EXPECT_NEAR(result.cct, 3192, 150);
    EXPECT_TRUE(result.stable);
  }
}

TEST_F(CAWBAFETest, StartUpEndsWhenExposureReactsAndHoldOnlyThen) {
  driver->PropertyWrite(AWB_PROPERTY_HOLD, 1);
  meta.ae.exposure = 1000;
  scene.paint(k4997K);
  run(2);
  // The hold is already set but start-up goes on, and the light level reads 1 until the exposure
  // changes. The frame after that change still takes over the new light; from then on the hold
  // keeps it.
  EXPECT_EQ(result.sceneLux, 1u);
  scene.paint(k3192K);
  meta.ae.exposure = 2000;
  meta.ae.luxMean = 2000;
  run();
  EXPECT_EQ(result.sceneLux, 2000u);
  scene.paint(k4997K);
  run(5);
  EXPECT_NEAR(result.cct, 3192, 100);
}

TEST_F(CAWBAFETest, BrightLightAllowsOnlyDaylightAndSnowAllowsColderLight) {
  meta.ae.luxMean = 30000;
  scene.paint({8, 18});
  run(17);
  // The painted x of 8 is colder than the limit, so the white point stops at about 12.03. The hint
  // below moves the limit to about 11.45.
  EXPECT_NEAR(white().x, 3080 / 256.0, 0.01);
  driver->SetSceneClassificationHint(
      true, false, {.frameNumber = 3, .confidence = 0.5f, .smallest = 0, .largest = 1, .secondConfidence = 0});
  run(20);
  EXPECT_NEAR(white().x, 2930 / 256.0, 0.13);
  EXPECT_EQ(host.sceneHints[0], 0x380);
}

TEST_F(CAWBAFETest, ColoursOutsideTheWeightMapAreIgnoredAndAloneHoldTheWhitePoint) {
  columnsAllow(10, 20);
  scene.paint({27, 18});
  // Repaints the first 64 tiles, leaving the implausible colour in the majority.
  scene.paint(k4997K, 0, 64);
  run(18);
  EXPECT_NEAR(result.cct, 4997, 150);
  scene.paint({27, 18});
  run(30);
  // The two flags aren't opposites: both are set while the last white point is held.
  EXPECT_TRUE(result.tooFewStatistics && result.enoughStatistics);
  EXPECT_NEAR(result.cct, 4997, 150);
}

TEST_F(CAWBAFETest, TheTailOfAGreenClusterIsTrimmedFromThePlausibleRows) {
  std::vector<sCIspCmdVorteChAWBHistogramWeightEntry> maps = {{1, {}}, {20000, {}}};
  for (auto& map : maps) std::fill(map.weights.begin() + 14 * awb::kSide, map.weights.end(), 1);
  driver->SetHistogramWeight(maps);
  scene.paint({17.5f, 12.5f});
  // Most tiles lie at row 12.5, below the first allowed row 14. These ten belong to the same green
  // cluster but reach into the allowed rows, where they would weigh as much as the ten tiles of
  // real light. An empty trim profile lets them pull the result.
  scene.paint({17.5f, 15.5f}, 0, 10);
  scene.paint(k4997K, 10, 10);
  run();
  EXPECT_NEAR(white().x, k4997K.x, 0.3);
  driver->SetHistogramTrimScaleProfile({});
  run();
  EXPECT_GT(white().x, k4997K.x + 1.5);
}

TEST_F(CAWBAFETest, DaylightFromThePhotometerKeepsTheWhitePointCold) {
  for (const bool eleventh : {true, false}) {
    if (!eleventh) use(new CAWBAFE("AWBDev", nullptr));
    meta.ae.luxMean = 6400;
    driver->SetFlickerAWBEnable(true);
    settleOn(k3192K);
    for (int frame = 0; frame < 70; ++frame) {
      // The detection is delivered anew before each frame. The scene stays warm throughout, so the
      // move to about 13.0 comes from the photometer.
      driver->SetFlickerDetectionResult({AWB_FLICKER_DAYLIGHT, {0x18000, 0}, 0x8000, 10, 0, 50});
      run();
    }
    EXPECT_NEAR(white().x, 3329 / 256.0, 0.3);
  }
  EXPECT_THAT(host.flickerValues, ElementsAre(0x18000, 0, 0x8000));
  EXPECT_EQ(host.photometer[3], 80 << 16);
  EXPECT_EQ(host.photometer[12], 1 << 16);
}

TEST_F(CAWBAFETest, AFacePullsTheWhitePointTowardsWhatItsSkinImplies) {
  meta.ae.luxMean = 6400;
  driver->SetFDAWBEnable(true);
  driver->SetCCMDesatForSkinEnable(true, 128);
  driver->SetRatioSpace2ndGainThreshold({0, 0});
  columnsAllow(10, 20);
  scene.paint({12, 18.75f});
  // A block of four by four tiles, painted as skin under a light at x = 18. Its own x of 22.94 is
  // outside the allowed columns 10 to 20, so it can't pull the histogram directly.
  for (int row = 4; row < 8; ++row) scene.paint({18 + 4.94f, 18.75f + 3.53f}, row * 16 + 4, 4);
  run(18);
  const float without = white().x;

  sCIspFDProcDescr description = {};
  description.faceCount = 2;
  sCIspFDProcFaceDescr faces[2] = {};
  faces[0].rect = {350, 350, 500, 500};
  faces[1].rect = {1000, 1000, 250, 250};  // A quarter of the area is too small.
  driver->SetFaceData(description, faces);
  // Five frames with a face give no skin points yet; the sixth uses the 16 tiles, and the
  // assistance begins with a small step of 256 / 32 = 8.
  run(5);
  EXPECT_EQ(host.faceChromaPoints, 0);
  run();
  EXPECT_EQ(host.faceChromaPoints, 16);
  EXPECT_EQ(result.faceAssistStrength, 256 / 32);
  EXPECT_NEAR(host.faceWhitePoint[0] / 256.0, 18, 0.4);
  EXPECT_EQ(result.mainFace, faces[0].rect);
  run(40);
  EXPECT_GT(white().x, without + 1);
  EXPECT_LT(host.skinDesaturation, 230);

  driver->SetSpatialCCMEnable(true);
  run(20);
  // Skin now has gains of its own, apart from those of the frame. Once the face has been gone for
  // a while the two agree again.
  EXPECT_LT(result.skinGains[0], result.gains[0] - 200);
  driver->SetFaceData({}, nullptr);
  run(30);
  EXPECT_EQ(result.faceAssistStatus, 1);
  EXPECT_EQ(result.skinGains[0], result.gains[0]);
}

TEST_F(CAWBAFETest, GreyWorldNeutralisesTheMeanAndHasADefault) {
  driver->SetScheme(AWB_SCHEME_GRAYWORLD);
  driver->SensorCalBiasSet({18000, 15000, 18000, 15000});
  run();
  // Nothing has been painted yet, so these are the default gains.
  EXPECT_THAT(result.gains, ElementsAre(7611, 4096, 4096, 9183));
  scene.paint(k3192K);
  run();
  EXPECT_NEAR(white().x, k3192K.x, 0.1);
  EXPECT_NEAR(result.greyWorldGains[0], plane().GainsAt(k3192K).red * 4096 * 18000 / 16384, 5);

  // Calibration divides by the bias in 14-bit fixed point: 2^28 / 18000 = 14913 for red and 2^28 /
  // 15000 = 17895 for blue, both rounded down. The normalised gains are then scaled to make blue
  // 4096.
  const std::uint32_t red = result.gains[0] * 14913 >> 14, blue = result.gains[3] * 17895 >> 14;
  EXPECT_THAT(result.calibratedGains, ElementsAre(red, 4096, 4096, blue));
  EXPECT_THAT(result.normalizedGains, ElementsAre(red * 4096 / blue, 4096 * 4096 / blue, 4096 * 4096 / blue, 4096));
  EXPECT_THAT(result.sensorCalibration, ElementsAre(18000, 15000, 18000, 15000));
  EXPECT_EQ(result.reflow.calibratedGains[3], blue);
}

TEST_F(CAWBAFETest, ATapMovesInWholeBinsIfItsWindowHasEnoughPixels) {
  driver->SetScheme(AWB_SCHEME_TAP_TO_WB);
  scene.paint({12.5f, 18.5f});
  run(16);
  Statistics::fill(FEStatsSections(&scene.header).aeawbWindows[1], {24.5f, 18.5f});
  scene.header.awbWindowSize[1] = sFEStatsSize::Of(400, 400);
  // The large window starts a move from 12.5 towards 24.5. After the small one the white point
  // stands at 15, a whole bin well short of the target.
  run();
  EXPECT_FALSE(result.stable);
  scene.header.awbWindowSize[1] = sFEStatsSize::Of(100, 100);
  run();
  EXPECT_NEAR(white().x, 15, 0.01);
}

TEST_F(CAWBAFETest, ManualSettingsNeedASuspendedDriver) {
  settleOn(k4997K);
  const std::uint16_t red = result.gains[0];
  // Sent before the driver is suspended, so it has no effect: the red gain below is unchanged by
  // it, by the new scene and by the matched gains.
  driver->SetManualCCT({3000, 5});
  driver->Suspend(true);
  scene.paint(k3192K);
  run(5);
  driver->UpdateMatchedWBGain(6000, 4096, 6000);  // The camera has followed another one for a while.
  run();
  EXPECT_EQ(result.gains[0], red);

  driver->SetManualCCT({9000, 6});
  driver->SetManualColorCalGain({13925, 18842});
  run();
  // The 9000 K are cut to 6500. The red calibration gain of 13925, about 0.85, falls back to
  // 16384, which is 1.0, while 18842 is kept.
  EXPECT_EQ(std::tuple(result.cct, result.manualCctMarker, result.calGainR, result.calGainB),
            std::tuple(6500u, 6u, 16384, 18842));
  driver->SetManualWBGain({3000, 4096, 5000, 7});
  driver->UpdateMatchedWBGain(6000, 4096, 6000);
  run();
  // The red gain of 3000 is raised to 4096, and the matched gains don't replace the manual ones.
  // Manual gains also reset the marker of the manual colour temperature.
  EXPECT_THAT(result.gains, ElementsAre(4096, 4096, 4096, 5000));
  EXPECT_EQ(std::pair(result.manualGainMarker, result.manualCctMarker), std::pair(7u, 0xdeadbeefu));
  driver->Suspend(false);
  run();
  EXPECT_EQ(std::pair(driver->GetScheme(), result.calGainB), std::pair(AWB_SCHEME_2D_HISTOGRAM, std::uint16_t{16384}));
}

TEST_F(CAWBAFETest, AHeldMatrixIsConvertedOnlyOnce) {
  settleOn(k4997K);
  const std::int16_t inSrgb = result.ccm[0];
  driver->SetRgbColorspace(AWB_COLORSPACE_P3);
  report();
  const std::int16_t inP3 = result.ccm[0];
  // No frame is processed between the two reports, so the second shows whether the held matrix
  // gets converted again.
  report();
  EXPECT_TRUE(inP3 < inSrgb && result.ccm[0] == inP3 && host.ccm[0] == inP3);
}

TEST_F(CAWBAFETest, TheBaseDesaturatesInLowLight) {
  use(new CAWBAFE("AWBDev", nullptr));
  settleOn(k4997K);
  const int saturated = result.ccm[0];
  meta.ae.ispGain = 1023;
  meta.ae.curSceneBrightnessEstimate = 50;
  meta.ae.targetSceneBrightness = 200;
  run();
  EXPECT_EQ(result.lowLightDesaturation, 128);
  // A strength of 128 out of 256 puts the matrix halfway to the identity, whose diagonal is 4096.
  EXPECT_EQ(result.ccm[0], (saturated + 4096) / 2);
}

TEST_F(CAWBAFETest, AFlashFrameIsMeasuredAfreshAndItsLightLevelComesFromTheTiles) {
  settleOn(k3192K);
  driver->SetSensorClockFreq(100'000'000);
  meta.ae.currentEIT = 1'000'000;
  meta.ae.luxCalcScale = 472;
  meta.ae.luxCalcShift = 5;
  meta.ae.binningFactor = 256;
  meta.ae.pseudoYWeights[1] = 4096;
  meta.flashActive = 1;
  scene.paint(k4997K, 0, 128, 20);
  scene.paint(k4997K, 128, 128, 100);
  run(1, true);
  // One frame goes the whole way from 3192 K, without the usual speed limit.
  EXPECT_NEAR(result.cct, 4997, 150);
  EXPECT_EQ(result.sceneLux, 3458u);  // The mean level without the 16 brightest tiles is 229.
  // The companions are in the ratio 1 to 5, like the levels 20 and 100 of the two halves.
  EXPECT_THAT(result.sceneLuxCompanions, ElementsAre(1208, 6041));

  const std::uint16_t red = result.gains[0];
  driver->ProjectFlashWP(1, 0, LED_TYPE_FLASH, {.valid = 1, .led = {{0.7f, 0.35f}, {0.7f, 0.35f}}});
  report();
  // The projected flash shows up in the metadata while the gains stay as measured.
  EXPECT_TRUE(result.flashFrame && result.gains[0] == red && result.flashMix > 0);
  EXPECT_NEAR(host.flashGains[0], 4096 / 0.7, 200);
}

TEST_F(CAWBAFETest, ASeedWithinTheTableSkipsStartUp) {
  scene.paint(k4997K);
  meta.statMSChanged = 1;
  meta.awbSeedY = k3192K.y;
  // This x is outside the table, so the seed is ignored and the scene decides.
  meta.awbSeedX = 25;
  run();
  EXPECT_NEAR(white().x, k4997K.x, 0.3);
  meta.awbSeedX = k3192K.x;
  run();
  // The valid seed becomes the starting point, and the same frame already takes one step of 0.125
  // towards the scene.
  EXPECT_NEAR(white().x, k3192K.x - 0.125, 0.01);
}

TEST_F(CAWBAFETest, ASlaveGetsTheModelsGainsAndItsOwnCalibration) {
  driver->Suspend(true);
  driver->SetManualWBGain({8192, 4096, 6144, 0});
  run();
  driver->SetSlaveCameraColorMatchingModel(
      {{0x4000, 0xc000, 0x1000}, {0, 0, 0x10000}, 99, {{1, 0x10000, 0x10000}, {0x12345, 0x10000, 0x14000}}});
  SensorConfigAWBParams sensor;
  // Its lower digits, 12345, select the second module entry, whose blue factor is 0x14000, or
  // 1.25.
  sensor.fileId = 0xf12345;
  sensor.bias = {18000, 18000, 18000, 18000};
  sSlaveCameraAWBParam match;
  driver->ProcessMatchSlaveAWB(1, sensor, match, &host);
  // Red mixes the master's gains: 4096 / 4 + 8192 * 3 / 4 + 6144 / 16. Blue is 6144 * 1.25 = 7680.
  EXPECT_THAT(match.gains, ElementsAre(1024 + 6144 + 384, 4096, 7680));
  EXPECT_EQ(match.calibratedGains[2], 7680u * 14913 >> 14);
  EXPECT_NEAR(match.cct, 4500, 500);

  // The slave's ideal module needs a tenth more blue gain than the model gives it.
  driver->SensorCalIdealChannelSet(0, {8192, 8192, 8192, 8192});
  sensor.ideal = {8738, 5958, 8738, 5958};
  for (const int channel : {4, 2, 3}) driver->ProcessMatchSlaveAWB(channel, sensor, match, &host);
  EXPECT_NEAR(match.calGainR, 16384, 4);
  EXPECT_NEAR(match.calGainB, 16384 * 1.1, 4);
  // There are three slots, filled in the order of the calls, so channel 3 finds none left but
  // still gets its match. Slot 1 belongs to channel 4.
  EXPECT_THAT(host.slaveMatchChannels, ElementsAre(1, 4, 2));
  EXPECT_EQ(host.slaveMatches[1].calGains[1], match.calGainB);
}

TEST_F(CAWBAFETest, SectionsBeyondTheBlockCountAsAbsent) {
  settleOn(k3192K);
  scene.header.tileRows = 60000;
  scene.header.colourHistOn = scene.header.hist1On = 1;
  // The sections now claim to reach past the end of the block. They must not be read, so the
  // driver sees too few statistics and holds its white point.
  scene.header.miscOffset = Statistics::kBytes - 64;
  run(30);
  EXPECT_TRUE(result.tooFewStatistics);
  EXPECT_NEAR(result.cct, 3192, 100);
}

}  // namespace
