#pragma once

#include <cstdint>

#include "camfirm/bases/MultiPass.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"

// The messages that a flow sends. All but the first two carry an sFrameExtraInfo with the frame's number and the size
// of the first image.

// "VFlowAlgDataOut" and "SFlowAlgDataOut": one buffer with this record, for every job. Each slot holds a reference;
// a receiver that releases one or takes it over must clear the slot. What is left is released with the record's buffer.
struct sFlowAlgDataBundle {
  enum eSlot : std::uint32_t {
    kHith,
    kFpc0,
    kDefects0,
    kAfe0,
    kFpc1,
    kDefects1,
    kAfe1,
    kStats0,
    kStats1,
    kFaceDetection,
    kRawResize,
    kResponseMap,
    kUnused,
    kKeyPoints,
    kHueMap,
    kSlots
  };

  void Release() { BuffersRelease(buffers); }

  CBuffer* buffers[kSlots];  // any may be null
};

// The context of that message.
struct sFlowAlgDataInfo {
  std::uint32_t channel = 0;
  std::uint32_t frameNumber = 0;
  std::uint32_t engineCtx = 0;  // the index of the job's engine request
  bool dropped = false;         // the job did not run, and the bundle is empty
  eMultiPassMode mpMode{};
  eMultiStepMode msMode{};
  std::uint8_t pass = 0;
  std::uint8_t step = 0;
  std::uint32_t hithThumbnailOffset = 0;
  std::uint32_t hithLocalHistOffset = 0;
};

// "VFlowVIOOut", to odometry.
struct sFlowOdometryInfo {
  std::uint32_t frameNumber = 0;
  std::uint16_t width = 0;
  std::uint16_t height = 0;
  std::uint8_t level = 0;  // of the pyramid
};

// "VFlowFrameOut" and "SFlowFrameOut", to the sink.
namespace FlowFrameSlot {
enum : std::uint32_t { kFrame, kHostMetaData, kPreview, kClrProc, kSource, kBayerSide, kRescaled, kExtra, kCount };
}

// The pyramid, to object detection.
namespace FlowPyramidSlot {
enum : std::uint32_t { kMetaData, kLuma = 2, kChroma, kCount };
}
