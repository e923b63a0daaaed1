#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/bases/PDAF/SensorDescr.h"
#include "camfirm/filters/PDAF/PixelEngine/Context.h"
#include "camfirm/filters/PDAF/Records.h"

namespace PDAF {

// A rectangle of whole cells of the focus grid, divided into tiles. The last column and row may be smaller.
struct Tiling {
  int Count() const { return tiles.x * tiles.y; }
  Rect SensorRectOf(const Rect& tileRect) const;

  Rect rect;
  Vector2 tileSize;  // pixels
  Vector2 tiles;
};

struct UpdateHeader {
  static constexpr std::uint32_t kFocusMap = ~0u;  // a `regionIndex`

  int ChunkTiles() const { return chunk.w * chunk.h; }

  std::uint32_t regionIndex;
  Rect sensorRect;  // of the chunk
  Rect chunk;       // in tiles
  Tiling tiling;
  FrameInfo frame;
  std::uint16_t noiseTable[65];  // 64 times the deviation, at every 1024th level
  float offsetScale;             // the defocus of a phase of 0
};

// Carries one chunk of a tiling to the pixel engine, and its results back. The host is given only the Context.
struct Update {
  static constexpr std::size_t kHeaderBytes = 512, kBufferBytes = 520704;

  // Clears the header and what the engine reads and returns, and describes the chunk.
  void Begin(std::uint32_t region, const Tiling& tiling, const Rect& chunk, const FrameInfo& frame);

  UpdateHeader header;
  std::uint8_t padding[kHeaderBytes - sizeof(UpdateHeader)];
  PixelEngine::Context context;
};
static_assert(offsetof(Update, context) == 512 && sizeof(Update) <= Update::kBufferBytes);

// Describes the update to the engine. `update` must have been begun.
void UpdateSetup(const Sensor& sensor, std::uint32_t inputKind, RoiType type, bool correlation, std::uint8_t mergeRule,
                 const MiniMap& weights, Update& update);

// Finds `crop` in the planes of the two input windows. `regions` are the windows, and `streams` the areas of their FPC
// planes. A window that holds nothing of the crop gets a record of zeros.
void GetPixelEngineInputGeometryForCrop(const SensorDescr& descr, std::uint32_t inputKind, std::uint32_t value,
                                        const Rect& crop, const Rect* regions, const Rect* streams,
                                        PixelEngine::Geometry::AFE* out);

}  // namespace PDAF
