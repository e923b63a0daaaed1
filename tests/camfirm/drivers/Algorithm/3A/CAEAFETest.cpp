/*
 * Exercises exposure control mostly in a closed loop, where Run feeds each decision back through a
 * simulated sensor until the brightness settles at 200. Other tests call single stages directly:
 * Split for dividing a target between time and gain, Measure for metering, and the manual and bias
 * requests. State carries over between the runs of one test, so most of them first let the loop
 * settle and then change one thing. Exposure times are in clock ticks, and gains have 256 as
 * unity.
 */
#include "camfirm/drivers/Algorithm/3A/AEProperties.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "tests/camfirm/drivers/Algorithm/3A/ExposureTest.h"

namespace {

class ExposureLoop : public ExposureTest, public testing::WithParamInterface<std::tuple<double, bool>> {};

TEST_P(ExposureLoop, ReturnsToItsLevelWithoutOscillatingAfterTheLightChangesEightfold) {
  const auto [dim, byTable] = GetParam();
  if (byTable) ae->ExposureGainTableSet(0, AE_TABLE_CUSTOM, 0, nullptr, AE::kTableVariant);
  Run(dim, 40);
  for (const double lux : {8 * dim, dim}) {
    const auto levels = Run(lux, 40);
    // Gives the error the sign of the change, so that the jump itself counts as positive in both
    // directions. A value below -8 is then an overshoot, and growth of more than 2 from one frame
    // to the next is a swing back.
    const int side = lux > dim ? 1 : -1;
    for (std::size_t i = 1; i < levels.size(); ++i) {
      const int error = side * (static_cast<int>(levels[i]) - 200);
      EXPECT_GE(error, -8) << "frame " << i;
      EXPECT_LE(error, side * (static_cast<int>(levels[i - 1]) - 200) + 2) << "frame " << i;
    }
    EXPECT_NEAR(levels.back(), 200, 8);
    EXPECT_NEAR(result.luxMean, lux, 1 + lux / 50);
    EXPECT_EQ(host.luxMean, result.luxMean);
    EXPECT_TRUE(result.isStable);
    EXPECT_EQ(result.updateFlags, 0);
  }
}
// Three light levels, each with and without a table, make six runs.
INSTANTIATE_TEST_SUITE_P(Scenes, ExposureLoop, testing::Combine(testing::Values(40., 400., 4000.), testing::Bool()));

TEST_F(ExposureTest, AStableSceneIsUpdatedOnlyForANewParameterOrMainsFrequency) {
  Run(800, 20);
  ASSERT_EQ(result.updateFlags, 0);
  EXPECT_EQ(meta.ae.exposure % kPeriod, 0u);
  // The brightness is already right, so only the changed ratio can cause the update in the next
  // frame.
  ae->SetExposureRatio(kAdjustHdrRatio, 512);
  Run(800, 1);
  EXPECT_EQ(result.updateFlags, kAEUpdateRegular);
  EXPECT_EQ(result.hdrExposureRatio, 512);

  mains = AE::Flicker::k50Hz;
  Run(800, 20);
  // At 50 Hz the light pulses every 10 ms, and the exposure settles on three whole pulses.
  EXPECT_EQ(meta.ae.exposure, 3 * kClock / 100);
}

TEST_F(ExposureTest, WithoutOneFrameModeAnUpdateWaitsForTheEchoOfThePreviousOne) {
  ae->SetOneFrameAEEnable(false);
  Run(100, 3);
  // The first update takes effect only on the third frame after it, so no echo arrives within
  // three frames and a second update must not be sent.
  EXPECT_EQ(ae->updates.updateFrameCounter, 1);
  EXPECT_NEAR(Run(100, 20).back(), 200, 8);
}

TEST_F(ExposureTest, ItSettlesAsFastWhileTheNumberOfItsUpdatesWraps) {
  const auto darkFrames = [this](std::uint16_t number) {
    Run(100, 20);
    Run(800, 20);
    ae->updates = {.updateFrameCounter = number};
    // The echoed number is set to the same value as the counter, so that no update seems to be
    // outstanding. From 0xfffe the counter passes through zero after two updates, and the recovery
    // must take as many dark frames as from 100.
    meta.ae.sequenceNumber = number;
    return std::ranges::count_if(Run(100, 20), [](std::uint32_t level) { return level < 180; });
  };
  EXPECT_EQ(darkFrames(0xfffe), darkFrames(100));
}

TEST_F(ExposureTest, ALockedExposureMovesByAtMostOneStop) {
  Run(800, 20);
  ae->PropertyWrite(AE_PROPERTY_MODE, AE_MODE_AROUND_LOCKED);
  // The light falls by three stops, which would leave 200 / 8 = 25. The one stop allowed doubles
  // that to 50.
  EXPECT_NEAR(Run(100, 30).back(), 50, 3);
  EXPECT_NEAR(result.lockedEITRatio, 128, 1);
  // The host receives the reciprocal: half is 128 in the result and 512 here.
  EXPECT_NEAR(host.lockedEITRatio, 512, 3);
}

TEST_F(ExposureTest, EVMinusUnderexposesTheSensorAndKeepsTheLevel) {
  ae->PropertyWrite(AE_PROPERTY_EV_MINUS_ENABLE, 1);
  EXPECT_NEAR(Run(20'000, 80).back(), 200, 8);
  // 362 / 256 is the square root of 2, so the sensor gets half a stop less light and this gain
  // makes up for it.
  EXPECT_EQ(result.evMinusGain, 362);
  EXPECT_NEAR(result.luxMean, 20'000, 400);
}

TEST_F(ExposureTest, FlickerRoundingGoesUpOnlyByAHair) {
  EXPECT_EQ(AE::RoundToFlicker(999, 1000), 999u);
  EXPECT_EQ(AE::RoundToFlicker(2500, 1000), 2000u);
  // Being 10 short of three periods of 1000 still rounds down; being 2 short is close enough to
  // round up. Times below one period are left alone.
  EXPECT_EQ(AE::RoundToFlicker(2990, 1000), 2000u);
  EXPECT_EQ(AE::RoundToFlicker(2998, 1000), 3000u);
}

TEST_F(ExposureTest, AGrowingEITPassesThroughTheRegions) {
  // Frames of 1632 and 3400 lines hold 9 and 20 whole mains periods, which are the limits seen in
  // the cases below. Time and gains multiply to the target: in the last case 20 periods * 16 * 1.5
  // make 480.
  ae->SetVirtualFrameSize(kLine, 1632, 3400, 0);
  const struct {
    std::uint64_t eit;
    std::uint32_t mode, exposure, analogGain, ispGain, frame;
  } cases[] = {
      {300'000, AE::kExposureShort, 127 * kLine, 257, 256, 1632},
      {kPeriod * 5 / 2 + 1, AE::kExposurePeriods, 2 * kPeriod, 320, 256, 1632},
      {kPeriod * 27, AE::kExposureOneFrame, 9 * kPeriod, 768, 256, 1632},
      {kPeriod * 94, AE::kExposureLongerFrame, 12 * kPeriod, 2005, 256, 1989},
      {kPeriod * 200, AE::kExposureLongestFrame, 20 * kPeriod, 2560, 256, 3315},
      {kPeriod * 480, AE::kExposureDigitalGain, 20 * kPeriod, 4096, 384, 3315},
  };
  for (const auto& expected : cases) {
    SCOPED_TRACE(expected.mode);
    const EITUpdateParams update = Split(expected.eit);
    EXPECT_EQ(ae->split.exposureMode, expected.mode);
    EXPECT_EQ(update.exposure, expected.exposure);
    EXPECT_EQ(update.analogGain, expected.analogGain);
    EXPECT_EQ(update.ispGain, expected.ispGain);
    EXPECT_EQ(update.vFrameSize, expected.frame);
  }
}

TEST_F(ExposureTest, TheSecondExposureIsAQuarterAndGivesWayInTheDark) {
  meta.ae.sifrEnabled = 1;
  Run(3000, 20);
  EXPECT_TRUE(result.sifrOn);
  EXPECT_EQ(result.sifrBlankLines, 319u);
  EXPECT_NEAR(result.sifrExposure, result.exposure / 4, 1);
  EXPECT_EQ(result.sifrBlend, 1);
  Run(30, 30);
  // This reads the sensor's side, so the switch-off has been through the loop and not just been
  // decided.
  EXPECT_FALSE(meta.ae.sifrOn);
}

TEST_F(ExposureTest, ATableAlternatesBetweenTimeAndGainAndEndsAtTheSensorsLimits) {
  const sCAEExpGainEntry entries[] = {{16'566'666, 512}, {33'233'333, 1024}};
  ASSERT_EQ(ae->ExposureGainTableSet(0, AE_TABLE_OIS_LONG, 2, entries, AE::kTableFromHost), 0);
  const struct {
    std::uint64_t eit;
    // Time grows in whole mains periods while the gain waits, then the gain follows: 2 periods *
    // 1.5, 3 * 2 and 4 * 3 make the targets 3, 6 and 12. The last request ends at 9 periods and a
    // gain of 16, far below the 1000 asked for.
    std::uint32_t time, gain;
  } cases[] = {{kPeriod, 165 * kLine, 257},
               {3 * kPeriod, 778'333, 384},
               {6 * kPeriod, 1'167'500, 512},
               {12 * kPeriod, 1'556'667, 768},
               {1000 * kPeriod, 3'502'500, 4096}};
  for (const auto& expected : cases) {
    EITUpdateParams update = {};
    ae->SetParamsToMeetTargetEIT(expected.eit, AE_TABLE_OIS_LONG, &update);
    EXPECT_EQ(update.exposure, expected.time) << expected.eit;
    EXPECT_EQ(update.analogGain, expected.gain) << expected.eit;
  }
}

TEST_F(ExposureTest, BadIndicesAndSizesAreRefusedAndAnEmptyTableLeavesTheSplitToTheRegions) {
  const sCAEExpGainEntry entries[17] = {};
  const sEITParams params;
  EXPECT_EQ(ae->ExposureGainTableSet(0, AE_TABLE_CUSTOM, 17, entries, AE::kTableFromHost), kFailed);
  EXPECT_EQ(ae->ExposureGainTableSet(0, AE_TABLES, 0, nullptr, AE::kTableDefault), kFailed);
  EXPECT_EQ(ae->SetEITBoundaries(CONTEXT_NONE, &params), kFailed);
  EXPECT_EQ(ae->SetTileWeights(33, 1, nullptr), kFailed);
  EXPECT_EQ(ae->PropertyWrite(AE_PROPERTY_TABLE_TYPE, AE_TABLES), kFailed);

  // Type 9 is a valid index whose table has not been filled here, so the loop has to settle
  // without one.
  ASSERT_EQ(ae->PropertyWrite(AE_PROPERTY_TABLE_TYPE, 9), 0);
  EXPECT_NEAR(Run(500, 20).back(), 200, 8);
  // Seventeen rows do not fit, so the statistics are ignored and the much darker scene causes no
  // update.
  stats->header.tileRows = 17;
  Run(5, 5);
  EXPECT_EQ(result.numTilesY, 0);
  EXPECT_EQ(result.updateFlags, 0);

  stats->header.tileRows = 16;
  meta.ae.csTransition = CONTEXT_FULL_RES;  // Its limits are all 0.
  Run(500, 3);
  EXPECT_EQ(ae->contextSwitch.csConfig, CONTEXT_FULL_RES);
}

TEST_F(ExposureTest, ADarkStillSceneAsksForTheLowLightContext) {
  sEITParams params{.lineLength = kLine,
                    .minFrameSize = 1632,
                    .maxFrameSize = 1632,
                    .minExposure = 157,
                    .maxGain = 1920,
                    .maxHighGain = 4096,
                    .clock = kClock,
                    .binning = 256};
  ae->SetEITBoundaries(CONTEXT_NORMAL, &params);
  params.binning = 64;
  ae->SetEITBoundaries(CONTEXT_LOW_LIGHT, &params);
  ae->UpdateEITBoundaries(CONTEXT_NORMAL);
  Run(2, 20);
  // Switching is allowed only after twenty frames in the normal context, so the request comes from
  // a scene that has settled.
  ae->ConfigureContextSwitch(CONTEXT_SWITCH_ON);
  Run(2, 1);
  EXPECT_EQ(result.csTransition, CONTEXT_LOW_LIGHT);
  EXPECT_EQ(result.binningFactor, 64);
  EXPECT_EQ(ae->target.inputTargetBrightness, 100u);
  ae->Reset();
  EXPECT_EQ(ae->target.inputTargetBrightness, 200u);
}

TEST_F(ExposureTest, MeteringAppliesTheFramesGainsAndLeavesOutTheBrightestTiles) {
  SetAllTiles(40);
  meta.awb.calGainR = 2 << 14;
  meta.ae.rangeGain = 320;
  meta.shadingGain = sMetaData::kUnityShadingGain / 2;
  // The range gain gives 320 / 256 = 1.25, the halved shading gain doubles, and the doubled red
  // adds a quarter to the luma: 40 * 1.25 * 2 * 1.25 = 125.
  EXPECT_EQ(Measure(), 125u);

  for (const std::uint32_t centre : {119, 120, 135}) SetTile(centre, 250);
  EXPECT_GT(Measure(), 130u);
  // The count equals the number of tiles made bright, so leaving out exactly those restores the
  // uniform level.
  ae->metering.outlierClipCnt = 3;
  EXPECT_EQ(Measure(), 125u);
  EXPECT_EQ(ae->metering.avgBrightness.mean, 125);
}

TEST_F(ExposureTest, SceneMeteringDiscountsABrightZoneAndZoomNarrowsTheWeights) {
  SetAllTiles(20);
  // The first 32 tiles are the two top rows, three times as bright as the rest.
  for (std::uint32_t i = 0; i < 32; ++i) SetTile(i, 60);
  ae->StartSceneDynamicMetering();
  Measure();
  EXPECT_EQ(ae->metering.sceneAEResult.brightZones, 1u << 2);
  EXPECT_EQ(ae->metering.sceneZoneWeights[0][7], 24u);
  EXPECT_EQ(ae->metering.sceneZoneWeights[4][7], 88u);

  ae->AdjustTileWeightingMatrix(400, 400, 100, 100);
  EXPECT_GT(ae->metering.tileWeights[7][8], 400u);
  EXPECT_EQ(ae->metering.tileWeights[0][15], 13u);
  // With the two pairs of sizes equal there is no zoom, and the weight of the centre falls back
  // from above 400 to 103.
  ae->AdjustTileWeightingMatrix(400, 400, 400, 400);
  EXPECT_EQ(ae->metering.tileWeights[7][8], 103u);
}

TEST_F(ExposureTest, TheHostsTileMatrixEndsWithTheScaledHistogram) {
  ae->EnableTilesMatrixMetaData(1);
  stats->histogram[3] = 70'000;
  stats->histogram[255] = 35'000;
  const auto levels = Run(3000, 1);
  EXPECT_EQ(host.tileMatrix[255], levels[0]);
  // The bins follow the 256 tiles and are scaled: 70000 becomes 1024, so 35000 becomes 512.
  EXPECT_EQ(host.tileMatrix[256 + 3], 1024);
  EXPECT_EQ(host.tileMatrix[511], 512);
}

TEST_F(ExposureTest, AManualExposureIsLimitedByItsFrameRateAndNeverBecomesPending) {
  const SensorConfigParams sensor{
      .maxFrameRate = 20 << 8, .minFrameRate = 10 << 8, .lineLength = kLine, .frameLines = 994, .clock = kClock};
  CAEManualExposureGainSet request{
      .manualTimeUs = 200'000, .analogGain = 512, .sensorDigitalGain = 300, .frameRate = 2 << 8, .hostTag = 7};
  ae->GetMetaDataExpManual(&meta, &result, &request, nullptr, nullptr, &sensor);
  // The request is corrected in place. The sensor cannot go below 10 frames a second, so the 200
  // ms asked for are cut to the 100 ms that such a frame lasts.
  EXPECT_EQ(request.frameRate, 10u << 8);
  EXPECT_EQ(result.exposure, kClock / 10);
  EXPECT_EQ(result.vFrameSize, 1988u);
  EXPECT_EQ(result.sensorDigitalGain, 300);
  EXPECT_EQ(result.hostTag, 7u);
  EXPECT_FALSE(ae->updates.pendingUpdateValid);
}

TEST_F(ExposureTest, AManualExposureLeavesRoomForTheSecond) {
  const SensorConfigParams sensor{.minFrameRate = 1 << 8,
                                  .lineLength = kLine,
                                  .frameLines = 994,
                                  .clock = kClock,
                                  .lineTime = kLine * 1e6f / kClock};
  CAEManualExposureGainSet request{.manualTimeUs = 50'000, .analogGain = 512};
  meta.ae.sifrEnabled = true;
  ae->GetMetaDataExpManual(&meta, &result, &request, nullptr, nullptr, &sensor);
  EXPECT_GT(result.sifrBlankLines, 300u);
  // 50 ms take 994 lines, and the blank lines needed for the second exposure are added on top.
  EXPECT_EQ(result.vFrameSize, result.sifrBlankLines + kClock / 20 / kLine);
}

TEST_F(ExposureTest, ARelativeBiasScalesAFrozenExposureWithAnIntermediateGain) {
  ae->SetExposureBias(512, 9, true);
  ae->GetMetaDataExpBias(&meta, 300'000, &result, nullptr, nullptr, true);
  ae->GetIntermediateGain(&meta, &result);
  // 512 is a factor of two on the 300000 passed in, not on an exposure found by metering.
  EXPECT_NEAR(result.currentEIT, 600'000, 2000);
  EXPECT_EQ(result.requestId, 9u);
  EXPECT_EQ(result.updateFlags, kAEUpdateRegular | kAEUpdateIntermediateGain);
  EXPECT_NEAR(result.intermediateGain, 384, 1);
}

}  // namespace
