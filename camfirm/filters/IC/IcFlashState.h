#pragma once

#include <cstdint>

#include "camfirm/bases/CaptureParams.h"
#include "camfirm/bases/sMetaData.h"

// A flash, from the host's request to the last frame that it lights.
struct IcFlashSequence {
  static constexpr std::uint16_t kTorchFramesMax = 8;

  sCICFlashParam request;
  sAEFlashParams aeParams = {};
  std::uint16_t torchFrames = 0;  // For so many more frames exposure may settle after a torch.
  std::uint16_t countdown = 0;    // The frames of the main flash that are left.
  std::uint8_t afDone = 0;
  bool mainFlashWait = false;          // The main flash waits for a switch of the sensor's context.
  bool acknowledgeAfterFlash = false;  // CapturePrepare waits for the flash timer.
  bool oisSwitched = false;
  bool supplyOff = false;  // The supply that all cameras share is off until the sequence has ended.
};

struct IcFlashState : IcFlashSequence {
  // These two stand in for the frame record's while the sensor interface writes the frames.
  sFlashMetaData status = {};
  std::uint8_t mainFlashFrame = 0;

  std::uint64_t preflashStartTime = 0;  // Of the last flash, for the host.
  std::uint64_t preflashEndTime = 0;
};
