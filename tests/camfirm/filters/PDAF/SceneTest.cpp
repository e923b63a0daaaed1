/*
 * Follows a focus decision through its stages: an area is split into tiles and chunks, faces and
 * taps choose the area, the scene condenses tile results into one estimate, and the controller
 * turns estimates into lens targets, locks or sweeps. Each stage is driven directly with made-up
 * results, so no image data is involved. Scene and controller keep state from call to call, so the
 * order of the steps within a test matters.
 */
#include <gtest/gtest.h>

#include <memory>
#include <vector>

#include "camfirm/filters/PDAF/Controller.h"
#include "camfirm/filters/PDAF/Debug.h"

namespace PDAF {
namespace {

const Sensor kSensor = {SensorDescr::Get(GXD_IMX405_2x1HHC)};
// It must stay below kSensor, since globals of one file are initialized in the order of their
// declaration.
const FocusTuning& kTuning = kSensor.descr->tuning;
constexpr Rect kClip = {0, 0, 4000, 3000};

TEST(PDAFTilingTest, TilesGrowUntilTheyFitAndChunksOverlap) {
  Tiling tiling;
  ASSERT_FALSE(GetTiling(kSensor, kClip, {98, 94, 2560, 1920}, 128, tiling));
  // 12 * 9 = 108 tiles stay within the limit of 128.
  EXPECT_EQ(tiling.tiles, (Vector2{12, 9}));
  EXPECT_EQ(tiling.tileSize, (Vector2{216, 216}));
  // True reports failure: this area begins to the right of the clip, which is 4000 wide.
  EXPECT_TRUE(GetTiling(kSensor, kClip, {4100, 0, 100, 100}, 128, tiling));
  int cursor = 0;
  // 40 tiles in 8 rows make chunks of 5 columns. They advance by 3, so that a column lost at an
  // inner edge is inside the neighbouring chunk. The last start is held at 12 - 5 = 7, then the
  // cursor wraps.
  for (const int first : {0, 3, 6, 7, 0})
    EXPECT_EQ(GetNextChunk(kTuning.engine, {12, 8}, 40, cursor), (Rect{first, 0, 5, 8}));
}

TEST(PDAFRoiTest, AFaceCountsAtOnceInPhotosAndATapWins) {
  ROIManager rois;
  const ROIManager::Roi faces[] = {{HUMAN_FACE, {1800, 1000, 200, 200}, 1, true},
                                   {HUMAN_FACE, {1000, 1000, 400, 400}, 1, true}};
  ROIManager::Roi out[3];
  Rect cover;
  const auto look = [&] {
    rois.setObjects(2, faces);
    rois.applyObjectSizeConstraint(kTuning);
    return rois.get(kTuning, 0, kClip, 3, out, cover);
  };
  ASSERT_EQ(look(), 1);
  // Only the larger face is covered, with 256 added on every side: 1000 - 256 = 744 and 400 + 512
  // = 912.
  EXPECT_EQ(cover, (Rect{744, 744, 912, 912}));

  rois.intent = VIDEO;
  // Four video frames still give the area around the clip's centre, 1488 + 512 = 2000 and 1116 +
  // 384 = 1500. The fifth gives the face.
  for (int frame = 0; frame < 4; ++frame) look();
  EXPECT_EQ(out[0].rect, (Rect{1488, 1116, 1024, 768}));
  look();
  EXPECT_EQ(out[0].type, HUMAN_FACE);

  rois.userRoi.rect = {3900, 100, 400, 400};
  ASSERT_EQ(look(), 1);
  // The tapped area is cut at the clip's right edge, which leaves 4000 - 3900 = 100 columns.
  EXPECT_EQ(out[0].rect, (Rect{3900, 100, 100, 400}));
}

TEST(PDAFSceneTest, TheNearerSubjectWinsAndFollowsTheLens) {
  const auto scene = std::make_unique<Scene>();
  const auto update = std::make_unique<Update>();
  const ROIManager rois;
  Rect cover;
  scene->setRegions(kSensor, PHOTO, 0, kClip, rois, cover);
  const Tiling& tiling = scene->getNextRegionToUpdate(kClip)->tiling;
  FrameInfo frame = {};
  frame.lux = 500;
  frame.focusPos = 100;
  update->Begin(0, tiling, {0, 0, tiling.tiles.x, tiling.tiles.y}, frame);
  // Two subjects alternate from tile to tile. The estimate has to choose the one at 40 and not
  // their mean of 10.
  for (int i = 0; i < tiling.Count(); ++i)
    update->context.output.tiles[i].results[0] = {100, 5000, i % 2 ? 40.0f : -20.0f,
                                                  -1,  0,    PixelEngine::Result::kValid};
  // A value that isn't a number and an absurdly large one must both be left out, hence the two
  // tiles missing from validTiles.
  update->context.output.tiles[0].results[0].defocus = NAN;
  update->context.output.tiles[2].results[0].defocus = 1e30f;
  scene->update(kTuning, PHOTO, *update, false, false);
  const SceneDefocus& estimate = scene->chains[Scene::kMain].defocus;
  EXPECT_NEAR(estimate.defocus, 40, 3);
  EXPECT_EQ(estimate.validTiles, tiling.Count() - 2);

  frame.focusPos = 124;
  // The empty chunk brings no new results, so the estimate changes with the lens alone: 40 - (124
  // - 100) = 16.
  update->Begin(0, tiling, {}, frame);
  scene->update(kTuning, PHOTO, *update, false, false);
  EXPECT_NEAR(estimate.defocus, 16, 3);
  const float before = estimate.defocus;
  frame.focusPos = 134;
  update->Begin(0, tiling, {}, frame);
  scene->update(kTuning, PHOTO, *update, false, true);
  EXPECT_EQ(estimate.defocus, before - 10) << "an ignored update keeps the subject's place";

  const auto debug = std::make_unique<Debug::Metadata>();
  const Controller controller;
  const Output output;
  // One save more than the history holds: the index wraps to 0 and the count stays at 288.
  for (int i = 0; i < 289; ++i) debug->Save({kSensor, rois, *scene, controller, output});
  EXPECT_EQ(debug->historyIndex, 0);
  EXPECT_EQ(debug->historyCount, 288);
  EXPECT_EQ(debug->flow[180], std::lround(4 * estimate.defocus));
  EXPECT_EQ(debug->flow[956 + 10] & 63, tiling.tiles.x);
  Trace::Channel trace;
  trace.Set({kSensor, rois, *scene, controller, output}, Scene::kMain);
  EXPECT_EQ(trace.length, 992u + 8 * tiling.Count());
}

struct PDAFControllerTest : testing::Test {
  // Plays one frame with the lens held at 100, so the targets are relative to that. The clock
  // advances by 33 with each call.
  Output Step(int confidence, float defocus, float correction = 0) {
    frame.focusPos = 100;
    return controller.run(kTuning, false, PHOTO, frame, {DEFAULT, 50, 40, confidence, 70, defocus},
                          {DEFAULT, 50, 40, 9000, 70, correction, 0, true}, 50, now += 33);
  }
  void Lock() { controller.focusNow(now, {.focusingMode = LOCK_WHEN_DONE, .timeLimit = 1000, .minScanCoverage = 100}); }

