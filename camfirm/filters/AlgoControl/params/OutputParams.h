#pragma once

#include "camfirm/IspEngine/driver/GdcTypes.h"
#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/common/misc/sGdcCfg.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/filters/AlgoControl/AlgoControlTypes.h"
#include "camfirm/filters/AlgoControl/params/Topic.h"

namespace algoctl {

constexpr eBackEndOutput kOutVideo = OUTPUT_MAIN;
constexpr eBackEndOutput kOutAux = OUTPUT_SCL1;
constexpr eBackEndOutput kOutStill = OUTPUT_CAPTURE;
constexpr std::size_t kOutputs = kBackEndOutputs;
template <typename T>
using PerOutput = std::array<T, kOutputs>;

constexpr std::size_t kPyramidCrop = 2;  // the index in clrCrop of the frame's own crop, from which its pyramid is made
constexpr sBTRect kDefaultCrop = {0, 0, 640, 480};
constexpr std::uint16_t kSplitOverlap = 64;  // the pixels that each of the two raw rescalers reads beyond the middle

// Bits of besVisOn: the stabilising warp is computed, and the picture is warped.
enum VideoStabilisation : std::uint32_t { kVisEnable = 1 << 0, kVisApply = 1 << 1 };

// When the auxiliary scaler takes its input from the main scaler.
enum AuxCascade : std::uint32_t { kCascadeNever, kCascadeAlways, kCascadeWithGdc };

// The sizes of a frame on its way from the sensor to the back end. ImageSizeSetup derives them for every frame.
struct SizeFields {
  struct Kept {
    std::uint16_t zoomCropOriginX = 0;
    std::uint16_t zoomCropOriginY = 0;
    std::uint16_t rawInWidth = 0;  // what enters the back end
    std::uint16_t rawInHeight = 0;
    std::uint16_t rawSegWidth = 0;  // what one raw rescaler processes, with the overlap
    std::uint16_t rawSegHeight = 0;
    std::uint16_t rawPartWidth = 0;  // the same without the overlap
    std::uint16_t rawPartHeight = 0;
    std::uint16_t rsclInWidth = 0;
    std::uint16_t rsclInHeight = 0;
    std::uint16_t rawOutWidth = 0;
    std::uint16_t rawOutHeight = 0;
    std::uint16_t rgbWidth = 0;  // halved while the sub-band split is active
    std::uint16_t rgbHeight = 0;
    Size16 rgbSize;
    Size16 lastVideoRgbSize;
    std::uint16_t beifSrcWidth = 0;  // after the sub-band merge
    std::uint16_t beifSrcHeight = 0;
    std::uint16_t beInWidth = 0;  // what enters the back-end scalers
    std::uint16_t beInHeight = 0;
    Size16 procImageSize;  // the whole frame, before any crop
    bool stillFullRes = false;
    sBTRect stillCropRect;      // relative to the active rectangle; empty for video frames
    sRect16 stillOutValidRect;  // the part of the still output that carries picture
    sBTRect yccCropRect;
  };
  struct Settings {
    sBTRect fsclInputCrop = kDefaultCrop;
    Size16 fsclOutputSize = {640, 480};
  };
  struct Run {
    sBTRect activeRect;
    sBTRect inputRect;  // relative to the active rectangle
    bool fsclOutputSizeSet = false;
    bool rgbSizeChanged = false;
    bool imageSizeValid = false;
  };
};

// The pyramid of the auxiliary scaler.
struct Pyramid {
  bool auxPyrEnable = false;
  bool auxPyrHalfStep = false;
  std::uint8_t auxPyrLevels = 0;
  std::uint32_t pyrPixFmt = 0;  // an eDMAPixelFormat
  std::uint32_t pyrPack = 0;    // an eFEPixelPackType
  std::uint16_t pyrBaseWidth = 0;
  std::uint16_t pyrBaseHeight = 0;
};

// The outputs of the back-end scalers and of colour processing.
struct OutputFields {
  struct Kept {
    PerOutput<std::uint16_t> besOutExtraLines = {};  // below the picture
    PerOutput<std::uint16_t> besOutFullWidth = {};   // of the frame around the picture
    PerOutput<std::uint16_t> besOutFullHeight = {};
    PerOutput<bool> besOutTileFlag = {};  // the output is compressed
    PerOutput<sBTRect> besZoom1xCrop = {};
    PerOutput<sBTRect> besOutRect = {};
    sRectSize besOut0Size;
    sRectSize besOut1Size;
    // The last entries of these two outlast ParamReset, which sets the others.
    std::array<sBTRect, kOutputs + 1> besScalerCrop = {};  // the last is the stabilised crop
    std::array<sBTRect, 3> clrCrop = {};                   // video, still, and the source of the pyramid
  };
  struct Settings {
    PerOutput<sBTRect> besCropActive = Filled<sBTRect, kOutputs>(kDefaultCrop);
    PerOutput<std::uint16_t> besOutWidth = Filled<std::uint16_t, kOutputs>(kDefaultCrop.width);
    PerOutput<std::uint16_t> besOutHeight = Filled<std::uint16_t, kOutputs>(kDefaultCrop.height);
    PerOutput<std::uint32_t> besOutFormat = {4, 4, 4};
    PerOutput<std::uint32_t> besOutPack = {1, 1, 1};  // an eFEPixelPackType
    std::array<std::uint32_t, 2> besLastStepX = {};   // by scaler
    std::array<std::uint32_t, 2> besLastStepY = {};
    std::array<PerOutput<std::uint8_t>, 2> chromaSampleOffset = {};  // the first and the second offset
    std::uint8_t scalerSharpnessKnob = 0;
    bool interleave = false;
    std::uint32_t besVisOn = 0;         // VideoStabilisation bits that the host has set
    std::uint32_t besVisEffective = 0;  // and those in force
    std::uint32_t maxInputTileLines = 0;

