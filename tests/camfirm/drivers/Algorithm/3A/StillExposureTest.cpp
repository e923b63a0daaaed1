#include "tests/camfirm/IspTest.h"
#include "tests/camfirm/drivers/Algorithm/3A/ExposureTest.h"

namespace {

using UnifiedBracketTest = ExposureTest;
using FlashTest = ExposureTest;
using SlowSyncTest = IspTest;

TEST_F(UnifiedBracketTest, BothCamerasTakeTheSameSteps) {
  Run(2000, 20);
  sAEUnifiedBracketingParams params;
  params.mode = kBracketUnifiedPair;
  params.count = 2;
  params.primary[0].evOffset = -512;
  params.primary[1].evOffset = 256;
  const std::uint64_t base = ae->currentEIT();
  result = {};
  ae->GetMetaDataUnifiedBracketing({base, 0, 2, meta, result, &host, 1.75f}, params);
  ASSERT_EQ(result.bktCount, 2);
  for (const auto& [i, factor] : {std::pair{0, 0.25}, {1, 2.0}}) {
    const EITUpdateParams &own = result.bktPrimary[i], &partner = result.bktSecondary[i];
    EXPECT_NEAR(own.eit, base * factor, base * factor / 50);
    EXPECT_NEAR(partner.eit, own.eit * 1.75, own.eit / 50.0);
    EXPECT_EQ(partner.vFrameSize, own.vFrameSize);
    EXPECT_EQ(own.bktLast, i);
  }
}

TEST_F(FlashTest, ASequenceWithoutAFlashLeavesNoLimitOfTheFrame) {
  ae->SetVirtualFrameSize(kLine, 1632, 5000, kClock);
  ae->flash.params.flashFrameLines = 2000;
  for (int request = 0; request < 2; ++request) {
    ae->StoreAEParamsAmbient();
    EXPECT_EQ(ae->flash.ambientParams.maxVirtFrmHeight, 5000);
    ae->StoreAEParamsWithFlashOff();
    EXPECT_EQ(ae->limits.maxVirtFrmHeight, 2000);
  }
}

TEST_F(FlashTest, AnExposureFromBeforeTheFirstFrameComesBackWithTheSensorsFrameLength) {
  ae->SetVirtualFrameSize(kLine, 3000, 6000, kClock);
  ae->StoreAEParamsAmbient();
  Run(2000, 5);
  ae->RestoreFlashOffAEParams(&meta, &result, &host, nullptr, nullptr);
  EXPECT_EQ(result.vFrameSize, 3000);
  ae->AddRestoreParamsForMainFlash(&result, nullptr);
  EXPECT_EQ(result.bktPrimary[2].vFrameSize, 3000);
}

TEST_F(FlashTest, AFlashThatCannotBeDimmedEnoughGetsTheLeastPowerAndNotAll) {
  ae->flash.params.maxFlashAnalogGain = ae->flash.params.maxFlashDigitalGain = kUnityGain;
  ae->flash.params.minFlashExposureLines = 100;
  EITUpdateParams& preflash = ae->flash.preflashParams.eitUpdate;
  preflash.exposure = 100 * kLine;
  preflash.analogGain = preflash.ispGain = kUnityGain;
  ae->flash.estimate.flashPredictedLux = 1000;
  for (const auto& [fromFlash, power] : {std::pair{900, 113u}, {100, 1u}}) {
    ae->flash.estimate.flashDeltaLux = static_cast<float>(fromFlash);
    ae->AdjustEITParams(&result, kUnityGain / 2);
    EXPECT_EQ(result.flashParams.mainFlashValue, power);
  }
}

// A subject in the middle of a room, which the flash barely reaches.
TEST_F(SlowSyncTest, LightsPartOfALongExposureInDimLightOnly) {
  inTask([] {
    constexpr float kMs = 46'700;
    const auto decide = [](std::uint32_t ambient, std::uint64_t eit) {
      const std::unique_ptr<CAEAFE> ae(new CAEAFE("Dev0", nullptr));
      ae->flash.flashOffParams.eitUpdate.prevEit = ae->flash.preflashParams.eitUpdate.prevEit = eit;
      ae->metering.grid.ForEach([&](auto row, auto column) {
        const bool isSubject = row >= 6 && row < 10 && column >= 6 && column < 10;
        ae->flash.flashOffTiles[row][column] = isSubject ? ambient / 4 : ambient;
        ae->metering.tileBrightness[row][column] = isSubject ? ambient / 4 + 300 : ambient + 5;
      });
      GetSlowSyncParameters(*ae, {8, 100, 130, false, 0, 0, 0, 20 * kMs, 40 * kMs, 2 * kMs, 80 * kMs});
      return std::pair{ae->flash.slowSync, ae->slowSync.report.ssExpectedBrightness};
    };
    const auto [dim, expected] = decide(100, 400 * kMs);
    ASSERT_TRUE(dim.use);
    EXPECT_GE(dim.exposure - dim.flashTime, 20 * kMs - 1);
    EXPECT_LE(dim.exposure, 80 * kMs);
    EXPECT_NEAR(expected, 180, 40);
    EXPECT_FALSE(decide(200, 5 * kMs).first.use);
  });
}

}  // namespace
