/*
 * Maps a platform's board to its depth frame size and whether it has an IR pool; boards not listed
 * get no pool and 832 by 512.
 */
#pragma once

#include <cstdint>

#include "camfirm/common/misc/BoardDesign.h"
#include "camfirm/common/misc/Rectangles.h"

// The depth hardware of a platform.
struct sDepthPlatform {
  bool hasIRPool;
  sRectSize depthFrame;
};

constexpr sDepthPlatform DepthPlatformOf(std::uint32_t platform) {
  switch (BoardDesignOf(platform)) {
    case eBoard::Zuvek:
      return {true, {1536, 936}};
    case eBoard::Board167:
    case eBoard::Parvo:
    case eBoard::Hemko:
      return {true, {896, 480}};
    default:
      return {false, {832, 512}};
  }
}
