#pragma once

#include <array>

#include "camfirm/filters/DCN/modules/fd/FwDetectorFdPostProc.h"

// The constant data of IR face detection.
namespace FaceModel {

using Tensor = std::array<std::uint8_t, FaceNetwork::kTensorBytes>;

extern const FwDetectorFdPostProcConfig kConfig;

// The stored test: an input, what the network makes of it, and what the post-processing makes of that.
extern const Tensor kTestInput;
extern const Tensor kTestOutput;
extern const sCIspFwDetectorFDResults kTestResults;

// The network's output has a row for each feature and grid row. The post-processing only reads it.
inline FwDetectorBuffer OutputView(const void* output) {
  using namespace FaceNetwork;
  return {const_cast<void*>(output), kFeatures * kGridHeight, kGridWidth, kOutputStride, kFwDetectorFormatU8};
}

}  // namespace FaceModel
