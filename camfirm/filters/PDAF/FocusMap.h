#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/filters/PDAF/Update.h"

namespace PDAF {

// A coarse map of the defocus over the whole picture, built chunk by chunk. The host reads it.
struct FocusMap {
  static constexpr int kTilesMax = 512;

  struct Area {
    std::uint16_t x, y, width, height;  // relative to the sensor's read-out
  };
  struct Entry {
    std::int16_t defocus;     // times 256, over `defocusScale`
    std::uint8_t confidence;  // in 64ths
    std::uint8_t count;       // in eighths
    std::uint8_t valid;
    std::uint8_t noTexture;
    std::uint8_t source;     // the two highest flags of the result
    std::uint8_t gainError;  // times 800
  };

  void Clear();
  // Stores a chunk, and refers the other entries to its lens position.
  void Store(const Sensor& sensor, const Update& update);

  bool valid;
  std::uint32_t frameIndex;
  std::uint16_t lensPosition;
  std::uint16_t sensorWidth, sensorHeight;
  Area readout, tiled;
  std::uint16_t tileWidth, tileHeight;
  std::uint8_t columns, rows;
  std::uint8_t chunk[4];  // the latest one: column, row, columns, rows
  float phaseOffset;
  float defocusScale;  // lens positions for each pixel of phase
  Entry entries[kTilesMax];
};
static_assert(sizeof(FocusMap) == 4144 && offsetof(FocusMap, phaseOffset) == 40);

}  // namespace PDAF
