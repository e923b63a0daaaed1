#pragma once

#include <cstdint>

// The warp co-processor works on square tiles of the output.
inline constexpr std::uint32_t kWarpTileSize = 32;

constexpr std::uint32_t WarpTiles(std::uint32_t pixels) { return (pixels - 1) / kWarpTileSize + 1; }

// How much input the whole tiles cover, if `output` pixels cover `input`.
constexpr double WarpTiledSpan(double input, std::uint32_t output) {
  return output ? input * WarpTiles(output) * kWarpTileSize / output : 0;
}
