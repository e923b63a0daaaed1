/*
 * Tests how a finger over the tele camera is detected by comparing its thumbnail with that of the
 * wide camera. Bench builds both frames from one scene, sends them under a common tag and returns
 * the result, if one came out. A pair is scored when its second frame arrives, so the wide frame
 * goes first.
 */
#include "camfirm/filters/Algorithm/FingerOcclusionDetection/FOD.h"

#include <numeric>

#include "camfirm/bases/StatMessages.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/drivers/FE/FEStats.h"
#include "tests/camfirm/BootedTest.h"
#include "tests/camfirm/filters/FilterRig.h"

namespace {

TEST(Occlusion, CellsAverageThePartsOfPixelsThatTheyCover) {
  std::vector<float> source(6 * 4);
  std::iota(source.begin(), source.end(), 0.0f);
  fod::Grid grid = {};
  // Half of 6 columns is 3, too few for a grid 4 cells wide. The next call claims 30 values where
  // the source has 24.
  EXPECT_FALSE(fod::Resize2(source, 6, 4, {0, 0, 0.5f, 1}, grid));
  EXPECT_FALSE(fod::Resize2(source, 6, 5, {}, grid));
  ASSERT_TRUE(fod::Resize2(source, 6, 4, {-1, 0, 2, 1}, grid));
  // The region is clipped to the source, so a cell spans 6 / 4 = 1.5 columns. Cell 1 takes half of
  // pixel 1 and all of pixel 2.
  EXPECT_FLOAT_EQ(grid[1], (0.5f * 1 + 2) / 1.5f);
  EXPECT_FLOAT_EQ(grid[15], (0.5f * 22 + 23) / 1.5f);
  EXPECT_FLOAT_EQ(fod::Probability(9600), 0.82622f);
  EXPECT_EQ(fod::Probability(0), 0);
}

struct Bench {
  Bench() {
    for (const int channel : {0, 1}) {
      filter.BindInput(channel, 0, FOD_INPUT_STATISTICS, &input[channel]);
      filter.BindOutput(channel, 0, FOD_OUTPUT_RESULT, &output);
    }
    filter.Start();
    for (const int channel : {0, 1}) filter.ChannelStart(channel);
    filter.SetSyncExposureRatio(2);
  }
  ~Bench() { filter.Stop(); }

  // The scene is bright on its left half. The tele camera sees its middle half, or else a dark red finger.
  std::optional<sFODResult> frame(std::uint8_t channel, std::uint32_t tag, bool covered = false) {
    const CBufferRef statistics = pool.take(), record = pool.take();
    auto& header = *BufferRecord<_FE_3A_Stats_Tq11>(statistics);
    header.thumbnailRegion = sFEStatsSize::Of(320, 240);
    header.thumbnailStepX = header.thumbnailStepY = 10;
    header.thumbnailChannels = 5;
    FEStatsLayOut(header);
    for (int pixel = 0; pixel < 32 * 24; ++pixel) {
      const int column = pixel % 32;
      // Columns 8 to 23 are the middle half. The rest is dark in the wide frame, so comparing its
      // full width would spoil the score of an uncovered pair.
      const bool beyondTele = channel == 0 && (column < 8 || column >= 24);
      std::uint16_t* samples = FEStatsSections(&header).thumbnail + 5 * pixel;
      std::fill_n(samples, 4, covered || beyondTele ? 500 : column < 16 ? 40000 : 3000);
      if (covered) samples[0] = 4000;
    }
    sMetaData& meta = *BufferRecord<sMetaData>(record);
    meta.chIndex = channel;
    meta.statMS = channel == 0;
    meta.syncTag = 2 << 24 | tag;
    meta.fovRatios[1] = 0.5f;
    meta.ae.analogGain = meta.ae.sensorDigitalGain = meta.ae.ispGain = 256;
    meta.ae.exposureTime = channel == 0 ? 1000 : teleMicroseconds;
    input[channel].send({statistics, record});

    ffwMsg message;
    if (output.Pend(&message, 0) != 0) return std::nullopt;
    sFODResult result;
    std::memcpy(&result, message.data, sizeof result);
    return result;
  }

  std::uint32_t teleMicroseconds = 2000;
  rig::Pool pool{2, 64 * 1024};
  rig::Feed input[2];
  rig::Tap output;
  FOD filter{"FOD", nullptr, 50, 4};
};

using FODTest = BootedTest;

TEST_F(FODTest, ScoresPairsOfEquallyExposedFrames) {
  boot();
  inTask([] {
    const auto b = std::make_unique<Bench>();
    EXPECT_FALSE(b->frame(0, 1)->valid);
    b->filter.Enable(true);
    const auto pair = [&](std::uint32_t tag, bool covered) {
      EXPECT_FALSE(b->frame(0, tag));
      const sFODResult result = *b->frame(1, tag, covered);
      EXPECT_TRUE(result.valid);
      return result.score;
    };
    EXPECT_EQ(pair(2, false), 0u);
    EXPECT_GT(pair(3, true), 200u);
    // The exposures now differ by 2.07 instead of the set ratio of 2, so even a covered lens must
    // score 0.
    b->teleMicroseconds = 2070;
    EXPECT_EQ(pair(4, true), 0u);

    // A lost tele frame discards its pair, and the next one.
    b->teleMicroseconds = 2000;
    EXPECT_FALSE(b->frame(0, 5));
    // Frame 5 still waits for its partner, so this one brings out a score of 0 and is not kept.
    // Its own tele frame then finds nothing to pair with.
    EXPECT_EQ(b->frame(0, 6)->score, 0u);
    EXPECT_FALSE(b->frame(1, 6, true));
    EXPECT_GT(pair(7, true), 200u);
  });
}

}  // namespace
