#include "sensfirm/Audio/graph/ChannelMap.h"

#include <algorithm>

VnxStatus ChannelMap::configure(std::uint32_t sourceBytes, std::uint32_t destinationBytes, std::uint32_t channelMask,
                                std::uint32_t sampleBytes) {
  if (sourceBytes > kLargestFrame || destinationBytes > sourceBytes || !destinationBytes || !sampleBytes)
    return VNX_ST_BAD_ARGUMENT;
  sourceBytes_ = sourceBytes;
  destinationBytes_ = destinationBytes;
  std::ranges::fill(forward_, kNoByte);
  std::ranges::fill(reverse_, kNoByte);

  std::uint8_t to = 0;
  for (std::uint8_t from = 0; from < sourceBytes && to < destinationBytes; ++from) {
    if (!(channelMask >> from / sampleBytes & 1)) continue;
    forward_[to] = from;
    reverse_[from] = to++;
  }
  return VNX_ST_OK;
}

ChannelMap::Moved ChannelMap::extract(std::span<const std::uint8_t> in, std::span<std::uint8_t> out) const {
  return shuffle(in, sourceBytes_, out, destinationBytes_, forward_);
}

ChannelMap::Moved ChannelMap::expand(std::span<const std::uint8_t> in, std::span<std::uint8_t> out) const {
  return shuffle(in, destinationBytes_, out, sourceBytes_, reverse_);
}

ChannelMap::Moved ChannelMap::shuffle(std::span<const std::uint8_t> in, std::uint32_t inFrame,
                                      std::span<std::uint8_t> out, std::uint32_t outFrame, const Table& table) {
  if (inFrame == outFrame) {
    const auto bytes = static_cast<std::uint32_t>(std::min(in.size(), out.size()));
    std::copy_n(in.begin(), bytes, out.begin());
    return {bytes, bytes};
  }
  const auto frames = static_cast<std::uint32_t>(std::min(in.size() / inFrame, out.size() / outFrame));
  for (std::uint32_t frame = 0; frame < frames; ++frame)
    for (std::uint32_t i = 0; i < outFrame; ++i)
      out[frame * outFrame + i] = table[i] == kNoByte ? 0 : in[frame * inFrame + table[i]];
  return {frames * inFrame, frames * outFrame};
}
