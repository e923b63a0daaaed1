#pragma once

#include <cstdint>

using SysPlatformId = std::uint32_t;  // 0 is unknown.

// Maps a board's identifier to the detector library's platform; 0 for a board that the library does not know.
constexpr SysPlatformId DetectorPlatformOf(std::uint32_t board) {
  constexpr struct {
    std::uint8_t board, platform;
  } kPlatforms[] = {{80, 9},  {81, 10}, {82, 11}, {83, 12},  {162, 1}, {167, 5}, {168, 6}, {169, 7},
                    {170, 8}, {172, 2}, {173, 2}, {174, 22}, {175, 2}, {194, 2}, {195, 3}, {196, 4}};
  for (const auto& row : kPlatforms)
    if (row.board == board) return row.platform;
  return 0;
}
