#pragma once

#include <cstddef>
#include <cstdint>

// The records of the depth engine that the host sees too.

// The intrinsics of a camera or of the projector. Lengths are in the calibration's unit.
struct sTolvinIntrinsics {
  static constexpr std::uint32_t kKnots = 256;

  double pixelSize;
  double focal;
  double cx;
  double cy;
  double undistortedRadii[kKnots];
  double distortedRadii[kKnots];
};

// The calibration of the front module: projector, RGB camera, reference plane and IR camera. Rotations are row-major.
struct sCIspCmdChTolvinCalibration {
  std::uint32_t version;
  std::uint32_t reserved4;
  std::uint8_t uuid[16];
  sTolvinIntrinsics proj;
  std::uint8_t reserved4152[136];
  sTolvinIntrinsics rgb;
  std::uint8_t reserved8416[128];
  std::uint16_t rgbWidth;
  std::uint16_t rgbHeight;
  std::uint32_t reserved8548;
  double rgbRotation[9];
  double rgbPosition[3];
  double refOrigin[3];
  double refPlaneDist;
  double refPlaneNormal[3];
  std::uint16_t refPadLeft;  // Columns that the reference image has beyond the IR frame.
  std::uint16_t refPadRight;
  std::uint8_t reserved8708[12];
  double colourReference;  // rgbRotation[5] = colourBase + colourSlope * (reading - colourReference)
  double colourBase;
  double colourSlope;
  sTolvinIntrinsics ir;
  std::uint8_t reserved12872[128];
  std::uint16_t irWidth;
  std::uint16_t irHeight;
  std::uint32_t reserved13004;
  double refToCamRotation[9];
  double refToCamTranslation[3];
  std::uint8_t reserved13104[24];
};
static_assert(sizeof(sCIspCmdChTolvinCalibration) == 13128 && offsetof(sCIspCmdChTolvinCalibration, rgb) == 0x10c0 &&
              offsetof(sCIspCmdChTolvinCalibration, rgbRotation) == 0x2168 &&
              offsetof(sCIspCmdChTolvinCalibration, colourReference) == 8720 &&
              offsetof(sCIspCmdChTolvinCalibration, ir) == 0x2228 &&
              offsetof(sCIspCmdChTolvinCalibration, refToCamRotation) == 0x32d0);

// The presets of PCEDepthConfig. A near preset works from 160 instead of 200 units, at a scale of 0.8.
enum DepthCfgPreset : std::uint8_t {
  PRESET_BASE,
  PRESET_NEAR,
  PRESET_NEAR_WIDE_SEARCH,
  PRESET_SMALL,
  PRESET_SMALL_NEAR,
  PRESET_TINY,
  PRESET_TINY_NEAR,
  PRESET_RGB_VIEW,
  PRESET_RGB_VIEW_NEAR,
  PRESET_SWAPPED,
  PRESET_SWAPPED_NEAR,
  PRESET_STEREO_RGB,
  PRESET_STEREO_IR,
  PRESET_STEREO_IR_GMC,
  PRESET_REAR_4_3,
  PRESET_REAR_16_9,
  PRESET_ADJUSTED,
  PRESET_ADJUSTED_NEAR,
  kDepthCfgPresets
};

// What the engine is to compute. The defaults are those of PRESET_BASE.
#pragma pack(push, 4)
struct PCEDepthConfig {
  // A search limit for the positions of a 3 x 3 neighbourhood.
  struct Limit {
    std::int16_t centre;
    std::int16_t edge;
    std::int16_t corner;

    static constexpr Limit All(std::int16_t value) { return {value, value, value}; }
  };
  using Limits = Limit[8];

