#include <functional>
#include <memory>
#include <vector>

#include "camfirm/bases/CPDAFResult.h"
#include "camfirm/bases/FocusDebugSections.h"
#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/drivers/Algorithm/3A/Focus/CAFAFETq10.h"
#include "tests/camfirm/IspTimeTest.h"
#include "tests/camfirm/drivers/Algorithm/3A/Focus/FocusRig.h"

namespace {

using Path = std::vector<int>;

class CAFAFETest : public IspTimeTest {
 protected:
  CAFAFETest() {
    statistics.layOut(2);
    meta.frameRate = 30 * 256;
    meta.ae.luxMean = 100;
    meta.ae.ispGain = 256;
    std::ranges::copy(std::array{10, 15, 20}, meta.af.tuningTriple);
    EXPECT_TRUE(driver->AllocateAFHistoryBuffers(1));
    driver->SetBlurMStats(&blur);
    blur.config.roiSets[0].enable[BLURM_DEFAULT] = 1;
    blur.config.roiSets[0].tilesX[BLURM_DEFAULT] = blur.config.roiSets[0].tilesY[BLURM_DEFAULT] = 1;
  }

  void score(bool newStats, bool blurM = false) {
    driver->SetStats(&statistics.header, nullptr, FEStatsSections(&statistics.header));
    driver->ComputeWeightedAFScore({&host}, meta, newStats, newStats, blurM);
  }
  void expose(bool newStats, bool blurM) {
    const float sharpness = curve(lens());
    const int light = lights.empty() ? 1 : lights.back();
    if (!lights.empty()) lights.pop_back();
    _TILE_Stat_Elem& picture = *FEStatsSections(&statistics.header).tiles;
    picture.G[0] = 1000 * light;
    picture.N[0] = 100;
    statistics.fill(0, 800'000 * light * (background ? background(lens()) : sharpness));
    statistics.fill(1, 800'000 * light * sharpness);
    blur.tiles[0] = {{sharpness}, {sharpness}, {0.1f}, {0.7f - 0.6f * sharpness}};
    blur.config.lensPosition = lens();
    score(newStats, blurM);
  }
  std::uint16_t& lens() { return meta.af.targetPosition; }
  void sharpAt(double peak) {
    curve = [peak](int position) { return FocusStatistics::sharpness(position, peak); };
  }

  // These run an activity to its end, and return where the lens was sent, without repetitions.
  Path run(const std::function<bool()>& step) {
    Path path;
    bool running = true;
    for (int frame = 0; running && frame < 400; ++frame) {
      running = step();
      lens() = result.targetPosition;
      if (path.empty() || path.back() != lens()) path.push_back(lens());
    }
    EXPECT_FALSE(running);
    return path;
  }
  bool oneShotStep(const sOneShotOptions& options, eAFDirection direction = AF_DIRECTION_ANY) {
    expose(options.multiFilter, options.blurM);
    driver->ProcessSingleAF(options, meta, direction);
    driver->GetMetaData(result, &host, options.adaptive, options.direction);
    lens() = result.targetPosition;
    return driver->IsOneShotFocusInProcess();
  }
  Path oneShot(const sOneShotOptions& options = {}, eAFDirection direction = AF_DIRECTION_ANY) {
    driver->SingleAF(false);
    return run([&] { return oneShotStep(options, direction); });
  }
  Path track(const sPeakTrackingOptions& options = {}) {
    driver->PeakTrackingAFStart(TRACKING_TYPE_CONTRAST);
    return run([&] {
      expose(options.filterBank, options.blurMeasure);
      driver->ProcessPeakTrackingAF(options, meta);
      driver->GetPeakTrackingMetaData(result, &host);
      return driver->IsPeakTrackingFocusInProcess();
    });
  }
  static Path first(Path path, std::size_t count) {
    path.resize(count);
    return path;
  }

  std::unique_ptr<CAFAFE> driver{new CAFAFETq10("Dev", nullptr)};
  std::function<double(int)> curve, background;
  std::vector<int> lights;  // of the next frames, the last one first; then 1
  FocusStatistics statistics;
  sMetaData meta = {};
  sBlurMOutput blur = {};
  sAFMetaData result = {};
  sCIspMetaDataSharedAF host = {};
};

TEST_F(CAFAFETest, ScoresAreWeightedWithoutTheFloatingWindow) {
  statistics.layOut(4);
  statistics.header.afWindowSize[1] = {};
  statistics.header.floatWindowIndex = 3;
  for (std::uint32_t window = 0; window < 4; ++window) statistics.fill(window, 2048 << window);
  const std::uint8_t weights[kFocusWindows] = {3, 50, 1, 50};
  driver->SetWindowWeight(weights);
  score(false);
  driver->GetMetaData(result, &host, false, false);
  EXPECT_EQ(host.weightedScore, (3 * 256 + 1024) / 4u);
  EXPECT_EQ(host.windowScores[3], 0u);
  EXPECT_EQ(result.designatedWindowScore, 2048u);
  EXPECT_EQ(std::vector(result.usedWindowScores, result.usedWindowScores + 4),
            (std::vector<std::uint64_t>{256, 1024, 2048, 0}));

  statistics.window(0).base[20] = 5;
  statistics.window(0).base[22] = 7;
  statistics.window(0).base[6] = 3;
  score(true);
  driver->GetMetaData(result, &host, false, false);
  EXPECT_EQ(result.filter2Scores[0], 5u << 15);
  EXPECT_EQ(result.filter3Scores[0], 7u << 15);
  EXPECT_EQ(host.filter9Scores[0], 3u << 22);
}

TEST_F(CAFAFETest, AFaceWhoseWindowIsNotMeasuredDoesNotDecide) {
  statistics.layOut(2);
  statistics.header.faceAfWindowIndex = 1;
  statistics.header.faceAfWindowSize = sFEStatsSize::Of(16, 16);
  statistics.header.afWindowOn[1] = 0;
  sharpAt(118);
  EXPECT_EQ(oneShot().back(), 128);
}

TEST_F(CAFAFETest, AClippedWindowUnderAFlashIsDividedByItsBrightness) {
  statistics.header.afExtCMask = 3;
  for (const auto& [window, unclipped] : {std::pair{0, 57}, {1, 63}}) {
    statistics.fill(window, 101);
    statistics.window(window).extC[6] = unclipped;
    statistics.window(window).extA[8] = 80;
  }
  driver->SingleAF(true);
  score(true);
  EXPECT_EQ(host.windowScores[0], 1u << 21);
  EXPECT_EQ(host.windowScores[1], 101u << 15);
}

TEST_F(CAFAFETest, ATilesScoreComesFromTheIntegralSumsAtItsCorners) {
  _FE_3A_Stats_Tq11& s = statistics.header;
  s.denseAfOffset = s.totalSize;
  s.denseAfSize = 9 * kFEStatsDenseTileBytes;
  s.denseX1 = 3 * (s.denseTileWidth = 8);
  auto* cells = reinterpret_cast<std::uint32_t(*)[kFEStatsDenseTileBytes / 4]>(FEStatsSections(&s).denseAf);
  for (std::uint32_t cell = 0; cell < 9; ++cell) cells[cell][16] = 5 * (cell % 3 + 1) * (cell / 3 + 1);
  s.denseRoiValid[1] = 1;
  s.roiSubCount[1] = 2;
  s.subTopLeftCol[1][0] = s.subBottomLeftCol[1][0] = s.subTopLeftRow[1][0] = s.subTopRightRow[1][0] = 1;
  s.subTopRightCol[1][0] = s.subBottomRightCol[1][0] = s.subBottomLeftRow[1][0] = s.subBottomRightRow[1][0] = 3;
  s.subBottomRightRow[1][1] = 1'000'000;  // outside the grid
  for (int tile : {0, 1}) s.subWidth[1][tile] = s.subHeight[1][tile] = 16;

  sharpAt(100);
  const sOneShotOptions options = {.multiFilter = true, .edgeReject = true};
  driver->SingleAF(false);
  for (int frame = 0; frame < 2; ++frame) oneShotStep(options);
  const auto debug = std::make_unique<sCIspMetaDataSharedCBAFDebug>();
  driver->GetNewStatsScanHistoryMetaData({&host, debug.get()}, result, options);
  EXPECT_EQ(debug->tileHistory[2][0][0][1], 20u << 15);
  EXPECT_EQ(debug->tileHistory[2][0][1][1], 0u);
}

TEST_F(CAFAFETest, AOneShotSearchWalksItsListAndReportsItsEndOnce) {
  sharpAt(118);
  EXPECT_EQ(oneShot(), (Path{0, 32, 64, 96, 128, 160, 192, 224, 255, 128}));
  EXPECT_TRUE(result.oneShotDone);
  driver->GetMetaData(result, &host, false, false);
  EXPECT_FALSE(result.oneShotDone);
  EXPECT_EQ(std::pair(host.activityCode, host.previousActivityCode), std::pair(0u, 1u));
  EXPECT_EQ(host.recordedPosition, 128);
  driver->GetScanHistoryMetaData(&host);
  EXPECT_EQ(host.scanSteps, 9u);
  const auto best = std::ranges::max_element(host.scanScores) - host.scanScores;
  EXPECT_EQ(host.scanPositions[best], 128);

  driver->PeakPredictionEnable(true);
  driver->SetEarlyOutParam({.enable = 1, .allowFirstStep = 0, .fallingSteps = 2, .fraction = 48});
  EXPECT_EQ(oneShot(), (Path{0, 32, 64, 96, 128, 160, 192, 121}));
  sharpAt(0);
  EXPECT_EQ(oneShot().size(), 10u);
}

TEST_F(CAFAFETest, ASearchFindsTheSharpestPositionInChangingLight) {
  const sOneShotOptions kinds[] = {
      {}, {.multiFilter = true, .adaptive = true}, {.multiFilter = true, .adaptive = true, .direction = true}};
  driver->PeakPredictionEnable(true);
  driver->SetEarlyOutParam({.enable = 1, .allowFirstStep = 1, .fallingSteps = 2, .fraction = 56});
  sharpAt(120);
  for (const sOneShotOptions& options : kinds) {
    for (int change = 0; change < 12; ++change) {
      for (const int light : {3, 30}) {
        lights.assign(400, 10);
        std::fill_n(lights.end() - change - 3, 3, light);
        lens() = 250;
        oneShot(options);
        EXPECT_NEAR(lens(), 120, 16) << &options - kinds << " in light " << light << " from frame " << change;
      }
    }
  }
  for (int frame = 0; frame < 400; ++frame) lights.push_back(frame % 2 ? 10 : 30);
  EXPECT_LT(oneShot().size(), 20u);  // It is never steady.
}

TEST_F(CAFAFETest, AnAdaptiveSearchProbesForItsDirection) {
  constexpr sOneShotOptions kAdaptive = {.multiFilter = true, .adaptive = true, .direction = true};
  sOneShotOptions byBlur = kAdaptive, hinted = kAdaptive;
  byBlur.blurM = hinted.hint = true;
  meta.af.hyperfocalPosition = 20;
  const struct {
    int from, peak;
    eAFDirection request;
    sOneShotOptions options;
    Path start;
  } cases[] = {
      {10, 120, AF_DIRECTION_ANY, kAdaptive, {10, 25, 40, 65}},  // It rises: goes on.
      {250, 120, AF_DIRECTION_ANY, kAdaptive, {250, 235, 220, 197}},
      {100, 60, AF_DIRECTION_ANY, kAdaptive, {100, 115, 130, 105}},  // It falls: turns round.
      {10, 120, AF_DIRECTION_DOWN, kAdaptive, {0, 25}},              // There is no room to probe.
      {10, 40, AF_DIRECTION_ANY, hinted, {0, 10, 20}},
      {10, 120, AF_DIRECTION_ANY, byBlur, {10, 25, 40}},
  };
  driver->PeakPredictionEnable(true);
  driver->SetEarlyOutParam({.enable = 1, .allowFirstStep = 1, .fallingSteps = 2, .fraction = 56});
  for (const auto& c : cases) {
    lens() = c.from;
    sharpAt(c.peak);
    EXPECT_EQ(first(oneShot(c.options, c.request), c.start.size()), c.start) << &c - cases;
    EXPECT_NEAR(lens(), c.peak, 3) << &c - cases;
  }
  std::uint8_t positions[256];
  std::uint16_t count;
  driver->GetSearchPosition(positions, count);
  EXPECT_EQ(Path(positions, positions + count), (Path{0, 32, 64, 96, 128, 160, 192, 224, 255}));  // still the host's
}

TEST_F(CAFAFETest, AnAdaptiveSearchEndsAtTheRangesEndForASubjectBeyondIt) {
  const sOneShotOptions adaptive = {.multiFilter = true, .adaptive = true, .direction = true};
  for (const auto& [peak, end] : {std::pair{-20, 0}, {4, 0}, {270, 255}}) {
    for (const int start : {0, 100, 250}) {
      lens() = start;
      sharpAt(peak);
      oneShot(adaptive);
      EXPECT_NEAR(lens(), end, 8) << peak << " from " << start;
    }
  }
}

TEST_F(CAFAFETest, AStepWaitsForItsOwnBlurMeasure) {
  sharpAt(100);
  driver->SingleAF(false);
  const sOneShotOptions options = {.multiFilter = true, .blurM = true};
  oneShotStep(options);
  blur.config.lensPosition = 99;
  driver->ProcessSingleAF(options, meta, AF_DIRECTION_ANY);
  driver->GetMetaData(result, nullptr, false, false);
  EXPECT_EQ(result.targetPosition, 0);
  oneShotStep(options);
  EXPECT_EQ(lens(), 32);
}

TEST_F(CAFAFETest, AFlashSearchStartsAgainOnceWhenTheFaceMoves) {
  sharpAt(100);
  driver->SingleAF(true);
  Path path;
  for (int frame = 0; frame < 6; ++frame) {
    statistics.header.faceAfCentre[0] = frame / 2;
    oneShotStep({});
    path.push_back(lens());
  }
  EXPECT_EQ(path, (Path{0, 32, 0, 32, 64, 96}));
  EXPECT_TRUE(result.restartedOnce);

  // In the dark it can't probe again, and takes the whole range from the beginning.
  constexpr sOneShotOptions kAdaptive = {.multiFilter = true, .adaptive = true, .direction = true};
  lens() = 150;
  driver->SingleAF(true);
  for (int frame = 0; frame < 8; ++frame) oneShotStep(kAdaptive);
  meta.ae.luxMean = 0;
  ++statistics.header.faceAfCentre[0];
  oneShotStep(kAdaptive);
  EXPECT_EQ(lens(), 0);
}

TEST_F(CAFAFETest, PeakTrackingProbesClimbsAndLands) {
  lens() = 100;
  sharpAt(160);
  EXPECT_EQ(track({.speed = 3}), (Path{100, 113, 138, 158, 174, 165, 161, 160}));
  sharpAt(60);
  EXPECT_EQ(first(track({.direction = AF_DIRECTION_UP, .speed = 3}), 4), (Path{160, 173, 160, 135}));
  EXPECT_NEAR(lens(), 60, 2);
  lens() = 250;
  EXPECT_EQ(first(track({.direction = AF_DIRECTION_UP, .speed = 3}), 2), (Path{255, 242}));

  // A subject nearer or farther than the lens can focus is sharpest at an end.
  for (const auto& [peak, end] : {std::pair{300, 255}, {-45, 0}}) {
    sharpAt(peak);
    track({.speed = 3});
    EXPECT_NEAR(lens(), end, 5);
  }

  for (const bool blurMeasure : {false, true}) {
    for (const bool adaptive : {false, true}) {
      for (const int peak : {180, 70}) {
        sharpAt(peak);
        track({.filterBank = true, .adaptive = adaptive, .blurMeasure = blurMeasure});
        EXPECT_NEAR(lens(), peak, 3) << blurMeasure << adaptive;
      }
    }
  }
}

TEST_F(CAFAFETest, AFaceDecidesAlone) {
  statistics.header.faceAfWindowIndex = 1;
  statistics.header.faceAfWindowSize = sFEStatsSize::Of(16, 16);
  background = [](int position) { return 4 * FocusStatistics::sharpness(position, 20); };
  sharpAt(140);
  for (const int start : {10, 200}) {
    for (const auto& [filterBank, adaptive] : {std::pair{false, false}, {true, false}, {true, true}}) {
      lens() = start;
      track({.filterBank = filterBank, .adaptive = adaptive});
      EXPECT_NEAR(lens(), 140, 8) << start << filterBank << adaptive;
    }
    lens() = start;
    oneShot({.multiFilter = true, .adaptive = true, .direction = true});
    EXPECT_NEAR(lens(), 140, 8) << start;
  }
}

TEST_F(CAFAFETest, PeakTrackingReturnsToWhereItSettledOnAFlatCurveOrWhenPanning) {
  sharpAt(90);
  track();
  const int settled = lens();
  curve = [](int) { return 0.5; };
  EXPECT_GT(track().size(), 20u);
  EXPECT_EQ(lens(), settled);
  lens() = 200;
  sharpAt(150);
  track({.abort = true});
  EXPECT_EQ(lens(), settled);
}

TEST_F(CAFAFETest, PhaseDetectionMovesAShareOfTheWayWithinItsLimits) {
  const struct {
    PDAF::Status status;
    float target;
    std::uint16_t minStep, maxStep;
    int next;
  } cases[] = {{PDAF::Status::kTracking, 150.4f, 0, 0, 112},
               {PDAF::Status::kTracking, 150, 20, 0, 120},
               {PDAF::Status::kPending, 20, 0, 7, 93},
               {PDAF::Status::kTracking, 105, 8, 0, 105},
               {PDAF::Status::kLocked, 150, 0, 0, 100}};
  const auto pdaf = std::make_unique<CPDAFResult>();
  for (std::uint32_t i = 0; i < CPDAFResult::kBlendPoints; ++i) pdaf->blendCurve[i] = {20.0f * i, 0.25f};
  score(false);
  for (const auto& c : cases) {
    pdaf->status = c.status;
    pdaf->targetPosition = c.target;
    pdaf->minStep = c.minStep;
    pdaf->maxStep = c.maxStep;
    driver->SetInitialPosition(100);
    driver->UpdatePDAF(*pdaf);
    driver->ProcessPDAF(*pdaf);
    driver->GetPDAFMetaData(result, nullptr);
    EXPECT_EQ(result.targetPosition, c.next) << &c - cases;
  }
  pdaf->smoothing = 3;
  pdaf->targetPosition = 110;
  driver->UpdatePDAF(*pdaf);
  driver->GetPDAFMetaData(result, nullptr);
  EXPECT_EQ(result.pdafFilteredPosition, 140);
}

TEST_F(CAFAFETest, TheLongHistoryIsAllocatedOnce) {
  const std::uint64_t used = heap_space_allocated();
  driver->AllocateAFHistoryBuffers(1);
  EXPECT_EQ(heap_space_allocated(), used);
  driver->AllocateAFHistoryBuffers(0);
  EXPECT_LT(heap_space_allocated(), used - 2'000'000);
  sharpAt(100);
  driver->PeakPredictionEnable(true);
  EXPECT_EQ(first(oneShot({.multiFilter = true, .adaptive = true, .direction = true}), 3), (Path{0, 32, 64}));
  EXPECT_NEAR(lens(), 100, 3);
}

}  // namespace
