/*
 * Keeps the scores of a scan by step and those of the probes by number. The plain window scores
 * live in the object itself; the details per filter, tile and blur measure go to a heap block, and
 * without it they are dropped. The Store functions copy from frame_, which must hold the frame's
 * scores by then. SaveJitterScores and SaveNextScores copy rows that are already stored.
 */
#include "camfirm/drivers/Algorithm/3A/Focus/ScoreHistory.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "camfirm/common/misc/Records.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"

namespace af {
namespace {

// Step and Probe return this when there is no heap block, so that their callers can read zeros
// without a test.
constexpr DetailScores kNoScores = {};

void TilesCopy(const FrameScores& frame, std::uint32_t object, DetailScores& to) {
  const sFilterBankAFTileScores& from = frame.tiles[object];
  // Rows beyond the frame's tile count keep what they held, so storing fewer tiles does not erase
  // the surplus.
  std::memcpy(to.tiles[object].filter, from.filter, frame.tileCount[object] * sizeof from.filter[0]);
}

void BlurCopy(const FrameScores& frame, std::uint32_t object, DetailScores& to) {
  const sBlurMTileScores& from = frame.blur[object];
  std::memcpy(to.blur[object].tile, from.tile, frame.blurTileCount[object] * sizeof from.tile[0]);
  std::ranges::copy(from.mean, to.blur[object].mean);
}

}  // namespace

bool ScoreHistory::Allocate() {
  Clear(true);
  if (!long_) long_ = static_cast<Long*>(_ffwCalloc(1, sizeof(Long)));
  return IsLong();
}

void ScoreHistory::Free() {
  if (long_) _ffwFree(std::exchange(long_, nullptr));
  // ClearWindows reaches through long_ for the steps counted here without testing it, so the count
  // must drop to 0 with the block.
  writtenSteps_ = 0;
}

const DetailScores& ScoreHistory::Step(std::uint32_t step) const { return long_ ? long_->steps[step] : kNoScores; }
const DetailScores& ScoreHistory::Probe(std::uint32_t probe) const { return long_ ? long_->probes[probe] : kNoScores; }

DetailScores& ScoreHistory::StepToWrite(std::uint32_t step) {
  // One past the highest step written: step 5 and then step 2 leave 6. Scores written around this
  // function could escape Clear.
  writtenSteps_ = std::max(writtenSteps_, step + 1);
  return long_->steps[step];
}

void ScoreHistory::Clear(bool all) {
  RecordClear(windows_);
  if (!all) return;
  RecordClear(probeWindows_);
  // Steps from writtenSteps_ on are still zero from _ffwCalloc, so clearing those below it is
  // enough.
  if (!long_) return;
  while (writtenSteps_ > 0) RecordClear(long_->steps[--writtenSteps_]);
  RecordClear(long_->probes);
}

void ScoreHistory::ClearWindows() {
  RecordClear(windows_);
  // Tiles and blur stay, so writtenSteps_ must stay too, for a later Clear.
  for (std::uint32_t step = 0; step < writtenSteps_; ++step) RecordClear(long_->steps[step].windows);
}

void ScoreHistory::ClearFirstSteps(bool tiles) {
  // These are the steps that SaveJitterScores fills. Their blur scores are left to
  // InitScanAfterJitterBlurM.
  for (std::uint32_t step = 0; step < kProbes; ++step) {
    RecordClear(windows_[step]);
    if (!long_) continue;
    RecordClear(long_->steps[step].windows);
    if (tiles) RecordClear(long_->steps[step].tiles);
  }
}

void ScoreHistory::InitScanAfterJitterBlurM() {
  for (std::uint32_t step = 0; long_ && step < kProbes; ++step)
    for (std::uint32_t object = 0; object < kObjects; ++object)
      if (frame_.blurValid[object]) RecordClear(long_->steps[step].blur[object]);
}

void ScoreHistory::StoreWindows(std::uint32_t step, bool filters) {
  std::copy_n(frame_.usedScores, frame_.usedCount, windows_[step]);
  if (filters && long_) StepToWrite(step).windows = frame_.windows;
}

void ScoreHistory::StoreAFScoreHistoryPerObjAtSinglePos(std::uint32_t object, std::uint32_t step) {
  if (long_) TilesCopy(frame_, object, StepToWrite(step));
}

void ScoreHistory::StoreBlurMScoreHistoryPerObjAtSinglePos(std::uint32_t object, std::uint32_t step) {
  if (long_) BlurCopy(frame_, object, StepToWrite(step));
}

void ScoreHistory::StoreTiles(std::uint32_t step) {
  // An object that is off copies no tiles but still counts the step as written.
  for (std::uint32_t object = 0; object < kObjects; ++object) StoreAFScoreHistoryPerObjAtSinglePos(object, step);
}

void ScoreHistory::StoreBlur(std::uint32_t step) {
  for (std::uint32_t object = 0; object < kObjects; ++object)
    if (frame_.blurValid[object]) StoreBlurMScoreHistoryPerObjAtSinglePos(object, step);
}

void ScoreHistory::StoreJitterWindows(std::uint32_t probe) {
  std::copy_n(frame_.usedScores, frame_.usedCount, probeWindows_[probe]);
  // Probes need no count of what was written, since Clear empties them all.
  if (long_) long_->probes[probe].windows = frame_.windows;
}

void ScoreHistory::StoreJitterAFScoreHistoryPerObjAtSinglePos(std::uint32_t object, std::uint32_t probe) {
  if (long_) TilesCopy(frame_, object, long_->probes[probe]);
}

void ScoreHistory::StoreJitterBlurMScoreHistoryPerObjAtSinglePos(std::uint32_t object, std::uint32_t probe) {
  if (long_) BlurCopy(frame_, object, long_->probes[probe]);
}

void ScoreHistory::StoreJitterTiles(std::uint32_t probe) {
  for (std::uint32_t object = 0; object < kObjects; ++object) StoreJitterAFScoreHistoryPerObjAtSinglePos(object, probe);
}

void ScoreHistory::UpdateOneShotJitterBlurMData(std::uint32_t probe) {
  for (std::uint32_t object = 0; object < kObjects; ++object)
    if (frame_.blurValid[object]) StoreJitterBlurMScoreHistoryPerObjAtSinglePos(object, probe);
}

void ScoreHistory::SaveJitterScores(std::uint32_t probe) {
  std::ranges::copy(probeWindows_[probe], windows_[probe]);
  if (long_) StepToWrite(probe) = long_->probes[probe];
}

void ScoreHistory::SaveNextScores(std::uint32_t step) {
  // Reads one step ahead, so step must not be the last one. The source keeps its scores.
  std::ranges::copy(windows_[step + 1], windows_[step]);
  if (long_) StepToWrite(step) = long_->steps[step + 1];
}

}  // namespace af