  std::uint32_t leadWord = 4;
  std::uint32_t reserved4 = 0;
  double predAdjustX = 0;
  double predAdjustY = 0;
  Limit predStepLimits[2] = {Limit::All(-5), Limit::All(5)};  // The smallest and the largest horizontal step.
  std::uint32_t reserved36 = 0;
  Limits predLimits = {
      Limit::All(-5), Limit::All(5), Limit::All(-6), Limit::All(6), Limit::All(-5), Limit::All(5), {}, {}};
  std::int16_t predBlockScale[4] = {1, 1, 1, 1};
  std::uint16_t gmsWindow[8] = {10, 542, 10, 646, 10, 542, 10, 646};
  std::uint16_t gmsControl = 1;
  std::uint8_t gmsParam1 = 11;
  std::uint8_t gmsParam2 = 10;
  std::uint32_t reserved116 = 0;
  std::uint32_t rgWord = ~0u;
  std::uint8_t rgBytes[4] = {111, 120, 111, 255};
  std::uint32_t chipWord = 101;
  std::uint32_t reserved132 = 0;
  double predMinDx = -200;  // The search range in pixels, unless `predRangeFromCalib` is set.
  double predMaxDx = 200;
  double predMinDy = -30;
  double predMaxDy = 30;
  std::int16_t cropX0 = 0;  // Inclusive, in pixels of the full frame.
  std::int16_t cropX1 = 0;
  std::int16_t cropY0 = 0;
  std::int16_t cropY1 = 0;
  double scale = 1.0;    // From the full frame to the engine's grid.
  double chipScale = 0;  // The same for two cameras; 0 matches their focal lengths.
  double nearDepth = 200;
  double farDepth = 5000;
  double rgsParam0 = 0.25;
  double rgsParam1 = 0.25;
  double rectParamA = 0.5;  // The second image's centre offset in x,
  double rectParamB = 0.5;  // and in y.
  std::uint16_t outWidth = 552;
  std::uint16_t outHeight = 656;
  std::uint16_t targetWidth = 1920;
  std::uint16_t targetHeight = 1080;
  double targetWidthF = 360;
  double targetHeightF = 640;
  std::int16_t predMarginX = 2;
  std::int16_t predMarginY = 5;
  std::uint32_t reserved268 = 0x200000;
  std::int16_t predOffsetX = -212;
  std::int16_t predOffsetY = 0;
  std::uint16_t dmaParam = 0;  // A bit for each output that gets a default descriptor.
  std::uint8_t predRangeFromCalib = 0;
  std::uint8_t predEnable = 1;
  std::uint8_t predControlBit = 1;
  std::uint8_t reserved281[5] = {1, 1, 0, 0, 32};
  std::uint8_t directPair = 0;  // Two cameras, and no reference surface.
  std::uint8_t reserved287 = 0;
  std::uint8_t swapSides = 0;
  std::uint8_t skipSecondRgs = 0;
  std::uint8_t skipFirstRgs = 0;
  std::uint8_t dxcFlag = 0;  // Bypasses the rectification.
  std::uint8_t reserved292 = 0;
  std::uint8_t cropGiven = 0;
  std::uint8_t chipFlag = 0;  // The depth map is in the RGB camera's view.
  std::uint8_t rgFlag = 1;
  std::uint8_t rgMode = 16;  // The side of the matching window: even, and at most 16.
  std::uint8_t resizeOutput = 0;
  std::uint8_t psbEnable = 1;
  std::uint8_t reserved299 = 0;
  double projectorAdjust = 0;
  DepthCfgPreset presetId = PRESET_BASE;
  std::uint8_t projectorAdjustEnable = 0;
  std::uint8_t reserved310[2] = {};
  std::uint32_t rgParams[15] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 1, 0, 0};
  std::uint32_t reserved372[2] = {};

  bool IsRearPair() const { return presetId == PRESET_REAR_4_3 || presetId == PRESET_REAR_16_9; }
  bool IsStereoIr() const { return presetId == PRESET_STEREO_IR || presetId == PRESET_STEREO_IR_GMC; }
};

// How the engine's shifts turn into inverse depth.
struct sShiftParams {
  std::int16_t predOffsetX;
  std::int16_t predOffsetY;
  double engineScale;
  double s2dOffset;
  double s2dScale;
};
#pragma pack(pop)
static_assert(sizeof(PCEDepthConfig) == 380 && offsetof(PCEDepthConfig, predMinDx) == 136 &&
              offsetof(PCEDepthConfig, predOffsetX) == 272 && offsetof(PCEDepthConfig, projectorAdjust) == 300);
static_assert(sizeof(sShiftParams) == 28);
