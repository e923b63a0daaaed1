#pragma once

#include <cstdint>

#include "camfirm/common/misc/Rectangles.h"

// The depth hardware of a platform.
struct sDepthPlatform {
  bool hasIRPool;
  sRectSize depthFrame;
};

constexpr sDepthPlatform DepthPlatformOf(std::uint32_t platform) {
  const auto within = [platform](std::uint32_t first, std::uint32_t last) {
    return platform >= first && platform <= last;
  };
  if (within(80, 83)) return {true, {1536, 936}};
  if (within(167, 170) || within(194, 196)) return {true, {896, 480}};
  return {false, {832, 512}};
}
