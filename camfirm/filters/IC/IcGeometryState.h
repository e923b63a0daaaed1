#pragma once

#include "camfirm/common/misc/Rectangles.h"

// The windows of a frame.
struct IcGeometryState {
  sBTRect sifrWindow;  // What the sensor reads out: the raw crop.
  sBTRect secondWindow;
  sBTRect explicitWindow;  // Of the zoom; empty when there is none.
  sBTRect sensorCrop;
  sRectSize sensorCropOutputSize;
  bool staged = false;  // Windows wait for the stream to start.
};
