#pragma once

#include <cstdint>

#include "camfirm/drivers/Algorithm/3A/Focus/FocusScores.h"

namespace af {

// The scores of each window and tile at each step of a scan, and at each of the probes before it. Only the windows'
// plain scores are always kept. The rest, the long history, takes 2.3 MB of the heap: until it is allocated, it reads
// as zeros and ignores what is stored. Steps are below kSteps, and probes below kProbes.
class ScoreHistory {
 public:
  explicit ScoreHistory(const FrameScores& frame) : frame_(frame) {}
  ~ScoreHistory() { Free(); }
  ScoreHistory(const ScoreHistory&) = delete;
  ScoreHistory& operator=(const ScoreHistory&) = delete;

  // Keeps and clears a long history that exists. Returns false if the heap is exhausted.
  bool Allocate();
  void Free();
  bool IsLong() const { return long_ != nullptr; }

  std::uint64_t Window(std::uint32_t step, std::uint32_t window) const { return windows_[step][window]; }
  const DetailScores& Step(std::uint32_t step) const;
  const DetailScores& Probe(std::uint32_t probe) const;

  // Without `all`, these leave the long history alone.
  void Clear(bool all);
  void ClearWindows();
  void ClearFirstSteps(bool tiles);  // those that the probes filled
  void InitScanAfterJitterBlurM();   // the same for the blur measure

  // Store the frame's scores at a step.
  void StoreWindows(std::uint32_t step, bool filters);
  void StoreAFScoreHistoryPerObjAtSinglePos(std::uint32_t object, std::uint32_t step);
  void StoreBlurMScoreHistoryPerObjAtSinglePos(std::uint32_t object, std::uint32_t step);
  void StoreTiles(std::uint32_t step);  // of every object that is on, like the next
  void StoreBlur(std::uint32_t step);

  // Store them at a probe.
  void StoreJitterWindows(std::uint32_t probe);
  void StoreJitterAFScoreHistoryPerObjAtSinglePos(std::uint32_t object, std::uint32_t probe);
  void StoreJitterBlurMScoreHistoryPerObjAtSinglePos(std::uint32_t object, std::uint32_t probe);
  void StoreJitterTiles(std::uint32_t probe);
  void UpdateOneShotJitterBlurMData(std::uint32_t probe);

  void SaveJitterScores(std::uint32_t probe);  // the probe becomes the step of the same number
  void SaveNextScores(std::uint32_t step);     // the step takes the scores of the one after it

 private:
  struct Long {
    DetailScores steps[kSteps];
    DetailScores probes[kProbes];
  };

  DetailScores& StepToWrite(std::uint32_t step);

  const FrameScores& frame_;
  std::uint64_t windows_[kSteps][kWindows] = {};
  std::uint64_t probeWindows_[kProbes][kWindows] = {};
  Long* long_ = nullptr;
  std::uint32_t writtenSteps_ = 0;  // the long history is zero from here on, which spares clearing all of it
};

}  // namespace af
