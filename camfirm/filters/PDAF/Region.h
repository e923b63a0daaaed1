#pragma once

#include <cstdint>
#include <span>

#include "camfirm/filters/PDAF/Update.h"

namespace PDAF {

// Tiles the part of `roi` that lies in `clip` with the smallest tiles that make at most `maxTiles`. Returns true if
// nothing can be tiled.
bool GetTiling(const Sensor& sensor, const Rect& clip, const Rect& roi, int maxTiles, Tiling& tiling);
// Returns the next band of whole tile columns, of about `budget` tiles. Successive bands overlap, because results at a
// band's inner edges lack their neighbours.
Rect GetNextChunk(const FocusTuning::Engine& engine, const Vector2& tiles, int budget, int& cursor);
// Gives the tiles of a chunk without those edges: `local` within the chunk, and `global` within `tiles`.
void GetValidUpdateSubset(const Update& update, const Vector2& tiles, Rect& local, Rect& global);

// A rectangle in which defocus is measured. It collects the tiles of successive updates, and keeps them when it is
// tiled anew.
class Region {
 public:
  static constexpr std::uint32_t kNeverUpdated = ~0u;
  static constexpr float kUnranked = -1;

  struct Tile : PixelEngine::TileResult {
    const PixelEngine::Result& Main() const { return results[kHistogram]; }

    float focusScore;  // lower is sharper
    float focusRank;
    bool enabled;  // it lies in the region's active window
  };

  void init(int slot) { index = slot; }
  void deinit();
  void set(const Sensor& sensor, const Rect& newClip, const Rect& newRoi, RoiType newType);
  void unset();
  void setSensorClipRect(const Sensor& sensor, const Rect& newClip);
  void MeasurementsClear();

  Rect getNextChunk(const FocusTuning::Engine& engine, int budget);  // a budget below 1 takes all
  Rect getSensorRectForTiles(const Rect& tileRect) const { return tiling.SensorRectOf(tileRect); }
  // Lets the flare estimate of a chunk see the gain errors of the other tiles.
  void setGainErrorsOutsideRect(const Rect& tileRect, PixelEngine::Output::Flare& list) const;
  void update(const Update* update, unsigned logMask);
  void applyDefocus(float lensMove);
  // Finds the window of about 2 x 2 tiles that has been closest to focus of late. Without a valid tile it is empty, and
  // the other results are -1.
  void findMostInFocus(int* windowIndex, float* score, float* rank, Rect* window);
  void info(std::size_t channel) const;

  std::span<Tile> Tiles() { return {tiles_, static_cast<std::size_t>(tiling.Count())}; }
  std::span<const Tile> Tiles() const { return {tiles_, static_cast<std::size_t>(tiling.Count())}; }

  int index = -1;
  RoiType type = NOTSET;
  bool active = false;
  std::uint32_t updateAge = kNeverUpdated;  // updates of the scene since this region was served
  Rect roi;
  Rect clip;
  Tiling tiling;
  PixelEngine::Result summary = {};
  std::uint32_t flare = 0;

 private:
  void TilesClearFrom(int first);
  void Summarise();
  int TilesRank();

  int chunkCursor_ = 0;
  Tile tiles_[PixelEngine::kTilesMax] = {};
  Tile* sorted_[PixelEngine::kTilesMax] = {};
};

}  // namespace PDAF
