#pragma once

#include <cstdint>

// How an output image lies in its buffer.
struct sOutputPlanes {
  static constexpr std::uint32_t kPlanesMax = 3;

  std::uint64_t count = 0;  // 0: the format has no buffers
  unsigned long size[kPlanesMax] = {};
  unsigned long stride[kPlanesMax] = {};
};

struct sDSCChannelInfo;
struct sDSCOutput;

sOutputPlanes OutputPlanesGet(const sDSCOutput& output);

// Returns the one whose samples take more room. The numbers are those of eCIspOutputFormats.
std::uint32_t WiderFormat(std::uint32_t first, std::uint32_t second);

// The format for which buffers are requested that cameras share. Another one may get an output of 10 bits and start
// while the first one streams, so there is room for it from the start. If the host lacks the memory, `format` must do,
// and that camera is refused.
std::uint32_t SharedFormat(std::uint32_t format, bool withOthers);

// What the frames of cameras need that share their buffers. The first one that starts decides on the buffers' shape, so
// it asks for what the others will need.
struct sSharedFrames {
  std::uint64_t channel;  // of the camera that asks
  std::uint32_t width;
  std::uint32_t height;
  std::uint32_t format;
  bool withOthers = false;

  // A camera may change its configuration meanwhile, so it counts with its largest raw image.
  void Add(const sDSCChannelInfo& camera, std::uint32_t cameraFormat);
};
