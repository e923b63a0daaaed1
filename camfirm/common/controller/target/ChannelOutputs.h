#pragma once

#include <cstdint>

#include "camfirm/bases/BackEndOutputs.h"
#include "camfirm/common/misc/Rectangles.h"

inline constexpr std::uint16_t kZoom1x = 1024;

// Whose crop stands for what the user sees.
enum eOutputCrop : std::uint8_t { CROP_MAIN = 0, CROP_SCL1 = 1, CROP_YCC = 2 };

// From the sensor's tuning: whether the sensor crops, and where it and the front-end scaler want their edges.
struct sCropOption {
  std::uint8_t enable = 0;
  std::uint8_t fesAlign = 0;
  std::uint16_t sensorAlignX = 0;
  std::uint16_t sensorAlignY = 0;
  std::uint16_t fesAlignX = 0;
  std::uint16_t fesAlignY = 0;
  std::uint8_t sensorCrop = 0;
  std::uint8_t keepSensorCrop = 0;
};
static_assert(sizeof(sCropOption) == 12);

// How far a channel can zoom in, by stage and output.
struct sMaxZoomFactor {
  std::uint16_t fesHorizontal = kZoom1x;
  std::uint16_t fesVertical = kZoom1x;
  std::uint16_t besHorizontal[2] = {kZoom1x, kZoom1x};
  std::uint16_t besVertical[2] = {kZoom1x, kZoom1x};
  std::uint16_t total = kZoom1x;
  std::uint16_t output[2] = {kZoom1x, kZoom1x};
  std::uint16_t ycc = kZoom1x;
};
static_assert(sizeof(sMaxZoomFactor) == 20);

// Crops the raw image and scales it to its output size.
struct sDSCFrontEndScaler {
  sBTRect crop;
  sBTRect crop1x;
  sBTRect align;
  std::uint16_t width = 0;
  std::uint16_t height = 0;
  sRectSize size1x;  // the output of crop1x, unless the host has sized it
  std::uint16_t maxWidth = 0;
  std::uint16_t maxHeight = 0;
  bool cropActive = false;  // the host has sized it, and it takes its share of the digital zoom
  bool isCropped = false;   // by the host, so that the window service maps through it
  bool autoAdjust = false;

  bool sideBySide = false;
  std::uint8_t sideBySideShift = 0;  // from the sensor's tuning; 1 halves the width before the scaler
  bool dualRescale = false;

  sRectSize WholeSize() const { return cropActive ? sRectSize{width, height} : size1x; }  // of its output at zoom 1
};

// The frame in which the host asks for crops: `domain` of the sensor, seen by the host as width x height.
struct sDSCRequestFrame {
  sBTRect domain;
  std::uint16_t width = 0;
  std::uint16_t height = 0;
};

struct sDSCCropRequest {
  bool requested = false;
  sBTRect area;
};

struct sDSCOutput {
  bool configured = false;
  bool compressed = false;
  std::uint32_t width = 0;
  std::uint32_t height = 0;
  std::uint32_t paddingRows = 0;
  std::uint32_t pixelFormat = 0;
  std::uint32_t colorRange = 0;
  std::uint32_t stride[3] = {};  // by plane
  std::uint32_t bufferWidth = 0;
  std::uint32_t bufferHeight = 0;

  sBTRect crop;  // of the front-end scaler's output
  sBTRect crop1x;
  bool cropSet = false;
  sDSCCropRequest request;
  std::uint32_t originX = 0;
  std::uint32_t originY = 0;
  bool overScale = false;  // may be a little larger than its input
};

// The output of colour processing, which no back-end scaler touches.
struct sDSCYCCOutput {
  bool configured = false;
  bool compressed = false;  // its crops start at multiples of 32 x 8
  bool cropSupported = true;
  std::uint32_t stride = 0;
  std::uint32_t pixelFormat = 0;

  sBTRect crop;
  bool cropSet = false;
  sDSCCropRequest request;
  sBTRect captureCrop;
  bool captureCropSet = false;
};

// Lasts until another configuration is selected. By output: main, SCL1, YCC.
struct sDSCZoomProgress {
  std::uint16_t pending[3] = {kZoom1x, kZoom1x, kZoom1x};  // applied at the next start
  bool isPending = false;
  bool perOutput = false;  // the pending factors differ by output
  std::uint16_t achieved[2] = {kZoom1x, kZoom1x};
  std::uint8_t command[16] = {};
  sRectSize cascadeImage;  // the main output's result, in which SCL1's crop lies
};

struct sDSCZoom : sDSCZoomProgress {
  std::uint32_t sequence = 0;  // counts applied zooms
  bool cascade = false;        // SCL1 scales the main output's result
  bool cascadeSub = false;
  bool upScale = false;
  bool residualOutput = false;  // outputs shrink by the zoom that the crops can't reach
  sCropOption option;
  sBTRect sensorCrop;
};

struct sDSCPreview {
  std::uint8_t scaler = 0;   // 0-2
  std::uint32_t stream = 0;  // 0-3
  bool outputsChanged = false;
  bool windowsChanged = false;
};

// Scaled-down copies of each frame for those who look for things in it.
struct sDSCPyramid {
  std::uint8_t enable = 1;
  std::uint8_t option = 1;
  std::uint8_t level = 4;
  std::uint16_t vioDownScale = 2 * kZoom1x;
};
