#pragma once

#include <optional>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/filters/Quorlith/CQuorlithTq9.h"
#include "camfirm/filters/Quorlith/QuorlithChannel.h"

// A message from capture that waits for its partners.
struct sMSFrameDescriptor {
  sMetaData& Meta() const { return *BufferRecord<sMetaData>(buffers[ICOutSlot::kMetaData]); }
  HostMetaData Host() const { return HostMetaDataOf(buffers[ICOutSlot::kHostMetaData]); }
  std::array<CBuffer*, ICOutSlot::kCount> List() const {
    std::array<CBuffer*, ICOutSlot::kCount> list;
    std::ranges::transform(buffers, list.begin(), &CBufferRef::Get);
    return list;
  }

  CBufferRef buffers[ICOutSlot::kCount];
  sFrameExtraInfo info;
  sQuorlithOldFrame old;  // what storing it has pushed out of the history
};

struct CQuorlithTq9::SyncChannel : ffwAllocated {
  // Holds until the statistics master has matched a white balance to this camera.
  static constexpr sSlaveCameraAWBParam kDefaultWhiteBalance = {
      .calGainR = 16384,
      .calGainB = 16384,
      .cct = 4000,
      .gains = {7611, 4096, 9183},
      .calibratedGains = {7611, 4096, 9183},
      .ccm = {6876, -2423, -357, -1144, 6600, -1361, 189, -3088, 6996},
      .valid = false,
      .slot = 0,
      .whitePointX = 15.5f,
      .whitePointY = 15.5f,
      .daylightProbability = 0};

  void RoleReset() {
    statisticsMaster = true;
    statisticsMasterSince = 0;
  }

  std::optional<sMSFrameDescriptor> waiting;  // The channel's next frame replaces it.
  bool started = false;
  bool leftOut = false;  // of the flash or series to which the latest frame belongs
  std::uint8_t group = kNone;
  sSlaveCameraAWBParam whiteBalance = kDefaultWhiteBalance;
  bool statisticsMaster = true;
  std::uint32_t statisticsMasterSince = 0;  // a frame number
};