  Controller controller;
  FrameInfo frame = {};
  std::uint64_t now = 1000;
};

TEST_F(PDAFControllerTest, WeakDataDoesNotInterruptAContrastSearch) {
  EXPECT_EQ(Step(15000, 12.5).targetPos, 112.5);
  frame.focusMethod = CBAF_ONESHOT;
  // The same confidence that was enough for tracking counts as no data while a contrast search
  // runs; 25000 is enough in both cases.
  EXPECT_EQ(Step(15000, 12.5).status, Status::kNoData);
  EXPECT_EQ(Step(25000, 12.5).status, Status::kTracking);
}

TEST_F(PDAFControllerTest, ALockScansAndThenWaitsForStableFocusOrHandsOver) {
  using enum Status;
  Lock();
  for (const Status expected : {kPending, kPending, kTracking, kTracking, kLocked})
    EXPECT_EQ(Step(50000, 0.5).status, expected);
  // A finished lock holds even when the defocus jumps to 30.
  EXPECT_EQ(Step(50000, 30).status, kLocked);

  Lock();
  // Without usable data the lock asks for a contrast search on the third frame, and stops asking
  // once one is running.
  for (const bool handsOver : {false, false, true}) EXPECT_EQ(Step(0, 0).forcedTrigger, handsOver);
  frame.focusMethod = CBAF_ONESHOT;
  EXPECT_FALSE(Step(0, 0).forcedTrigger);
}

TEST_F(PDAFControllerTest, ACorrelationThatSettlesElsewhereAsksForASweep) {
  for (int i = 0; i < 6; ++i) EXPECT_TRUE(Step(0, 0).muteFocusHint);
  // The correction has to persist: five frames of it change nothing, and the sixth starts the
  // sweep.
  for (int i = 0; i < 5; ++i) EXPECT_EQ(Step(0, 0, -40).searchCount, 0);
  const Output output = Step(0, 0, -40);
  EXPECT_TRUE(output.forcedTrigger);
  // The sweep starts at the lens position and goes the way the correction points, in steps of 20
  // down to 0.
  EXPECT_EQ(std::vector<int>(output.searchPositions, output.searchPositions + output.searchCount),
            std::vector({100, 80, 60, 40, 20, 0}));
}

}  // namespace
}  // namespace PDAF
