#include <cmath>

#include "camfirm/service/CLensService.h"
#include "camfirm/service/CMotionService.h"
#include "camfirm/service/CROIService.h"
#include "tests/camfirm/service/ServiceTest.h"

namespace {

using HistoryTest = ServiceTest;

struct Stamp {
  std::uint64_t timeCode;
};

TEST_F(HistoryTest, SearchAgreesWithALinearOneWhileTheRingWraps) {
  firmware([] {
    CHistoryRing<Stamp> ring;
    ring.Create(12, 3);
    const auto timeOf = [](std::uint64_t index) { return 10 + 3 * index; };
    for (std::uint64_t newest = 0; newest < 30; ++newest) {
      ASSERT_EQ(ring.AppendIfLater({timeOf(newest)}), 0);
      ASSERT_EQ(ring.AppendIfLater({timeOf(newest)}), kFailed);
      const std::uint64_t oldest = newest < 8 ? 0 : newest - 7;
      for (std::uint64_t time = 1; time <= timeOf(newest) + 1; ++time) {
        std::uint64_t lo = 0, hi = 0;
        bool extrapolate = false;
        const bool covered = time >= timeOf(oldest) && time <= timeOf(newest);
        ASSERT_EQ(ring.Find(time, lo, hi, extrapolate, eLoneRecord::kFails) == 0, covered) << newest << " " << time;
        if (!covered) continue;
        EXPECT_EQ(lo, (time - 10) / 3);
        EXPECT_EQ(hi, (time - 10 + 2) / 3);
      }
    }
  });
}

TEST_F(HistoryTest, MotionIsInterpolatedAndExtrapolatedOnlyOnRequest) {
  firmware([] {
    CMotionService& motion = *CMotionService::instance;
    _sVector3d gravity;
    _sQuaternion attitude;
    EXPECT_EQ(motion.GetGravityByTs(0, &gravity, true), kFailed);
    sMotionDataMeta sample{
        .timeCode = 1000, .kind = sMotionDataMeta::kParsed, .attitude = {1, 0, 0, 0}, .gravity = {1, 2, 3}};
    motion.AddMotionData(&sample);
    EXPECT_EQ(motion.GetGravityByTs(1001, &gravity, true), kFailed);  // one sample is not enough

    sample.timeCode = 2000;
    sample.gravity = {5, -2, 3};
    sample.attitude = {std::cos(0.8), 0, std::sin(0.8), 0};
    motion.AddMotionData(&sample);
    ASSERT_EQ(motion.GetGravityByTs(1250, &gravity, false), 0);
    EXPECT_EQ(std::tuple(gravity.x, gravity.y, gravity.z), std::tuple(2, 1, 3));
    ASSERT_EQ(motion.GetQuaternionByTs(1250, &attitude, false), 0);
    EXPECT_NEAR(attitude.w, std::cos(0.2), 1e-9);
    EXPECT_NEAR(attitude.y, std::sin(0.2), 1e-9);
    EXPECT_EQ(motion.GetGravityByTs(2001, &gravity, false), kFailed);
    ASSERT_EQ(motion.GetGravityByTs(2001, &gravity, true), 0);
    EXPECT_EQ(gravity.x, 5);

    const sMotionDataMeta raw{.timeCode = 3000};
    motion.AddMotionData(&raw);
    EXPECT_EQ(motion.GetGravityByTs(2500, &gravity, true), kFailed);
    EXPECT_EQ(motion.GetRawMotionDataByIndex(2), nullptr);

    for (int i = 3; i < 1030; ++i) motion.AddMotionData(&sample);
    EXPECT_EQ(motion.GetRawMotionDataByIndex(26), nullptr);
    EXPECT_NE(motion.GetRawMotionDataByIndex(27), nullptr);
    motion.Reset();
    std::uint64_t latest = 0;
    EXPECT_FALSE(motion.GetLatestIndex(latest));
  });
}

TEST_F(HistoryTest, RadarStatesAreKeptByTypeAndMustBeNewer) {
  firmware([] {
    CMotionService& motion = *CMotionService::instance;
    sTarvekState state{.time = 5, .flags = 1};
    EXPECT_EQ(motion.AddTarvekState(&state), 0);
    state.flags = 2;
    EXPECT_EQ(motion.AddTarvekState(&state), kFailed);
    EXPECT_EQ(motion.GetLatestTarvekState(&state, TARVEK_MESSAGE_DETECTION_MODE), kFailed);
    EXPECT_EQ(state.flags, 2);
    EXPECT_EQ(motion.GetLatestTarvekState(&state, TARVEK_MESSAGE_PROXIMITY), 0);
    EXPECT_EQ(state.flags, 1);
  });
}

TEST_F(HistoryTest, MeanFocusPositionIsTheAreaUnderTheMoves) {
  firmware([] {
    CLensService& lens = *CLensService::instance;
    constexpr std::uint64_t ms = kTicksPerMillisecond;
    const _sLenPositionZ records[] = {{100, 999, _sLenPositionZ::kArrived, 10 * ms, 5000},
                                      {100, 200, _sLenPositionZ::kMoveStarted, 20 * ms, 10'000},
                                      {200, 40, _sLenPositionZ::kStep, 40 * ms, 0}};
    for (const auto& record : records) ASSERT_EQ(lens.AddLenZPos(&record, 2), 0);
    const struct {
      std::uint64_t start, end;
      int result;
      float mean;
    } cases[] = {{20, 30, 0, 150},
                 {22, 24, 0, 130},
                 {15, 35, 0, 150},
                 {25, 45, 0, 153.75f},
                 {50, 60, 0, 40},
                 {5, 15, kFailed, 0},
                 {15, 20, kFailed, 0},
                 {15, 0, kFailed, 0},
                 {25, 25, CLensService::kEmptyWindow, 0},
                 {45, 25, CLensService::kEmptyWindow, 0}};
    for (const auto& c : cases) {
      float mean = 0;
      EXPECT_EQ(lens.GetAvgZPos(c.start * ms, c.end * ms, 2, &mean), c.result) << c.start << "-" << c.end;
      EXPECT_FLOAT_EQ(mean, c.mean) << c.start << "-" << c.end;
    }
  });
}

TEST_F(HistoryTest, MeanLensShiftWeighsSamplesByTheirIntervals) {
  firmware([] {
    CLensService& lens = *CLensService::instance;
    constexpr std::uint64_t ms = kTicksPerMillisecond;
    for (const _sLenPositionXY& sample :
         {_sLenPositionXY{7, 8, 0, 0, 100 * ms}, {1000, -20, 0, 0, 400 * ms}, {-600, -60, 1, 2, 500 * ms}})
      ASSERT_EQ(lens.AddLenXYPos(1, &sample), 0);
    float x = 0, y = 0;
    ASSERT_EQ(lens.GetAvgXYPos(1, 150 * ms, 900 * ms, x, y), 0);
    EXPECT_NEAR(x, 600, 0.1);
    EXPECT_NEAR(y, -30, 0.1);
    ASSERT_EQ(lens.GetAvgXYPos(1, 410 * ms, 420 * ms, x, y), 0);
    EXPECT_EQ(x, 1000);
    lens.ResetLenXY();
    EXPECT_EQ(lens.GetAvgXYPos(1, 410 * ms, 420 * ms, x, y), kFailed);
    EXPECT_EQ(x, 0);
  });
}

TEST_F(HistoryTest, DebugBlockReportsTheNewestFocusRecordsOnce) {
  firmware([] {
    CLensService& lens = *CLensService::instance;
    for (std::uint16_t i = 1; i <= 40; ++i) {
      const _sLenPositionZ record{.startPosition = i, .timeCode = i};
      lens.AddLenZPos(&record, 3);
    }
    sLensServiceDebugInfo info{};
    lens.GetLenServiceDebugInfo(&info, sizeof info - 1, 3);
    EXPECT_EQ(info.version, 0u);
    lens.GetLenServiceDebugInfo(&info, sizeof info, 3);
    EXPECT_EQ(info.recordCount, 32);
    EXPECT_EQ(info.records[0][0], 9);
    lens.GetLenServiceDebugInfo(&info, sizeof info, 3);
    EXPECT_EQ(info.recordCount, 0);
  });
}

TEST_F(HistoryTest, RegionsAreKeptByListAndChannel) {
  firmware([] {
    CROIService& roi = *CROIService::instance;
    _sROIInfoNode node{.sourceChannel = 0, .timeCode = 1, .channel = 1};
    ASSERT_EQ(roi.AddROI(ROI_FACES, &node), 0);
    std::uint64_t lo = 9, hi = 9;
    bool extrapolate = true;
    EXPECT_EQ(roi.GetIndexByTs(ROI_FACES, 50, lo, hi, extrapolate, 1), 0);  // even from one node
    EXPECT_TRUE(extrapolate);
    for (node.timeCode = 2; node.timeCode <= 40; ++node.timeCode) roi.AddROI(ROI_FACES, &node);
    node.channel = 2;
    roi.AddROI(ROI_FACES, &node);

    EXPECT_EQ(roi.GetByIndex(ROI_FACES, 10, &node, 1, false), kFailed);
    EXPECT_EQ(roi.GetByIndex(ROI_FACES, 11, &node, 1, true), kFailed);  // found in channel 0's image
    EXPECT_EQ(roi.GetByIndex(ROI_FACES, 11, &node, 1, false), 0);
    EXPECT_EQ(node.timeCode, 12u);
    EXPECT_EQ(roi.GetLatest(ROI_BODIES, &node, 1), kFailed);
    roi.ResetROIByChannel(1);
    EXPECT_EQ(roi.GetLatest(ROI_FACES, &node, 1), kFailed);
    EXPECT_EQ(roi.GetLatest(ROI_FACES, &node, 2), 0);
  });
}

}  // namespace
