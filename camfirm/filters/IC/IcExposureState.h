#pragma once

#include <cstdint>

#include "camfirm/bases/CaptureCommands.h"
#include "camfirm/bases/CaptureParams.h"
#include "camfirm/bases/sAEMetaData.h"
#include "camfirm/filters/IC/CImageCaptureMultiQ.h"

// What the host has set.
struct IcExposureWishes {
  // The exposure by hand that this camera has been given, for when it leads again. The next result of automatic
  // exposure ends it.
  struct Manual {
    bool isSet = false;
    ICCmd::ManualExposureGainSet settings;
  } manual;
  std::uint32_t maxIspGain = 0xffff;
  bool fixedBlanking = false;  // The vertical blanking counts as all but eight lines of the frame.
};

// The updates of one stream.
struct IcExposureStream {
  std::uint32_t lastUpdateMask = 0;
  std::uint32_t lastUpdateCounter = 0;
  std::uint16_t lastHdrRatio = 0;
  bool isManualSent = false;  // The sensor has had no other exposure since the one by hand.
};

// A bracket sequence, or a still capture that may need the sensor's full-resolution context.
struct IcExposureSequence {
  enum eCaptureRequest : std::uint32_t { kNoCapture = 0, kCaptureWanted = 1, kCaptureRunning = 2, kCaptureOver = 3 };

  bool mainQueueFirst = false;  // The sequence interrupts the infrared camera's pattern.
  eCaptureRequest captureRequest = kNoCapture;
  std::uint32_t captureCountdown = 0;     // Frames that the host has asked for.
  std::uint32_t framesWithoutUpdate = 0;  // Since a running capture has had nothing more to set.

  // What the host wants of each frame of a unified bracket.
  struct FrameProperties {
    std::uint8_t frameTypes[kAEBracketsMax] = {};
    sAWBReflowParam reflow[kAEBracketsMax];
    std::uint8_t count = 0;
  } frameProperties;
};

// Exposure programming.
struct IcExposureState : IcExposureWishes, IcExposureStream, IcExposureSequence {
  static constexpr int kQueueDepth = 64;

  CImageCaptureAEMultiQ mainQueue{kQueueDepth};
  CImageCaptureAEMultiQ irQueue{kQueueDepth};  // The IR camera's repeating pattern.

  // These are members because they do not fit on the task's stack.
  sAEMetaData restore = {};  // Returns to the preview's exposure after a bracket sequence.
  sAEMetaData work = {};     // Scratch for a record that is queued at once.
};
