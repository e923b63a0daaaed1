#pragma once

#include <cstdint>

#include "camfirm/bases/CaptureParams.h"
#include "camfirm/bases/sZoomParam.h"

// The windows of a frame.
struct IcGeometryState {
  static constexpr std::uint16_t kUnityZoom = 0x400;

  IcGeometryState() { zoom.achievedZoom[0] = zoom.achievedZoom[1] = kUnityZoom; }

  // What the host has asked for. An update flag marks a group of windows that the next frame must take over.
  sZoomParam zoom;
  sZoomParam stagedZoom;  // A whole record that waits for the stream's start or its next frame.
  bool staged = false;

  // What is in effect.
  sBTRect sifrWindow;  // What the sensor reads out.
  sBTRect secondWindow;
  sBTRect explicitWindow;          // The front-end scaler's input; empty means all of the image.
  sRectSize explicitSize;          // Its output; empty means the size of its input.
  sBTRect rawCrop;                 // What the sensor interface keeps of the read-out window.
  std::int32_t sifrSkipRatio = 0;  // The one for which the read-out window was programmed.

  sBTRect replayWindow;  // The read-out window of a replayed frame; empty if it has none.

  sBTRect imageData;
  std::uint8_t previewScaler = 0;
  bool sbs = false;

  // The camera's calibration, and its principal point in the pixels of the current sensor mode.
  bool calibrationValid = false;
  sCameraCalibrationData calibration;
  double principalPoint[2] = {};
  float pixelSize = 0;
};
