#pragma once

#include <cstdint>

#include "camfirm/common/misc/Rectangles.h"

// The chain of crops that realises a zoom factor, from the sensor to the outputs. Capture takes the sections whose
// update flag is set, or the whole record, and applies them to its next frame.
struct sZoomParam {
  static constexpr std::uint32_t kOutputs = 3;  // the two back-end scalers and the capture output

  struct Updates {
    bool sensorCrop = false;
    bool fesAlign = false;
    bool fesCrop = false;    // with fesSize
    bool besCrop = false;    // with outputWindow
    bool yccWindow = false;  // both of them
    bool faceDetection = false;
    bool cascadeSize = false;
    bool cascadeWindow = false;
  };

  Updates update;
  bool cascade = false;  // back-end scaler 1 reads the output of scaler 0

  sBTRect sensorCrop;
  sBTRect fesAlign;  // within the sensor crop
  sBTRect fesCrop;   // within fesAlign
  sRectSize fesSize;
  sBTRect besCrop[kOutputs];  // within the front-end scaler's output
  sRectSize cascadeSize[kOutputs];
  sBTRect cascadeWindow[kOutputs];
  sBTRect yccWindow;
  sBTRect yccCaptureWindow;
  sBTRect faceDetectionCrop;
  sRectSize faceDetectionSize;
  sBTRect outputWindow[kOutputs];  // what remains of each output for the host after the residual zoom

  bool fullUpdate = false;  // the whole record counts, whatever the update flags say
  bool cascadeSub = false;
  std::uint16_t achievedZoom[2] = {};  // by back-end scaler; 1024 is 1.0
  std::uint32_t sequence = 0;          // counts the zoom changes of the channel
};

// One channel's share of a multi-camera zoom, which passes an array of these.
struct sMultiCamZoomCmdParam {
  std::uint8_t channel = 0;
  sZoomParam zoom;
};
