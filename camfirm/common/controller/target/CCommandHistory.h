#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// The commands that the host gave last.
class CCommandHistory {
 public:
  void Add(std::uint16_t code);
  void ChannelSet(std::uint32_t channelWord);  // of the newest, if it is for a channel
  void Print(CObject::Outputter to) const;     // newest first

 private:
  static constexpr std::uint32_t kSize = 16;

  struct Entry {
    std::uint16_t code;
    bool hasChannel;
    std::uint32_t channelWord;
  };
  Entry entries_[kSize] = {};
  std::uint32_t commands_ = 0;
};
