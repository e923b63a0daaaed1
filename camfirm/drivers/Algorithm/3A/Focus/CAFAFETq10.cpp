/*
 * Turns the raw focus statistics of a frame into scores for windows, object tiles and blur tiles.
 * ComputeWeightedAFScore drives the work: it handles the tiles, then scores each used window by
 * its filters or, without new statistics, by its gradients, and blends the windows into a weighted
 * mean. Results collect in frame_, where used windows are packed in ascending order, and copies go
 * to the host's sections if present. Scoring by filters also leaves channel weights for each
 * window, which LumaWeightsUpdate averages into the sensor's luma conversion, so it has to run
 * after the window loop.
 */
#include "camfirm/drivers/Algorithm/3A/Focus/CAFAFETq10.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/bases/FocusDebugSections.h"
#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/Records.h"
#include "camfirm/service/CTuningParamService.h"

using namespace af;

namespace {

using Wide = unsigned __int128;

// Areas in pixels are divided by this to get cells, and counters of cells are multiplied by it to
// get pixels.
constexpr std::uint32_t kPixelsPerCell = 4;
// A window whose last counter covers a smaller percentage of its cells than this is marked for
// normalising by brightness.
constexpr float kUnclippedPercent = 96;
// Luma weights are stored in fixed point, with 16384 for 1.0, so a weight of 0.25 becomes 4096.
constexpr float kUnityLumaWeight = 16384, kLumaWeightMax = 65535;

// Limits the value to the largest 64-bit number instead of letting it wrap, so a huge score still
// compares as huge.
std::uint64_t Narrow(Wide value) { return static_cast<std::uint64_t>(std::min<Wide>(value, ~std::uint64_t{0})); }

// The shift keeps fractional bits through the integer division, and 128 bits leave room for it.
// For a luma filter, a sum of 1000 over a divisor of 500 gives 2 * 2^21 = 4194304. The other
// filters are scaled 128 times higher. A divisor of zero gives a score of zero.
std::uint64_t FilterScore(std::uint32_t filter, std::uint64_t sum, Wide divisor) {
  return divisor ? Narrow((Wide{sum} << (filter < kLumaFilters ? 21 : 28)) / divisor) : 0;
}

// Accumulates in 128 bits, since a 64-bit score times a 32-bit weight needs up to 96. Scores of
// 100 with weight 1 and 200 with weight 3 give 700 / 4 = 175; fractions are dropped.
class WeightedMean {
 public:
  void Add(const Scores& scores, std::uint32_t weight) {
    weighted_ += Wide{scores.weighted} * weight;
    for (std::uint32_t filter = 0; filter < kFilters; ++filter) filter_[filter] += Wide{scores.filter[filter]} * weight;
    total_ += weight;
  }
  Scores Get() const {
    // With no windows added, or all weights zero, the mean is zero rather than a division by zero.
    if (total_ == 0) return {};
    Scores mean = {Narrow(weighted_ / total_), {}};
    for (std::uint32_t filter = 0; filter < kFilters; ++filter) mean.filter[filter] = Narrow(filter_[filter] / total_);
    return mean;
  }

 private:
  Wide weighted_ = 0;
  Wide filter_[kFilters] = {};
  std::uint32_t total_ = 0;
};

}  // namespace

