#pragma once

#include <cstdint>
#include <cstring>

#include "camfirm/ffw64_rtxc/ffw/ffwMsg.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

// The buffer lists that carry a frame from filter to filter: one enumeration of slots for each pipe. Any slot may be
// empty. `kCount` is the length of the list.

// "ICOut", from capture to the frame history.
namespace ICOutSlot {
enum : std::uint32_t {
  kImage,
  kMetaData,
  kHostMetaData,
  kSpareHostMetaData,
  kShading,
  kStillImage,
  kStatistics,
  kSecondRaw,
  kSideData,
  kSifDmaShading,
  kCount
};
}

// "QuorlithOut", from the frame history to algorithm control.
namespace QuorlithOutSlot {
enum : std::uint32_t {
  kImage,
  kMetaData,
  kHostMetaData,
  kHueMap,
  kShading,
  kOldImage,
  kOldHostMetaData,
  kSecondRaw,
  kSideData,
  kSifDmaShading,
  kCount
};
}

// "AlgoOutVFlow" and "AlgoOutSFlow", from algorithm control to the flows.
namespace FlowSlot {
enum : std::uint32_t {
  kImage,
  kMetaData,
  kHostMetaData,
  kReprocessOutput,
  kSecondRaw,
  kHueMap,
  kVideoCount,
  kOldHostMetaData = kVideoCount,
  kStillMainImage = kOldHostMetaData,  // In a still that the frame history sends.
  kStillCount
};
}

// "VFlowSyncBufOut", one frame of a camera pair from the video flow to depth processing, and "SFlowSyncBufOut".
namespace FlowSyncSlot {
enum : std::uint32_t { kVisionImage, kMetaData, kHostMetaData, kImage, kCount };
}

// "ICVisionRes", from capture to the vision resize.
namespace ICVisionSlot {
enum : std::uint32_t { kMetaData, kHostMetaData, kRaw, kCount };
}

// "VISRES" and "Quorlith2FDDcn". In "VISRES1" and "QuorlithPDE" the full-size image stands in place of the raw one.
namespace VisionResizeSlot {
enum : std::uint32_t { kRaw, kMetaData, kHostMetaData, kImage, kCount };
}

// "ICStatOut0" and "ICStatOut1", from capture to the statistics filters.
namespace ICStatSlot {
enum : std::uint32_t {
  kImage,
  kMetaData,
  kHostMetaData,
  kHrLtmSetting,
  kShading,
  kReprocessOutput,
  kStatistics,
  kCount
};
}

// "Stat2AE", "Stat2AF" and "Stat2AWB", and "Algo2AE", "Algo2AF" and "Algo2AWB".
namespace Stat3ASlot {
enum : std::uint32_t { kStatistics, kMetaData, kHostMetaData, kShading, kCount };
}

// "AlgoOutRGBHist", to the tone curve. Unlike in the other lists, the host's metadata comes first.
namespace RGBHistSlot {
enum : std::uint32_t { kHistogram, kHostMetaData, kMetaData, kCount };
}

// "AlgoOutFPCAFE", to phase detection.
namespace FPCAFESlot {
enum : std::uint32_t { kMetaData, kFPC0, kAFE0, kFPC1, kAFE1, kCount };
}

// "ICLSCOut", from capture.
namespace ICLSCSlot {
enum : std::uint32_t { kMetaData, kShading, kCount };
}

// "IC2LC", from capture to the lens controller.
namespace LensControllerSlot {
enum : std::uint32_t { kMetaData = 1, kHostMetaData, kCount = 7 };
}

// The context that accompanies a frame's buffer list.
struct sFrameExtraInfo {
  // Values of `kind`.
  static constexpr std::uint8_t kKindRetained = 1;  // A preview whose image the frame history keeps.
  static constexpr std::uint8_t kKindStill = 2;
  static constexpr std::uint8_t kKindHostSettings = 3;

  // Bits of `flags`.
  static constexpr std::uint8_t kRetain = 0x01;  // The frame history keeps the image too.
  static constexpr std::uint8_t kReplaceLtm = 0x02;
  static constexpr std::uint8_t kHueMapPresent = 0x04;
  static constexpr std::uint8_t kMultiScale = 0x08;         // The frame gets multi-scale noise reduction.
  static constexpr std::uint8_t kNoHueMap = 0x10;           // On the way to algorithm control.
  static constexpr std::uint8_t kWaitForEmptyQueue = 0x10;  // On the way from algorithm control to a flow.

  std::uint32_t frameNumber = 0;
  std::uint16_t width = 0;
  std::uint16_t height = 0;
  std::uint32_t bank = 0;
  SemaphoreId programmed = 0;     // The receiver signals this one when it has programmed the hardware,
  SemaphoreId notProgrammed = 0;  // and this one when it will not.
  std::uint8_t pass = 0;
  std::uint8_t step = 0;
  std::uint8_t captureMode = 0;
  std::uint8_t channelsInSync = 0;
  std::uint8_t stillMask = 0;
  std::uint8_t kind = 0;
  std::uint8_t flags = 0;

  // Reads the context of a received list. A list without one gives the defaults.
  static sFrameExtraInfo From(const void* context) {
    sFrameExtraInfo info;
    if (context) std::memcpy(static_cast<void*>(&info), context, sizeof info);
    return info;
  }

  // Makes this the context of a buffer list.
  void AttachTo(ffwMsg& message) const {
    std::memcpy(message.list.context, this, sizeof *this);
    message.length = ffwMsg::kBufferListLength + ffwMsg::kContextMax;
  }
};
static_assert(sizeof(sFrameExtraInfo) <= ffwMsg::kContextMax);

// The data message on "IC2LC" that switches the stabiliser's mode for a main flash, and back.
struct sOisModeSwitch {
  std::uint32_t mode;  // An eLCOpticalImageStabilizationMode.
  std::uint8_t enter;
};
