/*
 * Keeps one entry for each tile of the picture and overwrites those that the latest chunk covers.
 * Older entries stay, but are shifted to the new lens position so that the whole map can be read
 * against one. Store therefore uses the old `valid` and `lensPosition` before it replaces them.
 * The tiling must fit in kTilesMax entries.
 */
#include "camfirm/filters/PDAF/FocusMap.h"

#include <algorithm>
#include <cstring>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/filters/PDAF/Region.h"

namespace PDAF {
namespace {

FocusMap::Area AreaOf(const Sensor& sensor, const Rect& rect) {
  const auto narrow = [](int value) { return Saturate<std::uint16_t>(value); };
  return {narrow(rect.x - sensor.x), narrow(rect.y - sensor.y), narrow(rect.w), narrow(rect.h)};
}

FocusMap::Entry EntryOf(const PixelEngine::Result& result, float scale) {
  // Dividing by kSecondPass shifts the flags below it out.
  return {RoundAway<std::int16_t>(result.defocus * scale),
          Saturate<std::uint8_t>(QuotientUp(result.confidence, 64)),
          Saturate<std::uint8_t>(QuotientUp(result.count, 8)),
          result.IsValid(),
          (result.flags & result.kNoTexture) != 0,
          static_cast<std::uint8_t>(result.flags / result.kSecondPass),
          RoundAway<std::uint8_t>(result.gainError * 800)};
}

}  // namespace

void FocusMap::Clear() {
  // Only Store fills the map, and it sets `valid`, so a map that isn't valid needs no clearing.
  if (valid) std::memset(this, 0, sizeof *this);
}

void FocusMap::Store(const Sensor& sensor, const Update& update) {
  const UpdateHeader& header = update.header;
  const Tiling& tiling = header.tiling;
  phaseOffset = update.context.phaseOffset;
  defocusScale = update.context.DefocusGain();
  const float scale = defocusScale == 0 ? 256 : 256 / defocusScale;
  const int kept = valid ? tiling.Count() : 0;
  // With a gain of 2 the scale is 128. If the lens goes from 100 to 103, an entry of 1280, a
  // defocus of 10, drops by 384 to 896, which is 7.
  const std::int64_t move = RoundAway(scale * (header.frame.focusPos - lensPosition));
  for (Entry& entry : std::span(entries, kept)) entry.defocus = Saturate<std::int16_t>(entry.defocus - move);
  std::fill(entries + kept, std::end(entries), Entry{});

  Rect local, global;
  GetValidUpdateSubset(update, tiling.tiles, local, global);
  valid = true;
  frameIndex = header.frame.frameIndex;
  lensPosition = header.frame.focusPos;
  sensorWidth = sensor.width;
  sensorHeight = sensor.height;
  readout = AreaOf(sensor, header.frame.readoutWindow);
  tiled = AreaOf(sensor, tiling.rect);
  tileWidth = tiling.tileSize.x;
  tileHeight = tiling.tileSize.y;
  columns = tiling.tiles.x;
  rows = tiling.tiles.y;
  std::ranges::copy(std::initializer_list<int>{global.x, global.y, global.w, global.h}, chunk);
  for (int row = 0; row < local.h; ++row) {
    for (int column = 0; column < local.w; ++column) {
      // `local` counts tiles within the chunk and `global` within the map, so each index uses its
      // own row width.
      const auto& tile = update.context.output.tiles[(local.y + row) * header.chunk.w + local.x + column];
      entries[(global.y + row) * columns + global.x + column] = EntryOf(tile.results[tile.kHistogram], scale);
    }
  }
}

}  // namespace PDAF