void CAFAFETq10::ComputeWeightedAFScore(const sAFHostSections& host, const sMetaData& meta, bool newStats, bool afTiles,
                                        bool blurM) {
  if (newStats && afTiles) ProcessAFTileStats();
  if (newStats && blurM) ProcessBlurMTileStats();

  WeightedMean whole;
  // These keep their zero scores if no window in use matches them in this frame.
  frame_.designated = frame_.slave = frame_.single = {};
  frame_.usedCount = 0;
  RecordClear(frame_.usedScores);
  RecordClear(frame_.windows);
  for (std::uint32_t window = 0; window < kWindows; ++window) {
    frame_.used[window] = stats_->afWindowSize[window].Word() != 0;
    Scores scores = {};
    if (frame_.used[window]) {
      // FilterBankScores writes its words at row usedCount, so it must run before the count
      // advances below.
      scores = newStats ? FilterBankScores(window) : GradientScore(window);
      if (window == special_.single) frame_.singlePlace = frame_.usedCount;
      std::ranges::copy(scores.filter, frame_.windows.filter[frame_.usedCount]);
      frame_.usedScores[frame_.usedCount++] = scores.weighted;
      // A single window of weight zero doesn't count, and leaves frame_.single at zero.
      if (special_.hasSingle && window == special_.single && weights_[window] != 0) frame_.single = scores;
      if (static_cast<std::int32_t>(window) == slaveWindow_) frame_.slave = scores;
      // The exchange empties `scores`, so the designated window stays out of the mean and is
      // reported to the host as zero. Its real score is already in usedScores and the packed
      // filter rows.
      if (window == special_.designated)
        frame_.designated = std::exchange(scores, {});
      else
        whole.Add(scores, weights_[window]);
    }

    // Reached for unused windows too, which overwrites their host entries with zero.
    if (!host.af) continue;
    host.af->windowScores[window] = scores.weighted;
    if (newStats) host.af->filter9Scores[window] = scores.filter[kFilters - 1];
    for (std::uint32_t filter = 0; newStats && host.cbafDebug && filter < kFilters; ++filter)
      host.cbafDebug->filterValues[filter][window] = scores.filter[filter];
  }
  frame_.whole = whole.Get();
  ScoresFinish(host.af);
  if (newStats) LumaWeightsUpdate(host, meta);
}

// Gives gradient per pixel, times 4096 and then divided by 256, so 16 times in all: a sum of 1000
// over 100 pixels gives 40960, then 160. The filter scores stay zero.
Scores CAFAFETq10::GradientScore(std::uint32_t window) const {
  const WindowSums sums(windowStats_[window]);
  const sFEStatsSize size = stats_->afWindowSize[window];
  // Where the window's mask bit is set, just the pixels counted for luma make up the divisor;
  // otherwise the whole area does.
  const std::uint64_t pixels = stats_->afExtCMask >> window & 1
                                   ? std::uint64_t{kPixelsPerCell} * sums.Counter(WindowSums::kLumaCounter)
                                   : std::uint64_t{size.height} * size.width;
  return {pixels ? Narrow(Wide{sums.Gradients()} * 4096 / pixels >> 8) : 0, {}};
}

// The window is the next of those in use.
Scores CAFAFETq10::FilterBankScores(std::uint32_t window) {
  const WindowSums sums(windowStats_[window]);
  const sFEStatsSize size = stats_->afWindowSize[window];
  // A window of 64 by 48 pixels has 3072 / 4 = 768 cells.
  const std::uint64_t cells = std::uint64_t{size.height} * size.width / kPixelsPerCell;

  float(&valid)[WindowSums::kCounters] = validPercent_[window];
  for (std::uint32_t i = 0; i < std::size(valid); ++i)
    valid[i] = stats_->afExtCMask >> window & 1 ? Quotient<float>(sums.Counter(i), cells) * 100 : 100;
  // Decided before the one-shot takes its first step and then kept, so that all steps of a scan
  // are scored by the same rule and stay comparable.
  if (oneShot_.nextStep <= 0) normalised_[window] = valid[std::size(valid) - 1] < kUnclippedPercent;

  Scores scores;
  for (std::uint32_t filter = 0; filter < kFilters; ++filter) {
    // Luma filters are measured against the luma sum, and each remaining filter against the
    // channel that it belongs to.
    const Wide brightness = sums.Channel(filter < kLumaFilters ? WindowSums::kLuma : filter - kLumaFilters);
    const bool normalises = oneShot_.flash && normalised_[window] && cells != 0;
    // When normalising, the divisor grows with the square of the brightness: a sum of 2000 over
    // 100 cells gives 4000000 / 100 + 1 = 40001. The 1 keeps it above zero in a black window.
    scores.filter[filter] =
        FilterScore(filter, sums.Filter(filter), normalises ? brightness * brightness / cells + 1 : cells);
  }
  scores.weighted = scores.filter[kMainFilters[0]];
  ChannelsMeasure(window, cells);
  for (std::uint32_t i = 0; i < kWindowWords; ++i) frame_.windows.words[frame_.usedCount][i] = sums.Word(i);
  return scores;
}

