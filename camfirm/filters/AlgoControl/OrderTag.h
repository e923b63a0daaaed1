#pragma once

#include <cstdint>

#include "camfirm/bases/sMetaData.h"
#include "camfirm/protocol/CameraChannels.h"

// The entries of the FIFOs that order the output of a camera pair. A tag names the channel whose frame is to leave
// next.
namespace algoctl {

// The frame history sends the master of the rear pair first, while the pair must leave as channel 0, then channel 1.
// So the master's frame stands for channel 0 and the slave's for channel 1, whichever camera has which role.
inline std::uint64_t OrderTagOf(const sMetaData& meta) {
  constexpr std::uint64_t kMarker = std::uint64_t{1} << 32;  // a FIFO cannot hold 0
  const std::uint64_t channel = IsInRearPair(meta.chIndex) ? !meta.prevMS : meta.chIndex;
  return kMarker | channel << 24 | meta.SyncTag();
}

// A frame that has been taken without its partner waits for none. A flash frame's second output doesn't, either: both
// outputs of one camera come before those of the other, but are processed in turns.
inline bool LeavesInOrder(const sMetaData& meta) {
  return !meta.noOrdering && !meta.flashSecondOutput && meta.ChannelsInSync() > 1;
}

constexpr std::uint64_t OrderTagChannel(std::uint64_t tag) { return tag >> 24 & 0xFF; }

}  // namespace algoctl
