/*
 * Divides a rectangle of the sensor into a grid of tiles, keeps the latest results of each tile
 * and finds the part nearest to focus. set builds the tiling and enables tiles; getNextChunk hands
 * out strips of columns, and update merges the results of a strip, without the margins at its
 * inner edges, before it renews the summary. applyDefocus corrects stored results for a lens move,
 * and findMostInFocus ranks the tiles by them. Tiles are stored row by row, so an index has a
 * meaning only with the current tiling.
 */
#include "camfirm/filters/PDAF/Region.h"

#include <algorithm>
#include <cmath>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/PDAF/Rects.h"

namespace PDAF {
namespace {

using PixelEngine::kTilesMax;
using PixelEngine::Result;

constexpr float kDefocusMax = 1000;  // lens positions: four times the range

int CeilingOf(int dividend, int divisor) { return Quotient(dividend + divisor - 1, divisor); }

// A narrow last tile is shared out among the others.
int TileCells(int cells, int tile, int step) {
  constexpr int kNarrowestPixels = 64;
  const int count = CeilingOf(cells, tile), rest = cells % std::min(tile, cells);
  // With tiles of 10, 21 cells leave 1; at a step of 4 that is 4 pixels, so tiles of 11 cells are
  // used, and two replace three.
  return rest && rest * step < kNarrowestPixels && count >= 2 ? CeilingOf(cells, count - 1) : std::min(tile, cells);
}

int OverlapMargin(int blockSize0, int blockSize1, int aggregationSize) {
  return std::min(std::max({1, blockSize0, blockSize1, (aggregationSize + 1) / 2}) - 1, kTilesMax);
}

Rect ChunkCut(const FocusTuning::Engine& engine, const Vector2& tiles, int columns, int& cursor) {
  // Neighbouring chunks both lose the margin at their shared edge, so they overlap by twice that,
  // and no tile falls between the parts kept. With 20 tiles, 10 columns and a margin of 2, chunks
  // start at 0, 6 and 10 and keep tiles 0 to 7, 8 to 13 and 12 to 19.
  const int overlap = 2 * OverlapMargin(engine.blockSize0, engine.blockSize1, engine.aggregationSize);
  columns = Clamp(columns, overlap + 1, tiles.x);
  const int start = Clamp(cursor, 0, tiles.x - columns);
  cursor = start + columns < tiles.x ? start + columns - overlap : 0;
  return {start, 0, columns, tiles.y};
}

// Returns how many tiles the active window leaves out at each end of an axis.
int InactiveTiles(RoiType type, int tiles, int tileSize, int maxSize) {
  constexpr int kLeastToTrim = 5;
  if (ClassOf(type) == kClassTap) return tiles >= kLeastToTrim;
  int trimmed = 0;
  // Drops a pair of tiles at a time: 12 tiles of 100 against a maximum of 900 go to 10 and then 8,
  // so two are left out at each end. An object's region isn't trimmed.
  for (; ClassOf(type) == kClassDefault && maxSize && tiles >= kLeastToTrim && tiles * tileSize > maxSize; tiles -= 2)
    ++trimmed;
  return trimmed;
}

// A tile of low confidence must be closer to focus to score as well.
float FocusScoreOf(const Result& result) {
  constexpr std::uint32_t kLevels[] = {500, 1000, 5000, 10000, 50000, 100000};
  // Levels run from 1 to 7, and a lower score is better. A confidence of 20000 passes four
  // thresholds, for level 5 and a factor of sqrt(3); below 500 the factor is sqrt(7).
  const int level = 1 + (std::ranges::upper_bound(kLevels, result.confidence) - kLevels);
  return std::abs(result.defocus) * std::sqrt(8.0f - level);
}

struct Sums {
  std::uint64_t count = 0, confidence = 0;
  float moment = 0;
};

Sums SumsOf(std::span<const Region::Tile> tiles) {
  Sums sums;
  for (const Region::Tile& tile : tiles) {
    if (!tile.Main().IsValid()) continue;
    sums.count += tile.Main().count;
    sums.confidence += tile.Main().confidence;
    sums.moment += tile.Main().confidence * tile.Main().defocus;
  }
  return sums;
}

}  // namespace

// Returns true if there is nothing to tile; `tiling` then has no tiles and a tile size of 0, by
// which a caller mustn't divide.
bool GetTiling(const Sensor& sensor, const Rect& clip, const Rect& roi, int maxTiles, Tiling& tiling) {
  const Grid& grid = sensor.descr->focusGrid;
  const Rect area = Intersection(
      {roi.x - grid.stepX / 2, roi.y - grid.stepY / 2, roi.w + grid.stepX - 1, roi.h + grid.stepY - 1}, clip);
  int left = area.x, top = area.y, right = Right(area), bottom = Bottom(area);
  const bool empty = Grid::SnapRect(grid, left, top, right, bottom);
  tiling = {RectFromEdges(left, top, right, bottom), {}, {}};
  if (empty) return true;

  const Vector2 cells = {tiling.rect.w / grid.stepX, tiling.rect.h / grid.stepY};
  const Vector2& least = sensor.descr->tuning.minTileSize;
  // Both sides grow by a cell until the tiles fit: 40 x 30 cells at 4 x 4 need 80 tiles, but 48 at
  // 5 x 5, which a limit of 64 allows. TileCells may lower that count but can't raise it.
  Vector2 tile = {least.x / grid.stepX, least.y / grid.stepY};
  while (CeilingOf(cells.x, tile.x) * CeilingOf(cells.y, tile.y) > maxTiles) tile = {tile.x + 1, tile.y + 1};
  tile = {TileCells(cells.x, tile.x, grid.stepX), TileCells(cells.y, tile.y, grid.stepY)};
  tiling.tiles = {CeilingOf(cells.x, tile.x), CeilingOf(cells.y, tile.y)};
  tiling.tileSize = {tile.x * grid.stepX, tile.y * grid.stepY};
  return false;
}

Rect GetNextChunk(const FocusTuning::Engine& engine, const Vector2& tiles, int budget, int& cursor) {
  return ChunkCut(engine, tiles, Quotient(budget >= 1 && budget < kTilesMax ? budget : kTilesMax, tiles.y), cursor);
}

// An edge of the chunk inside the tiling loses the margin, while one on the tiling's border keeps
// its tiles. `local` counts from the chunk's corner and `global` from the tiling's.
void GetValidUpdateSubset(const Update& update, const Vector2& tiles, Rect& local, Rect& global) {
  const PixelEngine::Context& context = update.context;
  const int margin = OverlapMargin(context.statistics.blockSize[0], context.statistics.blockSize[1],
                                   context.correlation.on ? context.correlation.aggregationSize : 0);
  const Rect& chunk = update.header.chunk;
  const int left = chunk.x > 0 ? margin : 0, right = Right(chunk) < tiles.x ? margin : 0;
  const int top = chunk.y > 0 ? margin : 0, bottom = Bottom(chunk) < tiles.y ? margin : 0;
  global = Intersection({chunk.x + left, chunk.y + top, chunk.w - left - right, chunk.h - top - bottom},
                        {0, 0, tiles.x, tiles.y});
  local = {left, top, global.w, global.h};
}

void Region::deinit() {
  unset();
  index = -1;
}

void Region::TilesClearFrom(int first) { std::fill(tiles_ + first, std::end(tiles_), Tile{}); }

void Region::set(const Sensor& sensor, const Rect& newClip, const Rect& newRoi, RoiType newType) {
  const int oldCount = tiling.Count();
  clip = IsEmpty(newClip) ? Rect{0, 0, sensor.descr->sizeX, sensor.descr->sizeY} : newClip;
  roi = newRoi;
  type = newType;
  GetTiling(sensor, clip, roi, kTilesMax, tiling);
  if (tiling.Count() < oldCount) TilesClearFrom(tiling.Count());

  const Vector2 &count = tiling.tiles, &limit = sensor.descr->tuning.maxActiveSize;
  const Rect window = Grown({0, 0, count.x, count.y}, {-InactiveTiles(type, count.x, tiling.tileSize.x, limit.x),
                                                       -InactiveTiles(type, count.y, tiling.tileSize.y, limit.y)});
  // The count is checked first, as the division by `count.x` mustn't run for an empty tiling.
  for (int i = 0; i < kTilesMax; ++i)
    tiles_[i].enabled = i < tiling.Count() && Contains(window, {i % count.x, i / count.x, 1, 1});
}

void Region::unset() {
  if (type == NOTSET) return;
  TilesClearFrom(0);
  summary = {};
  flare = chunkCursor_ = 0;
  tiling = {};
  roi = clip = {};
  updateAge = kNeverUpdated;
  type = NOTSET;
  active = false;
}

void Region::setSensorClipRect(const Sensor& sensor, const Rect& newClip) {
  if (newClip == clip) return;
  clip = newClip;
  if (!IsEmpty(roi)) set(sensor, newClip, roi, type);
}

void Region::MeasurementsClear() {
  // `enabled` comes from the tiling and not from a measurement, so it is kept.
  for (Tile& tile : tiles_) tile = {{}, kUnranked, kUnranked, tile.enabled};
  summary = {};
  flare = 0;
}

Rect Region::getNextChunk(const FocusTuning::Engine& engine, int budget) {
  updateAge = 0;
  // The cursor is kept between calls, so that successive chunks sweep the region. A budget below 1
  // takes the full width at once.
  return ChunkCut(engine, tiling.tiles, budget < 1 ? tiling.tiles.x : Quotient(budget, tiling.tiles.y), chunkCursor_);
}

void Region::setGainErrorsOutsideRect(const Rect& tileRect, PixelEngine::Output::Flare& list) const {
  for (int i = 0; i < tiling.Count(); ++i)
    if (!Contains(tileRect, {i % tiling.tiles.x, i / tiling.tiles.x, 1, 1})) list.Append(tiles_[i].Main().gainError);
}

void Region::update(const Update* update, unsigned logMask) {
  const PixelEngine::Output& output = update->context.output;
  flare = output.flare.level;
  Rect local, global;
  GetValidUpdateSubset(*update, tiling.tiles, local, global);
  if (tiling.Count() < update->header.tiling.Count()) TilesClearFrom(tiling.Count());
  if (!active || IsEmpty(local)) return;

  for (int row = 0; row < local.h; ++row) {
    for (int column = 0; column < local.w; ++column) {
      // Fresh tiles lie in rows of the chunk's width, stored ones in rows of the tiling's.
      const auto& fresh = output.tiles[(local.y + row) * update->header.chunk.w + local.x + column];
      Tile& tile = tiles_[(global.y + row) * tiling.tiles.x + global.x + column];
      // Goes a quarter of the way: from 100 towards 140 gives 110.
      tile.weight += (fresh.weight - tile.weight) >> 2;
      // Results replace the old ones unsmoothed. The range check below is negated so that NaN,
      // which fails the comparison, is caught too.
      std::ranges::copy(fresh.results, tile.results);
      // The host may have computed them, and one wild value would stay in the scene's filters for ever.
      for (Result& result : tile.results)
        if (!(std::fabs(result.defocus) <= kDefocusMax)) result = {0, 0, 0, -1, 0, Result::kOutOfRange};
    }
  }
  Summarise();
  if (!(logMask & kLogGainError)) return;
  const float* errors = output.flare.percentiles;
  CLogger::Print(
      "PDAF::CH%d %-10s (%3d tiles) 10%% = %4.1f | 25%% = %4.1f | 50%% = %4.1f | 75%% = %4.1f | 90%% = %4.1f | FLARE = "
      "%d\n",
      update->header.frame.channel, "GAINERROR", tiling.Count(), 100 * errors[0], 100 * errors[1], 100 * errors[2],
      100 * errors[3], 100 * errors[4], flare);
}

void Region::Summarise() {
  const Sums sums = SumsOf(Tiles());
  summary.count = Saturate<std::uint32_t>(sums.count);
  summary.confidence = Saturate<std::uint32_t>(sums.confidence);
  // A mean weighted by confidence: a defocus of 10 at confidence 100 and one of 2 at 300 give 1600
  // / 400 = 4.
  summary.defocus = Quotient<float>(sums.moment, sums.confidence);
  summary.flags = sums.confidence ? Result::kValid : Result::kTooWeak;
}

// Restates old measurements for the new lens position: a defocus of 50 after a move of 20 is 30.
// The summary is a weighted mean of the tiles, so the same shift applies to it.
void Region::applyDefocus(float lensMove) {
  for (Tile& tile : Tiles())
    for (Result& result : tile.results)
      if (result.IsValid()) result.defocus -= lensMove;
  if (summary.IsValid()) summary.defocus -= lensMove;
}

// Smooths each tile's score and its rank among the others over time. Returns how many have one.
int Region::TilesRank() {
  int count = 0;
  for (Tile& tile : Tiles()) {
    if (!tile.Main().IsValid()) {
      tile.focusScore = tile.focusRank = kUnranked;
      continue;
    }
    const float score = FocusScoreOf(tile.Main());
    // A tile that had no score takes the new one whole; otherwise the new one counts for a tenth,
    // so 20 followed by 10 gives 19.
    tile.focusScore = tile.focusScore == kUnranked ? score : (score + 9 * tile.focusScore) / 10;
    sorted_[count++] = &tile;
  }
  std::sort(sorted_, sorted_ + count, [](const Tile* a, const Tile* b) { return a->focusScore < b->focusScore; });
  for (int place = 0; place < count; ++place) {
    float& rank = sorted_[place]->focusRank;
    // Ranks follow more slowly than scores: 10 with a place of 40 becomes 11. Being averages, they
    // needn't be whole or distinct.
    rank = rank == kUnranked ? place : (29 * rank + place) / 30;
  }
  return count;
}

void Region::findMostInFocus(int* windowIndex, float* score, float* rank, Rect* window) {
  *score = *rank = *windowIndex = -1;
  *window = {};
  if (TilesRank() == 0) return;

  const auto& [rect, tileSize, count] = tiling;
  const Vector2 windows = {std::max(count.x / 2, 1), std::max(count.y / 2, 1)};
  const Vector2 size = {(rect.w + windows.x / 2) / windows.x, (rect.h + windows.y / 2) / windows.y};
  for (int row = 0; row < windows.y; ++row) {
    for (int column = 0; column < windows.x; ++column) {
      // A tile covered in part counts, so neighbouring windows can share tiles. With 9 tiles of
      // 100 there are four windows of 225; the second spans 225 to 450 and takes tiles 2 to 4.
      const Rect covered = RectFromEdges(column * size.x / tileSize.x, row * size.y / tileSize.y,
                                         std::min((column + 1) * size.x / tileSize.x + 1, count.x),
                                         std::min((row + 1) * size.y / tileSize.y + 1, count.y));
      float rankSum = 0, scoreSum = 0;
      for (int y = covered.y; y < Bottom(covered); ++y) {
        for (const Tile& tile : Tiles().subspan(y * count.x + covered.x, covered.w)) {
          // A tile without a rank counts as worse than the last place, or a window with no
          // measurements would have the lowest sum and win.
          rankSum += tile.focusRank == kUnranked ? tiling.Count() : tile.focusRank;
          if (tile.focusRank != kUnranked) scoreSum += tile.focusScore;
        }
      }
      if (*windowIndex >= 0 && rankSum >= *rank) continue;
      *windowIndex = row * count.x + column;
      *score = scoreSum;
      *rank = rankSum;
      *window = covered;
    }
  }
}

void Region::info(std::size_t channel) const {
  // Summed afresh from the tiles in 64 bits, then saturated to the int that the format expects.
  const Sums sums = SumsOf(Tiles());
  const auto& [rect, tileSize, count] = tiling;
  CLogger::Print(
      "CH%zu REGION%d    %-9s [RECT %04d x %04d @ (%04d, %04d)] [TILES %02d x %02d, %04d x %04d px] [COUNT %8d, CONF "
      "%12d]\n",
      channel, index, NameOf(type), rect.w, rect.h, rect.x, rect.y, count.x, count.y, tileSize.x, tileSize.y,
      Saturate<int>(sums.count), Saturate<int>(sums.confidence));
}

}  // namespace PDAF
