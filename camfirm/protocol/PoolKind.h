#pragma once

#include <cstdint>

// The pools of host buffers that every channel has. The pool manager knows pool `kind` of a channel by PoolNumber().
enum ePoolKind : std::uint32_t {
  POOL_META = 0,
  POOL_PREVIEW = 1,
  POOL_FACE_DETECTION = 2,
  POOL_SENSOR_RAW = 3,
  POOL_STAT_PIXEL = 4,
  POOL_RAW_PROC = 5,
  POOL_YCC_PROC_DMA = 6,
  POOL_CAPTURE_OUTPUT = 7,
  POOL_FULL_RES_META = 8,
  POOL_PREVIEW_SCL1 = 9,
  POOL_PDE_SHIFTS = 12,  // the first of six
  POOL_RAW_PROC_FSCL = 18,
  POOL_CAPTURE_OUTPUT_YCC = 19,
  POOL_RENDERED_RAW = 20,
  POOL_VISION_RESIZE_RAW = 21,
  POOL_CAPTURE_PDC_RAW = 22,
  POOL_CAPTURE_FPC_DATA = 23,
  POOL_VIO_RAW = 24,
  POOL_DIDUV_SEG = 25,
  POOL_SPLIT_PD = 26,
  POOL_DEPTH_META = 28,
  POOL_DUMMY = 29,  // shared by all channels, as the next
  POOL_VIDEO_DUMMY = 30
};

inline constexpr std::uint32_t kChannelPools = 29;  // those that a channel may own
inline constexpr std::uint32_t kPoolStride = 31;

constexpr std::uint32_t PoolNumber(std::uint64_t channel, std::uint32_t kind) {
  return static_cast<std::uint32_t>(channel) * kPoolStride + kind;
}
