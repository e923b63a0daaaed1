#pragma once

#include <array>

#include "sensfirm/Audio/graph/ChannelMap.h"
#include "sensfirm/Vnx/service/VnxBuffer.h"

// The most recent audio, reduced to the channels of a map.
class VorteXWQAudioLocalCircularBuffer {
 public:
  struct Storage {
    std::uint8_t* bytes;
    std::uint32_t elementSize;
    std::uint32_t elementCount;
  };
  struct Block {
    std::uint64_t time;          // microseconds
    std::uint64_t length;        // bytes that the source had delivered
    std::uint32_t reportLength;  // of its packet with a lead-in
  };

  VorteXWQAudioLocalCircularBuffer(const ChannelMap& channels, Storage storage)
      : channels_(channels), given_(storage) {}

  void init();  // a buffer without storage is logged, and stays empty
  void append(std::span<const std::uint8_t> frames, Block block);
  std::array<VnxBuffer, 2> regions() const;  // the older first; the second is empty until the buffer has wrapped

 private:
  const ChannelMap& channels_;
  const Storage given_;
  std::span<std::uint8_t> storage_;
  std::uint32_t position_ = 0;
  bool hasWrapped_ = false;
  Block lastBlock_ = {};
};
