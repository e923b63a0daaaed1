#pragma once

#include <array>

#include "camfirm/filters/DCN/modules/fd/FwDetectorMtPostProc.h"
#include "camfirm/filters/DCN/modules/fd/FwDetectorOdProc.h"
#include "camfirm/filters/DCN/modules/fd/FwDetectorUxFeedbackProc.h"

// The constant data of attention and object detection.
namespace AttentionModel {

extern const FwDetectorMtPreProcConfig kPreProcConfig;
extern const FwDetectorMtPostProcConfig kPostProcConfig;
extern const FwDetectorOdPreProcConfig kObjectPreProcConfig;
extern const FwDetectorOdPostProcConfig kObjectPostProcConfig;
extern const FwDetectorUxFeedbackProcConfig kUxFeedbackConfig;

// The depth maps that come with the face.
inline constexpr std::uint32_t kDepthRows = 256;
inline constexpr std::uint32_t kDepthColumns = 216;
inline constexpr std::uint32_t kDepthStride = 448;
inline constexpr std::uint32_t kDepthBytes = kDepthRows * kDepthStride;

// The stored test, which goes on from the face detector's: the crop of its face, the normalised image, what the
// networks make of that, and what the post-processing makes of those. On the object's side there are the same stages.
struct TestVectors {
  std::uint16_t crop[AttentionNetworks::kImageBytes];
  std::uint8_t image[AttentionNetworks::kImageBytes];
  std::uint8_t attentionOutput[AttentionNetworks::kAttentionBytes];
  std::uint8_t landmarkOutput[AttentionNetworks::kLandmarkBytes];
  std::uint16_t depth[kDepthBytes / sizeof(std::uint16_t)];
  sCIspFwDetectorADResults results;

  std::uint8_t objectInput[AttentionNetworks::kImageBytes];
  std::uint8_t objectOutput[AttentionNetworks::kObjectBytes];
  sCIspFwDetectorOdResults objectResults;
};
extern const TestVectors kTest;

}  // namespace AttentionModel
