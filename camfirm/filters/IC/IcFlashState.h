#pragma once

#include <cstdint>

#include "camfirm/bases/CaptureParams.h"
#include "camfirm/bases/sMetaData.h"

// The flash sequence.
struct IcFlashState {
  // These two stand in for the frame record's while the sensor interface writes the frames.
  sFlashMetaData status = {};
  std::uint8_t mainFlashFrame = 0;

  static constexpr std::uint16_t kTorchFramesMax = 8;
  std::uint16_t torchFrames = 0;  // For so many more frames exposure may settle after a torch.
  std::uint16_t countdown = 0;    // The frames of the main flash that are left.
  bool oisSwitched = false;
  bool supplyOff = false;  // The supply that all cameras share is off until the sequence has ended.
  std::uint8_t afDone = 0;
  bool acknowledgeAfterFlash = false;  // CapturePrepare waits for the flash timer.

  sCICFlashParam request;
  sAEFlashParams aeParams = {};
  bool mainFlashWait = false;  // The main flash waits for a switch of the sensor's context.
  std::uint64_t preflashStartTime = 0;
  std::uint64_t preflashEndTime = 0;
};
