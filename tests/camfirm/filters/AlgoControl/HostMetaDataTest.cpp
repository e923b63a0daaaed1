/*
 * Runs frames through the algorithm filter and checks what it leaves in the metadata record that
 * it shares with the host. Settings go in through g->algo and per-frame values through an edit of
 * sMetaData, and the results are read from sections found with HostMetaData::Get. A record has to
 * be in place before its frame runs, since the tests read the sections in place afterwards. The
 * HDR score is tested on its own, as a plain function.
 */
#include <random>

#include "camfirm/filters/AlgoControl/hostmeta/HdrScore.h"
#include "tests/camfirm/filters/AlgoControl/AlgoControlTest.h"

using namespace algoctl;

namespace {

using AlgoHostMetaDataTest = AlgoControlTest;

TEST_F(AlgoHostMetaDataTest, ItDescribesHowTheFrameWasProcessed) {
  run([&] {
    const HostMetaData report = withHostMetaData();
    const std::uint16_t manual[] = {0x1C00, 0x1000, 0x2200};
    g->algo.RNFEnable(0, true, true);
    g->algo.RNFStrengthSet(0, 0x91, {});
    g->algo.SHKnobSet(0, 0x55, {});
    g->algo.MBNRConfig(0, 11, 22, 4, eCIspNoiseReductionUseCase{kUseStill});
    g->algo.ManualControlConfigWB(0, manual, false);
    g->algo.ManualControlEnable(0, eControlType{ManualFields::kWhiteBalance}, CONTROL_MANUAL);
    g->algo.PropertyWrite(0, 2050, 1);
    process([](sMetaData& meta) {
      meta.ae.analogGain = 512;
      meta.ae.sensorDigitalGain = 384;
      meta.ae.ispGain = meta.gainWord4 = 256;
      meta.awb.ccm[8] = -77;
      meta.scalerCrop[kOutVideo] = {100, 0, 1920, 1100};
    });

    const auto& raw = *report.Get<sCIspMetaDataSharedRawProc>();
    EXPECT_TRUE(raw.rnfEnabled);
    EXPECT_EQ(raw.rnfKnob, 0x91);
    // Gains count 256 as one, so 512 * 384 / 256 gives 768. The ISP gain of 256 then leaves
    // totalGain below at the same value.
    EXPECT_EQ(raw.totalSensorGain, 768);
    EXPECT_EQ(std::to_array(raw.calibratedGains), std::to_array(manual));
    EXPECT_EQ(raw.ccm[8], -77);
    EXPECT_EQ(raw.mbnr[kUseStill].strength[9], 22);
    EXPECT_EQ(report.Get<sCIspMetaDataSharedNoiseProc>()->shKnob, 0x55);
    EXPECT_EQ(report.Get<sCIspMetaDataSharedColorProc>()->totalGain, 768);
    // The crop shrinks by 1.1 about its centre: 1920 / 1.1 is 1745 and 1100 / 1.1 is 1000, which
    // moves the corner by 87 and 50.
    EXPECT_EQ(report.Get<sCIspMetaDataSharedInput>()->reportedCrop, (sRect16{187, 50, 1745, 1000})) << "stabilised";
  });
}

TEST_F(AlgoHostMetaDataTest, AFrameFromTheHostKeepsItsNoiseSettings) {
  run([&] {
    auto& raw = *withHostMetaData().Get<sCIspMetaDataSharedRawProc>();
    raw.rnfKnob = 3;
    frame(0, [](sMetaData& meta) {
      meta.rawPixelInfo.frameOrigin = sRawPixelInfo::kOriginReprocess;
      meta.awb.cct = 5100;
    });
    // raw refers to the record itself, so the 3 written before the frame survives only if the
    // filter leaves this field alone while it still fills in cct.
    EXPECT_EQ(raw.rnfKnob, 3);
    EXPECT_EQ(raw.cct, 5100u);
  });
}

TEST_F(AlgoHostMetaDataTest, NoDirectoryMakesItWriteOutsideTheRecord) {
  run([&] {
    constexpr std::uint32_t kRecordBytes = 40000;
    std::mt19937 random(7);
    for (int round = 0; round < 20; ++round) {
      auto* bytes = reinterpret_cast<std::uint8_t*>(withHostMetaData().Header());
      // The record claims 40000 bytes while its buffer is larger. The tail has to be zero
      // beforehand, as the count of zeros below is what reveals a write past the claimed size.
      const unsigned long capacity = std::exchange(g->hostRecord->size[0], kRecordBytes);
      // Offsets are multiples of 4 up to 47996, so they can fall inside the record or past its
      // end. The fixed seed repeats the same directories in every run.
      for (std::uint32_t& offset : HostMetaDataOf(g->hostRecord).Header()->offsets) offset = random() % 12000 * 4;
      process();
      EXPECT_EQ(std::count(bytes + kRecordBytes, bytes + capacity, 0), std::ptrdiff_t(capacity - kRecordBytes));
      g->hostRecord->size[0] = capacity;
    }
  });
}

TEST_F(AlgoHostMetaDataTest, ASlaveAddsItsRecordToTheMasters) {
  run([&] {
    g->algo.MSControlEnable(0b11);
    const auto inPair = [](bool master) {
      return [=](sMetaData& meta) {
        meta.prevMS = meta.statMS = master;
        meta.syncTag = meta.SyncWordWith(2);
        meta.ae.isStable = master;
      };
    };
    const HostMetaData master = withHostMetaData({kHostMetaSlaveCameras});
    master.Get<sCIspMetaDataSharedAE>()->isStable = 1;
    frame(0, inPair(true));
    // A second record takes over for the slave's frame, while master still refers to the first
    // one.
    withHostMetaData().Get<sCIspMetaDataSharedAE>()->ispGainWide = 0x12345;
    frame(0, inPair(false), 1);

    const auto& slaves = *master.Get<sCIspMetaDataSharedSlaveCameras>();
    ASSERT_EQ(slaves.count, 1u);
    const sHostSlaveCamera& record = slaves.records[0];
    EXPECT_EQ(record.channel, 1);
    EXPECT_EQ(record.outputWidth, 32);
    // The narrow field keeps the low 16 bits of 0x12345.
    EXPECT_EQ(record.ispGain, 0x2345);
    EXPECT_EQ(record.ispGainWide, 0x12345u);
    // The slave's frame carried false, so this 1 does not come from that frame.
    EXPECT_EQ(record.isStable, 1u);
  });
}

TEST(HdrScore, IsAWeightedSumOfPowersOfBins) {
  const HdrScoreParams params = {0.05f, 3, {2, 5, 7}, {254, 255, 10}, {0.4f, 0.25f, 9.0f}, 0.5f};
  RgbHistogram histogram = {};
  // An empty histogram scores 0, without the 0.05 that the sum below starts from.
  EXPECT_EQ(CalculateHDRScore(0, params, histogram), 0.0f);
  histogram[0][0] = 90;
  histogram[0][255] = 10;
  histogram[1][254] = 25;
  histogram[2][10] = 100;  // relative to an empty last bin
  EXPECT_FLOAT_EQ(CalculateHDRScore(0, params, histogram), 0.05f + 0.4f * 0.5f + 0.25f);
  EXPECT_EQ(CalculateHDRScore(3, params, histogram), -1.0f);
}

}  // namespace
