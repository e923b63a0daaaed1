#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"

// A replay of stored raw frames in place of the sensor's.
struct sReplayControl {
  bool loop = false;
  std::uint64_t frameCount = 0;  // Not 0 while a replay is armed.
  std::uint64_t frameIndex = 0;
  CBufferRef hostMetadata;  // Given by the host in place of files.
  CBufferRef raw;
};

struct IcReplayState {
  sReplayControl control;
  bool framePending = false;
  bool devicesDetached = false;   // The sensor, the actuator and the projector talk to the dummy bus.
  std::uint32_t inputSource = 0;  // The source that reads the stored frames.
};
