/*
 * Checks which tone mapping grid a frame gets and how it is corrected for the frame's exposure.
 * result() plays the tone mapping filter by sending a buffer on a channel's input, and the next
 * processed frame picks it up. The tests then read the colour block's registers and the grid
 * pointer. Grids can also come from manual control, from the host's record or from a pair's
 * master, and the tests cover how these replace the channel's own result.
 */
#include <numeric>

#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"
#include "camfirm/IspEngine/driver/CISPCLRProcDrv.h"
#include "camfirm/bases/sLTMMetaDataBuffer.h"
#include "camfirm/filters/AlgoControl/setup/LtmCompensation.h"
#include "tests/camfirm/filters/AlgoControl/AlgoControlTest.h"

using namespace algoctl;

namespace {

class ToneMappingTest : public AlgoControlTest {
 protected:
  static constexpr std::uint32_t kPitch = 768;
  // This matches exposed(1000): the time multiplied by two gains of 256, which stand for one. Such
  // a frame needs no correction.
  static constexpr std::uint64_t kExposure = 1000 * 256 * 256;

  // Sends a result whose grid counts up from `first`, for a frame of kExposure.
  CBufferRef result(std::uint16_t first, std::uint32_t sequence, int channel = 0) {
    CBufferRef buffer = g->results.take();
    auto& record = *BufferRecord<sLTMMetaDataBuffer>(buffer);
    record.PointersRenew();
    // Counting up gives neighbouring entries different values, so an expectation can tell from
    // which position a value was read.
    std::iota(std::begin(record.grid), std::end(record.grid), first);
    // The curve gets the same marker, which globalCurveAt(100) looks for in the registers.
    record.globalTable[100] = first;
    sLTMMetaData& meta = record.meta;
    meta.gridEnable = true;
    meta.gridCols = 8;
    meta.gridRows = 6;
    meta.gridPitch = kPitch;
    meta.compGainCount = 1500;
    meta.exposureRef = kExposure;
    meta.digitalGainRef = meta.exposureRatioRef = 1.0f;
    meta.sequence = sequence;
    g->pins[channel].ltm.send({buffer});
    return buffer;
  }
  static Edit exposed(std::uint32_t time) {
    return [=](sMetaData& meta) {
      meta.ae.exposure = time;
      meta.ae.analogGain = meta.ae.sensorDigitalGain = meta.ae.ispGain = meta.ae.rangeGain = 256;
    };
  }
  static Edit inPair(bool master, std::uint32_t time = 1000) {
    return [=](sMetaData& meta) {
      exposed(time)(meta);
      meta.prevMS = meta.statMS = master;
      meta.syncTag = meta.SyncWordWith(2);
      meta.fovRatios[kTeleFromWide] = 0.5f;
    };
  }
  CISPCLRProcDrv& block() { return *ch().drv.clrProcDrv; }
  // A grid must have been applied before this is called, as the pointer is read without a check.
  std::uint16_t firstCell() { return *reinterpret_cast<const std::uint16_t*>(ch().ltm.ltmGridPtr); }
  std::uint16_t globalCurveAt(std::size_t index) {
    Curve curve{};
    // Reads back the table that was programmed, not the one in the result.
    g->pins[0].client.RegConfigGet()->AccessTable(98, curve.data(), curve.size(), 0, 0, false);
    return curve[index];
  }
};

TEST_F(ToneMappingTest, AGridIsAppliedAtTheExposureThatItWasComputedFor) {
  run([&] {
    process(exposed(1000));
    EXPECT_FALSE(block().IsLTCEnable());

    result(700, 0);
    process(exposed(500));
    EXPECT_TRUE(block().IsLTCEnable() && ch().frame.dmaEnableCurrent[kDmaLtmGrid]);
    EXPECT_EQ(firstCell(), 700);
    EXPECT_EQ(globalCurveAt(100), 700);
    // Padding turns 8 x 6 cells into 11 x 9. Eleven cells of 33 entries take 363 of the 384
    // two-byte entries in a row of 768 bytes.
    EXPECT_EQ(ch().ltm.ltmGridBytes, 9 * kPitch);
    EXPECT_EQ(ch().ltm.ltmGridWidthBytes, 11 * 33);
    std::int16_t weights[3];
    std::uint16_t gains[3];
    block().LTMCoeffAvgYGet(weights);
    block().GOC2GainsGet(gains);
    EXPECT_EQ(weights[1], 2928) << "0.715 of twice 2048";
    EXPECT_EQ(gains[0], 6000);

    // No new result is sent, so the grid of the previous frame has to be kept and corrected again.
    // At 1000 / 50 the gain is 20, split into 4 here and 5 in the linear filter.
    process(exposed(50));
    block().GOC1GainsGet(gains);
    EXPECT_EQ(gains[0], 4 * 4096) << "of the gain of 20, the linear filter takes 5";
    EXPECT_EQ(firstCell(), 700);
  });
}

TEST_F(ToneMappingTest, ThePreviewReturnsToItsGridAfterAPreflash) {
  run([&] {
    const auto phase = [&](bool active, std::uint32_t number) {
      process([=](sMetaData& meta) {
        exposed(1000 + number)(meta);
        meta.flash.preflashActive = active;
        meta.flash.aePhase = number;
      });
      return firstCell();
    };
    result(100, 1);
    EXPECT_EQ(phase(true, 2), 100);
    result(200, 2);
    EXPECT_EQ(phase(true, 3), 200);
    // Nothing new was sent: the grid from before the second result has to be remembered during the
    // preflash.
    EXPECT_EQ(phase(false, 1), 100);
  });
}

TEST_F(ToneMappingTest, AManualGridReplacesTheResultAlsoAfterARestart) {
  run([&] {
    // A manual grid includes the padding, hence 9 rows of 1344 bytes in two-byte entries.
    const std::vector<std::uint16_t> grid(9 * 1344 / 2, 4321);
    ASSERT_EQ(g->algo.ManualControlConfigLTM(0, true, 1344, grid.data()), 0);
    g->algo.ManualControlEnable(0, eControlType{ManualFields::kLtmGrid}, CONTROL_MANUAL);
    // The second pass does not configure the grid again, so the manual setting has to survive
    // stop() and start().
    for (int stream = 0; stream < 2; ++stream) {
      const auto& section = *withHostMetaData({kHostMetaLtm}).Get<sCIspMetaDataSharedLtm>();
      result(700, 0);
      process(exposed(1000));
      EXPECT_EQ(firstCell(), 4321);
      EXPECT_EQ(ch().ltm.ltmGridWidthBytes, 11 * 60);
      EXPECT_EQ(section.cellEntries, 60);
      // The report leaves out the padding, so its last entry is that of 8 * 6 cells with 60
      // entries each.
      EXPECT_EQ(section.grid[8 * 6 * 60 - 1], 4321);
      stop();
      start();
    }
  });
}

TEST_F(ToneMappingTest, AFrameFromTheHostIsMappedWithTheGridThatWasReportedForIt) {
  run([&] {
    auto& section = *withHostMetaData({kHostMetaLtm, kHostMetaLtmGrid}).Get<sCIspMetaDataSharedLtm>();
    g->algo.SetMetaDataRequired(0, kHostMetaLtm, true, {});
    result(700, 0);
    process(exposed(1000));
    // One padding row of 384 entries and one padding cell of 33 are skipped, which gives 1117.
    EXPECT_EQ(section.grid[0], 700 + kPitch / 2 + 33) << "without the padding";
    // The replay needs the padded grid, which starts with 700, so the frame is processed again to
    // renew the report.
    g->algo.LTMMetaDataConfig(0, true);
    process(exposed(1000));

    const auto replay = [&] {
      // Restarting drops the results received so far, which leaves the host's record as the source
      // of the grid.
      stop();
      start();
      frame(5, [](sMetaData& meta) { meta.rawPixelInfo.frameOrigin = sRawPixelInfo::kOriginReprocess; });
      return block().IsLTCEnable();
    };
    ASSERT_TRUE(replay());
    EXPECT_EQ(firstCell(), 700);
    section.pitch = 4000;
    EXPECT_FALSE(replay()) << "the grid would not fit its buffer";
  });
}

TEST_F(ToneMappingTest, ASlavesStillFindsTheMastersGridInItsOwnImage) {
  run([&] {
    g->algo.MSControlEnable(0b11);
    result(700, 0);
    still(1, MULTI_PASS_NONE, inPair(true));
    still(1, MULTI_PASS_NONE, inPair(false), 1);
    finishAll();
    const LtmGrid &master = ch(0).ltm.ltmGridActive.grid, &slave = ch(1).ltm.ltmGridActive.grid;
    // The slave sees half of the master's field of view, so a cell covers twice as many of its
    // pixels.
    EXPECT_EQ(slave.cellWidth, 2 * master.cellWidth);
    // Offsets are in cells, with 16 fractional bits. The slave's image begins (1 - 0.5) / 2, a
    // quarter of 2016 pixels, into the master's.
    EXPECT_NEAR((slave.offsetX - master.offsetX) / 65536.0, 2016.0 / 4 / master.cellWidth, 0.01);
    // The slave refers to the master's buffer and makes no copy.
    EXPECT_EQ(ch(1).ltm.ltmMetaBuffer.Get(), ch(0).ltm.ltmBufCurrent.Get());
  });
}

TEST_F(ToneMappingTest, ASlaveHasItsOwnExposureOnceItsMasterHasStopped) {
  run([&] {
    g->algo.MSControlEnable(0b11);
    g->algo.AEMasterSlaveRatioSet(1, 3.0f);
    for (int channel : {0, 1}) result(700, 0, channel);
    // Both the master's time and the ratio are 3, so a leftover of either would show in the weight
    // below.
    process(inPair(true, 3000));
    process(inPair(false), 1);
    stop();
    process(inPair(false), 1);
    std::int16_t weights[3];
    ch(1).drv.clrProcDrv->LTMCoeffAvgYGet(weights);
    EXPECT_EQ(weights[1], 1464) << "0.715 of 2048";
  });
}

TEST(LtmCompensation, TheReferenceGainMovesByAtMostAQuarter) {
  const LtmCompensation up = LtmCompensationOf({3000, 2.0f, 1}, {1000, 5.0f, 1}, true);
  EXPECT_EQ(up.gain, 3.0f);
  // The reference gain may rise from 2 to 2 * 1.25 = 2.5 at most; the remaining 5 / 2.5 = 2 goes
  // to gainRatio.
  EXPECT_EQ(up.referenceGain, 2.5f);
  EXPECT_EQ(up.gainRatio, 2.0f);
  const LtmCompensation down = LtmCompensationOf({3000, 2.0f, 1}, {0, 1.0f, 1}, true);
  // An exposure of 0 gives a gain of 1 instead of a division by zero.
  EXPECT_EQ(down.gain, 1.0f);
  EXPECT_EQ(down.referenceGain, 1.5f);
  // Going down, the limit is 2 * 0.75 = 1.5, and the remaining 1 / 1.5 is raised to 1.
  EXPECT_EQ(down.gainRatio, 1.0f);
}

}  // namespace
