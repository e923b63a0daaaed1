#pragma once

#include <algorithm>

#include "camfirm/filters/DCN/DetectorPlatform.h"
#include "camfirm/filters/DCN/DetectorRecords.h"
#include "camfirm/filters/DCN/modules/fd/FwDetectorBuffer.h"

// The face is cropped with a margin: the crop's side over the longer side of the box.
inline constexpr float kFwDetectorCropScale = 1.33f;

struct FwDetectorTensorShape {
  std::uint32_t rows;
  std::uint32_t cols;
  std::uint32_t channels;
  FwDetectorBufferPixelFormatType format;
  float scale;
  float offset;
};

using FwDetectorTensorName = char[64];

// What the attention and landmark networks take and give.
struct FwDetectorAdPreProcParams {
  static constexpr std::uint32_t kInputsMax = 7;
  static constexpr std::uint32_t kOutputsMax = 2;

  std::uint32_t attentionInputs;
  FwDetectorTensorName attentionInputNames[kInputsMax];
  FwDetectorTensorShape attentionInputShapes[kInputsMax];
  std::uint32_t attentionOutputs;
  FwDetectorTensorName attentionOutputNames[kOutputsMax];
  FwDetectorTensorShape attentionOutputShapes[kOutputsMax];
  FwDetectorTensorName landmarkInputName;
  FwDetectorTensorShape landmarkInputShape;
  std::uint32_t landmarkOutputs;
  FwDetectorTensorName landmarkOutputNames[kOutputsMax];
  FwDetectorTensorShape landmarkOutputShapes[kOutputsMax];
};
static_assert(sizeof(FwDetectorAdPreProcParams) == 1068);

struct FwDetectorMtPreProcConfig {
  char version[8];
  std::uint8_t changesAspectRatio;  // A crop that the image's edge cuts is stretched to the full output.
  std::uint8_t rotatesUpright;
  std::uint32_t imageHeight;
  std::uint32_t imageWidth;
  std::uint32_t smallHeight;  // Of the image in which faces are detected.
  std::uint32_t smallWidth;
  std::uint32_t outputHeight;
  std::uint32_t outputWidth;
  float rangeLow;  // What the output can show, in standard deviations from the mean.
  float rangeHigh;
  std::uint32_t reserved44[14];
  FwDetectorAdPreProcParams params;
};
static_assert(sizeof(FwDetectorMtPreProcConfig) == 1168);

// A crop and resize in the vision pipe. Pairs are horizontal, then vertical.
struct FwDetectorCropResizeCfg {
  std::uint32_t source[2];  // Eighths of a pixel.
  std::uint32_t step[2];    // Input over output, 16.16.
  std::uint32_t factor[2];  // Output over input, 16.16.
  std::uint32_t destination[2];
  std::uint32_t destinationSize[2];
  std::uint8_t upscale[2];

  void ScaleSet(float x, float y);
};

// The window of the output over which statistics are taken.
struct FwDetectorAdPreProcMmsCfg {
  std::uint32_t x, y, width, height;
  std::uint16_t lowest, highest;  // The values that count.
};

// A sample x becomes offset2 + (offset1 + x) * gain / 4096, within the limits.
struct FwDetectorAdPreProcGocCfg {
  std::uint8_t Apply(std::uint16_t sample) const {
    const std::int64_t scaled = (std::int64_t{offset1} + sample) * static_cast<std::uint16_t>(gain);
    return static_cast<std::uint8_t>(std::clamp<std::int64_t>(offset2 + ((scaled + 2048) >> 12), minimum, maximum));
  }

  std::uint32_t gain;
  std::int32_t offset1;
  std::int32_t offset2;
  std::uint16_t minimum;
  std::uint16_t maximum;
};

// Prepares a face for the attention and landmark networks. Failures are logged and return false.
class FwDetectorMtPreProc {
 public:
  bool start(const FwDetectorMtPreProcConfig& config, SysPlatformId platform);
  const FwDetectorAdPreProcParams& getParams() const { return config_.params; }

  // A face that is too large for the resizer is cropped from the small image instead of the full one.
  bool generateCropResizeMmsCfgs(const sFwDetectorBox& face, bool& fullRes, FwDetectorCropResizeCfg& crop,
                                 FwDetectorAdPreProcMmsCfg& mms) const;
  bool generateCropResizeCfg(const sFwDetectorBox& face, bool& fullRes, FwDetectorCropResizeCfg& crop) const;
  bool generateCropResizeCfgNoAspectRatioChange(const sFwDetectorBox& face, bool& fullRes,
                                                FwDetectorCropResizeCfg& crop) const;

  // The sums are of samples without their two lowest bits.
  static void computeMeanStddev(std::uint32_t count, std::uint64_t sum, std::uint64_t sumOfSquares, float& mean,
                                float& stddev);
  FwDetectorAdPreProcGocCfg generateGocParam(float mean, float stddev, std::uint32_t format) const;
  // Both are views of 16-bit samples.
  void rotateUpright(const FwDetectorBuffer& source, eCIspFwDetectorFaceOrientation orientation,
                     const FwDetectorBuffer& destination) const;

 private:
  FwDetectorMtPreProcConfig config_ = {};
};
