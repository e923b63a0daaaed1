#pragma once

#include "camfirm/IspEngine/driver/GdcTypes.h"
#include "camfirm/bases/KeypointRecords.h"
#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/filters/AlgoControl/params/Topic.h"

namespace algoctl {

constexpr std::size_t kFaceMaps = 7;

// How face detection wants its pre-processing initialised. It arrives on an input pin.
struct FacePreInit {
  std::uint32_t width = 0;
  std::uint32_t height = 0;
  std::uint16_t configId = 0;
  std::uint8_t coefK = 0;
  std::uint32_t parameters[133] = {};
};
static_assert(sizeof(FacePreInit) == 544);

// The input of face detection.
struct FaceFields {
  struct Kept {
    std::array<std::uint32_t, kFaceMaps> fdPreMapInfoA = {};  // the offset of each map in the buffer,
    std::array<std::uint32_t, kFaceMaps> fdPreMapInfoB = {};  // its size,
    std::array<std::uint16_t, kFaceMaps> fdPreMapInfoC = {};  // and its line pitch, all in bytes
    FacePreInit fdPreInit;
  };
  struct Settings {
    bool fdEnable = false;
    std::array<std::uint16_t, 4> fdMapSize = {};  // the width and height of the output, and then of the maps
    Size16 fdInSize;
    sBTRect fdCrop;
    std::uint16_t fdCropParam = 0;
    bool fdCropSet = false;          // the input is taken at half width
    std::uint32_t fdPreMapSize = 0;  // of all maps, in bytes
    // The last configuration. These defaults match no request.
    std::uint16_t fdConfigId = 0xFFFF;
    Size16 fdConfiguredSize = {0xFFFF, 0xFFFF};
    std::array<std::uint32_t, 2> beifPixelFormat = {0, 1};
    std::array<float, 4> faceZoomRatio = {1.0f, 1.0f, 1.0f, 1.0f};  // field-of-view ratios between the cameras
  };
  struct Run {
    bool fdPreInitPending = false;
    bool fdRanThisFrame = false;
    std::uint32_t fdFaceCount = 0;
  };
};

constexpr sKeypointThresholds DefaultKeyPointThresholds() {
  sKeypointThresholds set = {0, {}, {}, 9, 5, 9, 5};
  for (std::size_t block = 0; block < kKeypointBlocks; ++block)
    set.thresholds[block] = set.previousThresholds[block] = 400;
  return set;
}

struct KeyPointConfig {
  std::uint16_t targetWidth = 1056;
  std::uint16_t targetHeight = 756;
  std::uint16_t stepX = 20;
  std::uint16_t stepY = 20;
};

// The vision pipe, key points and the input of the depth engine.
struct VisionFields {
  static constexpr std::size_t kVisionOutputs = 4;

  struct Kept {
    // The distortion of the depth image: the radii that the depth engine gets, and the table of the scaler's mesh.
    sGdcMetaInfo pdeGdcMetaInfo;
    float pdeGdcTables[2][GDCTable::kEntries] = {};
    std::uint32_t pdeGdcMode = 0;
    GDCTable pdeGdcTable;
    std::uint32_t pdeGdcTableRadius = 0;
    float pdeDistortionScale = 0;  // from the camera's static distortion

    sKeypointThresholds keyPointThresholds;  // from the key-point filter, since the channel has started
  };
  struct Settings {
    std::array<sBTRect, kVisionOutputs + 1> visionResCrop = {};
    std::array<std::uint32_t, kVisionOutputs> visOutWidth = {};
    std::array<std::uint32_t, kVisionOutputs> visOutHeight = {};
    bool visionResSizeSet = false;
    bool visionControl = true;  // the host writes and reads it, and nothing else does
    bool visUseBeifSource = false;

    // The pixel formats in which the three possible sources leave the vision pipe.
    std::uint32_t visDstAddress = 1;
    std::uint32_t pdeScalerDstAddress = 1;
    std::uint32_t rawResizeDstAddress = 3;

    // ParamReset sets these by channel and platform.
    sRectSize visionSize;
    std::uint32_t pdeOutWidth = 0;
    std::uint32_t pdeOutHeight = 0;
    std::uint32_t pdeOutHeightWide = 0;  // for inputs whose aspect ratio is above 1.4
    bool visMasterChannel = false;
    bool pdeGdcTableValid = false;
    bool pdeGdcDynamic = false;

    bool dpmEnable = false;
    std::uint32_t dpmFormat = 0;
    sRectSize dpmSize = {512, 384};

    bool rawResize = false;
    bool rawResizeForce = true;  // by at least one step in each direction
    std::uint8_t rawResizeSensorMode = 0;
    sRectSize rawResizeSize = {216, 256};
    std::array<std::uint8_t, 3> rawResizeLumaCoeff = {4, 8, 4};

    bool keyPointEnable = false;
    bool keyPointActive = false;
    std::array<std::uint16_t, 2> keyPointMargin = {5, 5};
    KeyPointConfig keyPointConfig;
  };
  struct Run {
    std::array<bool, kVisionOutputs> visEnables = {};
    bool pdeEnPreview = false;
    bool pdeEnStill = false;
    bool pdeFromScaler = false;
    bool pdeGdcStaticLoaded = false;
    CBufferRef heldPin9Buffer;  // the side-band record
  };
};

}  // namespace algoctl
