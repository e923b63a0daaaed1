#pragma once

#include <cstdint>

#include "camfirm/bases/CaptureParams.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"

// A replay of stored raw frames in place of the sensor's.
struct sReplayControl {
  bool loop = false;
  std::uint64_t frameCount = 0;  // Not 0 while a replay is armed.
  std::uint64_t frameIndex = 0;
  CBufferRef hostMetadata;  // Given by the host in place of files.
  CBufferRef raw;
  char baseName[256] = {};
  sRawPixelInfo format = {};    // Of the stored frames.
  bool status = false;          // Copied into each frame's record.
  std::uint32_t frameRate = 0;  // Frames per second; 0 takes the sensor's.
  bool singleRawFile = false;
  std::uint32_t options = 0;
};

struct IcReplayState {
  sReplayControl control;
  bool framePending = false;
  bool devicesDetached = false;   // The sensor, the actuator and the projector talk to the dummy bus.
  std::uint32_t inputSource = 0;  // The source that reads the stored frames.
  bool sifDma = false;

  // The host's properties for the frames of a replayed bracket sequence.
  struct FrameProperties {
    std::uint8_t frameTypes[kAEBracketsMax] = {};
    sAWBReflowParam reflow[kAEBracketsMax];
    std::uint8_t count = 0;
  } frameProperties;
};