// Weights each channel by the square of its ratio of mean to deviation, relative to that of channel 1.
void CAFAFETq10::ChannelsMeasure(std::uint32_t window, std::uint64_t cells) {
  const WindowSums sums(windowStats_[window]);
  double ratio[kChannelMeans];
  for (std::uint32_t channel = 0; channel < kChannelMeans; ++channel) {
    const double mean = Quotient<double>(sums.Channel(channel), cells);
    // The deviation is the root of the mean square less the squared mean. A flat channel divides
    // by zero, and the infinity or NaN that follows yields weights that LumaWeightsUpdate rejects.
    ratio[channel] = mean / std::sqrt(Quotient<double>(sums.ChannelSquares(channel), cells) - mean * mean);
    channelMeans_[channel][window] = static_cast<float>(mean);
  }
  const auto squared = [&](std::uint32_t channel) { return ratio[channel] / ratio[1] * (ratio[channel] / ratio[1]); };
  // Each group of three weights adds up to 1: the first is for channels 1, 0 and 2, the second for
  // 1, 3 and 2. If the squares for channels 0 and 2 are 2 and 1, then a is 1/4 and the first group
  // is 0.25, 0.5, 0.25.
  const double a = 1 / (squared(0) + 1 + squared(2)), b = 1 / (squared(2) + squared(3) + 1);
  const double weights[] = {a, squared(0) * a, squared(2) * a, b, squared(3) * b, squared(2) * b};
  std::ranges::copy(weights, channelWeights_[window]);
}

void CAFAFETq10::LumaWeightsUpdate(const sAFHostSections& host, const sMetaData& meta) {
  const CTuningParamService* service = CTuningParamService::instance;
  CSensorTuningParam* tuning = service ? service->TuningParamsByID(meta.sensorId) : nullptr;
  if (!tuning) return;

  float sums[kChannelWeights] = {};
  std::uint32_t windows = 0;
  for (std::uint32_t window = 0; window < kWindows; ++window) {
    // NaN fails both comparisons, so it is rejected along with zero and infinity. One bad weight
    // excludes the whole window from the average.
    const auto isSound = [](float weight) { return weight > 0 && weight <= kLumaWeightMax; };
    if (!frame_.used[window] || !std::ranges::all_of(channelWeights_[window], isSound)) continue;
    for (std::uint32_t i = 0; i < kChannelWeights; ++i) sums[i] += channelWeights_[window][i];
    ++windows;
  }
  std::int16_t luma[3];
  for (std::uint32_t i = 0; i < std::size(luma); ++i) {
    // Entries i and i + 3 are the matching places of the two groups, so each luma weight is the
    // mean of both.
    const float mean = (Quotient<float>(sums[i], windows) + Quotient<float>(sums[i + 3], windows)) / 2;
    luma[i] = static_cast<std::int16_t>(RoundAway<std::uint16_t>(mean * kUnityLumaWeight));
  }
  // One zero weight replaces all three with the configured ones, so that measured and configured
  // weights are never mixed.
  if (std::ranges::count(luma, 0) != 0) std::ranges::copy(tuning->GetAfStatsConfig()->bayerToLuma, luma);
  // The tuning is updated even when the host has no debug section; the copies below are for
  // reporting.
  tuning->SetAfStatsConfigBayer2YCoeff(&luma[0], &luma[1], &luma[2]);

  if (!host.af || !host.cbafDebug) return;
  std::ranges::copy(luma, host.cbafDebug->bayerToLuma);
  host.cbafDebug->channelWeights = channelWeights_;
  host.cbafDebug->channelMeans = channelMeans_;
  host.cbafDebug->validPercent = validPercent_;
}

// Tiles

void CAFAFETq10::ProcessAFTileStats() {
  for (std::uint32_t object = 0; object < kObjects; ++object) {
    // Zeroed first so that an object without a valid region has no tiles, rather than those of an
    // earlier frame.
    frame_.tileCount[object] = 0;
    if (stats_->denseRoiValid[object] == 1) GetObjAFTileScore(object);
  }
}

