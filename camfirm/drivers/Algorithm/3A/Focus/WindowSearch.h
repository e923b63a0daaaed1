#pragma once

#include <cstdint>
#include <span>

#include "camfirm/bases/FocusHostRecords.h"
#include "camfirm/drivers/Algorithm/3A/Focus/FocusCurve.h"
#include "camfirm/drivers/Algorithm/3A/Focus/ScoreHistory.h"

namespace af {

enum eAFTensorBestPosSelectMode : std::uint32_t {
  kSelectBestWindow = 0,
  kSelectPercentile = 1,  // of the peaks whose quality is good enough
  kSelectMedian = 2,
};

// The settings of the searches over the filter bank. Qualities run from 0 to 10000.
struct TensorParameters {
  float qualityThreshold = 1000;
  bool lowerThresholdEnable = false;  // in the dark, a single curve is held to the next threshold instead
  float lowerQualityThreshold = 0;
  eAFTensorBestPosSelectMode selectionMode = kSelectPercentile;
  std::uint16_t lux = 0;
  bool mainFiltersOnly = false;
  std::uint16_t restartThreshold = 5;  // lux from which a one-shot search first probes for its direction
  std::uint16_t qualityPercentile = 0;
  bool fineStepEnable = false;  // the adaptive peak tracker probes with its smallest step
  bool actuatorRunMode = false;
  std::uint8_t blurMeasureMode = 0;  // not 0: the three blur measures never vote together
};

struct MatrixFocusParameters : sAFMatrixModeConfig, TensorParameters {
  std::uint32_t searchPositionCount = 0;
  std::uint8_t searchPositions[kSteps] = {};
  float positionDifferences[kSteps] = {};
};

struct MatrixFocusDebug : sAFMatrixModeDebug {
  enum eKind : std::uint32_t { kMultiWindow, kSingleWindow, kPeakTracking };

  std::int32_t selectedWindow;
  std::uint8_t valid[kWindows];
  eKind searchKind;
  std::uint64_t qualities[kFilters][kWindows];
  std::uint32_t bestFilters[kWindows];
  std::uint8_t earlyOutVerdicts[kFilters];
  std::uint8_t earlyOutCounts[kFilters];
  std::uint64_t earlyOutNeed[kFilters];
  double blurQualities[kMeasures][kWindows];
  std::uint8_t blurEarlyOutVerdicts[2];
  std::uint8_t blurEarlyOutCounts[2];
  double blurEarlyOutNeed[2];
};

// The measurements of a scan, and the circumstances that the searches take into account.
struct Scan {
  const ScoreHistory& history;
  const FrameScores& frame;  // tells how many windows and tiles there are
  Positions positions;
  const std::uint8_t* weights;  // of kWindows windows; tile t takes weight t
  bool edgeReject = false;      // a peak at the first or last position does not count
  bool flash = false;
  bool singleWindow = false;
};

// Turns the curves of a scan into one lens position.
//
// The matrix search finds the peak of each window that has enough contrast, and returns a weighted percentile of these
// peaks; the default of 75 prefers the nearer subjects. The tensor searches have a curve for each filter of the bank.
// For each window or tile they take the filter with the clearest peak, rank the windows by the quality of that peak,
// and return a percentile of the best windows' peaks. A result outside 1 to 255 is none.
class WindowSearch {
 public:
  static constexpr std::int32_t kNone = -1;

  std::uint16_t matrixFocusLensPosition(const Scan& scan);
  // Searches the mean of the windows' first statistics word, without the largest one.
  std::uint16_t brovixFocusLensPosition(const Scan& scan);
  std::uint16_t tensorFocusLensPosition(const Scan& scan);
  std::uint16_t tensorFocusLensPositionAFTiles(std::uint32_t object, const Scan& scan);
  std::uint16_t tensorFocusLensPositionBlurM(std::uint32_t object, const Scan& scan);
  // These search the curves of the whole frame, which have a Scores for each position.
  std::uint16_t tensorSingleWinFocusLensPos(const Scores* curves, const Scan& scan);
  std::uint16_t tensorSingleWinFocusLensPosPeakTracking(const Scores* curves, const Scan& scan);

  // Tell whether enough of the windows' weight has passed its peak for the scan to stop.
  bool matrixFocusEarlyOut(const Scan& scan);
  bool tensorFocusEarlyOut(const Scan& scan);
  bool tensorBlurMSharpnessEarlyOut(std::uint32_t object, const Scan& scan);

  MatrixFocusParameters params;
  MatrixFocusDebug debug = {};
  std::int32_t selectedWindow = kNone;  // the one that decided the last search
  std::int16_t defaultOverride = kNone;
  bool fellBack = false;  // the last result is a default, or is not to be trusted
  bool hasPeak = false;   // the clearest curve of the last tensor search rises on both sides to its peak

 private:
  struct Candidate {
    std::uint32_t window;
    std::uint32_t filter;
    int peak;
    double quality;
  };
  using Candidates = std::span<Candidate>;

  template <typename Score>
  std::span<std::uint64_t> Gather(const Scan& scan, Score score);
  template <typename Score>
  Candidate Rate(std::uint32_t window, std::uint32_t filters, bool mainOnly, const Scan& scan, Score score);
  template <typename Score>
  std::uint16_t TensorSearch(std::uint32_t windows, std::uint32_t filters, const Scan& scan, Score score);
  std::uint16_t SingleSearch(const Scores* curves, bool mainOnly, const Scan& scan);
  Candidate RateBlurTile(std::uint32_t object, std::uint32_t tile, const Scan& scan, int* peaks);
  double PeakPercentile(std::span<int> peaks, int lowest, double percent);
  double PeakPercentile(Candidates candidates, int lowest, double percent);
  std::uint16_t AllMeasuresVote(std::span<int> peaks);
  std::uint16_t DefaultPosition() const;
  bool IsValidQuality(double quality) const;
  void CandidatesReport(Candidates candidates, const Scan& scan);
  template <typename Score>
  void CurvesReport(std::uint32_t windows, const Scan& scan, Score score);

  // Work areas, which are too large for the task's stack.
  std::uint64_t curve_[kSteps];
  double blurCurve_[kSteps];
};

}  // namespace af
