#pragma once

#include <cstdint>

#include "camfirm/protocol/CameraChannels.h"

// Channels that a multi-camera session binds into groups, whose members run in step.
struct sDSCSession {
  static constexpr std::uint32_t kChannels = 6;
  static constexpr std::uint32_t kGroups = 3;
  static constexpr std::uint8_t kNoGroup = 0xff;
  // Masks.
  static constexpr std::uint32_t kRearChannels = 1u << kWideChannel | 1u << kTeleChannel | 1u << kSuperWideChannel;
  static constexpr std::uint32_t kFrontChannels = 1u << kFrontChannel | 1u << kInfraredChannel;

  bool enabled = false;
  bool frontSyncGroup = false;
  std::uint32_t channels = 0;
  std::uint32_t channelMask = 0;
  std::uint8_t group[kChannels] = {kNoGroup, kNoGroup, kNoGroup, kNoGroup, kNoGroup, kNoGroup};
  std::uint32_t groupMask[kGroups] = {};
  std::uint32_t groups = 0;

  // 0 for a channel in no group.
  std::uint32_t GroupMask(std::uint64_t channel) const {
    const std::uint8_t index = channel < kChannels ? group[channel] : kNoGroup;
    return index < kGroups ? groupMask[index] : 0;
  }

  // Counts a channel out. Returns true if it was the last.
  bool Leave(std::uint64_t channel) {
    if (channels == 0) return false;
    channelMask &= ~(1u << channel);
    return --channels == 0;
  }

  void GroupsClear() {
    for (std::uint8_t& index : group) index = kNoGroup;
    for (std::uint32_t& mask : groupMask) mask = 0;
  }
};