// Columns and rows count from 1. Returns null for a cell outside the statistics.
const std::uint32_t* CAFAFETq10::DenseCell(std::uint32_t column, std::uint32_t row) const {
  const std::int64_t columns = Quotient(std::int64_t{stats_->denseX1} - stats_->denseX0, stats_->denseTileWidth);
  // The signed 128-bit type lets a row of 0 go negative instead of wrapping. With 10 columns,
  // column 3 of row 2 is cell 12, and column 3 of row 0 is cell -8, which gives null.
  const __int128 cell = column + (__int128{row} - 1) * columns - 1;
  if (!tileStats_ || cell < 0 || cell >= stats_->denseAfSize / kFEStatsDenseTileBytes) return nullptr;
  return reinterpret_cast<const std::uint32_t*>(tileStats_ + static_cast<std::size_t>(cell) * kFEStatsDenseTileBytes);
}

// The dense grid holds integral sums, so the sum over a tile follows from the cells at its four corners.
void CAFAFETq10::GetObjAFTileScore(std::uint32_t object) {
  // Maps each filter to the place of its sum within a cell: filter 0 reads sum 4, and filter 6
  // reads sum 0.
  constexpr std::uint32_t kSum[kFilters] = {4, 5, 8, 9, 10, 11, 0, 1, 2, 3};
  const _FE_3A_Stats_Tq11& s = *stats_;
  frame_.tileCount[object] = std::min(s.roiSubCount[object], kTiles);
  for (std::uint32_t tile = 0; tile < frame_.tileCount[object]; ++tile) {
    // The order matters below: the first two corners are added and the last two subtracted.
    const std::uint32_t* corners[] = {DenseCell(s.subTopLeftCol[object][tile], s.subTopLeftRow[object][tile]),
                                      DenseCell(s.subBottomRightCol[object][tile], s.subBottomRightRow[object][tile]),
                                      DenseCell(s.subTopRightCol[object][tile], s.subTopRightRow[object][tile]),
                                      DenseCell(s.subBottomLeftCol[object][tile], s.subBottomLeftRow[object][tile])};
    const std::uint64_t cells = std::uint64_t{s.subWidth[object][tile]} * s.subHeight[object][tile] / kPixelsPerCell;
    for (std::uint32_t filter = 0; filter < kFilters; ++filter) {
      // A corner outside the statistics counts as zero. With sums of 10 and 100 at the added
      // corners and 30 and 40 at the others, the tile's sum is 40.
      const auto at = [&](int corner) { return corners[corner] ? WideSum(corners[corner], kSum[filter]) : 0; };
      frame_.tiles[object].filter[tile][filter] = FilterScore(filter, at(0) + at(1) - at(2) - at(3), cells);
    }
  }
}

void CAFAFETq10::ProcessBlurMTileStats() {
  // The level is checked here because it indexes roiSets, both in the loop below and in
  // GetObjBlurMTileScore, which relies on this check.
  const bool usable = blurResult_ && blurResult_->config.useLevel < kBlurMLevels;
  for (std::uint32_t object = 0; object < kObjects; ++object) {
    frame_.blurValid[object] = usable && blurResult_->config.roiSets[blurResult_->config.useLevel].enable[object] == 1;
    frame_.blurTileCount[object] = 0;
    if (frame_.blurValid[object]) GetObjBlurMTileScore(object);
  }
}

void CAFAFETq10::GetObjBlurMTileScore(std::uint32_t object) {
  const sBlurMRoiSet& grid = blurResult_->config.roiSets[blurResult_->config.useLevel];
  // The count is limited to kTiles, which bounds the writes to the tile rows.
  const std::uint32_t tiles = std::min(Saturate<std::uint32_t>(grid.tilesX[object] * grid.tilesY[object]), kTiles);
  sBlurMTileScores& scores = frame_.blur[object];
  frame_.blurTileCount[object] = tiles;
  std::ranges::fill(scores.mean, 0);
  for (std::uint32_t tile = 0; tile < tiles; ++tile) {
    // A tile record holds the values of all objects side by side, so the object picks the element
    // and not the record.
    const sBlurMTile& in = blurResult_->tiles[tile];
    const double values[] = {in.sharpnessL1[object], in.sharpnessL2[object], in.blurConf[object],
                             in.blurExtent[object]};
    for (std::uint32_t measure = 0; measure < kMeasures; ++measure)
      scores.mean[measure] += scores.tile[tile][measure] = values[measure];
  }
  // The sums become means over the tiles counted: values of 1, 2, 3 and 6 give 3.
  for (double& mean : scores.mean) mean = Quotient<double>(mean, tiles);
}