    std::uint32_t clrOutputFormat = 0;
    bool clrOutputCompressed = false;
    bool yccEnable = false;
    bool yccEnablePending = false;
    std::uint32_t yccEnableFrame = 0;  // the pending enable takes effect with this frame

    PerOutput<bool> besOutOfLastStream = {};  // for the pictures that the host hands in after it
  };
  struct Run : Pyramid {
    PerOutput<bool> besOutEnable = {};
    PerOutput<bool> besOutEnablePending = {};
    PerOutput<std::uint32_t> besOutEnableFrame = {};
    bool besOutLent = false;                                   // the last frame had the outputs of the last stream
    bool besAuxDecimate = false;                               // the video and the auxiliary output are both enabled
    std::array<std::uint16_t, 2> besZoomRatio = {1024, 1024};  // by scaler; 1024 is 1.0
    std::uint32_t auxSclCascade = kCascadeWithGdc;

    // Either of these makes the next video request rebuild the flow.
    bool outputConfigChanged = false;
    bool yccOutDisabled = false;

    bool vioEnable = false;
    bool vioReplayEnable = false;
    bool vioReplayChanged = false;
  };
};

// Geometric distortion correction.
struct GdcFields {
  // Indices of tileGdc.
  enum Flag { kVideo, kStill, kStillTwoPass, kVideoTwoPass };

  struct Kept {
    sGdcCfg gdcCfg = {};
    sGdcMetaInfo gdcMetaInfo;
    bool gdcMeshDirty = false;
    std::array<std::uint8_t, 36> lensReport = {};  // for the host
    float maxGdcStrength = 0;                      // of this frame
    bool withheld = false;                         // although the host has asked for it
  };
  struct Settings {
    bool distCorrOn = true;
    bool tileGdcStrengthSet = false;
    std::array<float, 2> gdcStrength = {-1.0f, -1.0f};  // video, still; negative until a default is known
    std::array<bool, 4> tileGdc = {};                   // a stream stop clears kVideo and kStill
  };
  struct Run {
    CBufferRef gdcMeshBuf;
    std::uint32_t gdcMeshSize = 0;
    CBufferRef gdcMeshBuf2;  // of the second pass
    std::uint32_t gdcMeshSize2 = 0;
    CBufferRef gdcStaticBuf;
    std::uint32_t gdcStaticCount = 0;
  };
};

}  // namespace algoctl
