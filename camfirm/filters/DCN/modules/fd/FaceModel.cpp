#include "camfirm/filters/DCN/modules/fd/FaceModel.h"

#include <algorithm>

#include "camfirm/filters/DCN/modules/fd/MatrixKernels.h"

// The weights are stand-ins, which invert the codes of FaceNetworkFeatures.h. The update gate is shut, and each coded
// feature passes through the linear part of one hidden unit's tanh. The projection scales it back. For a head of bins
// it makes logits whose softmax is a bell around the coded value v: (v c - c^2 / 2) / s^2 for the centre c and the
// spacing s, and for the circle k cos(v - c).

namespace FaceModel {
namespace {

using namespace FaceNetwork;
using Weights = FwDetectorFdWeights;

constexpr float kDequantMax = 11.124813f;
constexpr double kHiddenPerCode = 1e-4;
constexpr float kGateShut = -30;
constexpr double kCircleSharpness = 50;
constexpr double kRadiansPerDegree = 3.14159265358979323846 / 180;

struct Head {
  std::uint32_t size;
  float firstCenter = 0;
  float spacing = 0;
};
constexpr Head kHeads[kFdHeads] = {{4}, {2}, {52, -127.5f, 5}, {52, -127.5f, 5}, {72, -177.5f, 5}, {52, -10, 20}};

constexpr std::uint32_t FirstChannel(std::uint32_t head) {
  return head == 0 ? 0 : FirstChannel(head - 1) + kHeads[head - 1].size;
}

// Adds gain * value + offset to an output channel, where value is the coded feature.
constexpr void Project(Weights& weights, std::uint32_t channel, std::uint32_t feature, double gain, double offset = 0) {
  weights.projection[SdotPackedIndex(FirstChannel(kFdHeads), Weights::kHidden, channel, feature)] =
      static_cast<float>(gain * kCodes[feature].step / kHiddenPerCode);
  weights.projectionBias[channel] += static_cast<float>(gain * kCodes[feature].minimum + offset);
}

constexpr FwDetectorFdPostProcConfig MakeConfig() {
  FwDetectorFdPostProcConfig config{"13.0",
                                    kIRImageHeight,
                                    kIRImageWidth,
                                    0,
                                    1,
                                    kFwDetectorFormatU8,
                                    0.5952f,
                                    0.35f,
                                    0.5952f,
                                    {"div/q:0", "inception8/concat/q:0"},
                                    0,
                                    kDequantMax,
                                    {},
                                    {},
                                    {}};
  Weights& weights = config.weights;
  std::ranges::fill(weights.bias[Weights::kUpdate], kGateShut);
  for (std::uint32_t feature = 0; feature < kCoded; ++feature) {
    weights.input[Weights::kCandidate][SgemmPackedIndex(kFeatures, Weights::kHidden, feature, feature)] =
        static_cast<float>(kHiddenPerCode * 255 / kDequantMax);
  }
  for (std::uint32_t i = 0; i < kHeads[kHeadBox].size; ++i) Project(weights, i, kDx + i, 1);
  Project(weights, FirstChannel(kHeadScore) + 1, kLogit, 1);

  for (std::uint32_t head = 0; head < kFdHeads; ++head) config.headSize[head] = kHeads[head].size;
  for (std::uint32_t head = kHeadPose0; head < kFdHeads; ++head) {
    const auto [size, firstCenter, spacing] = kHeads[head];
    for (std::uint32_t bin = 0; bin < size; ++bin) {
      const double center = config.headBins.centers[head - kHeadPose0][bin] = firstCenter + spacing * bin;
      const std::uint32_t channel = FirstChannel(head) + bin;
      if (head == kHeadAngle) {
        Project(weights, channel, kCosine, kCircleSharpness * __builtin_cos(center * kRadiansPerDegree));
        Project(weights, channel, kSine, kCircleSharpness * __builtin_sin(center * kRadiansPerDegree));
      } else {
        const eFeature feature = head == kHeadPose0 ? kPose0 : head == kHeadPose1 ? kPose1 : kDistance;
        const double gain = center / (spacing * spacing);
        Project(weights, channel, feature, gain, -gain * center / 2);
      }
    }
  }
  return config;
}

// The test's face is a bright rectangle.
constexpr std::uint32_t kLeft = 76, kTop = 88, kSide = 64;
constexpr Face kTestFace{kLeft, kTop, kSide, kSide};

constexpr Tensor MakeTestInput() {
  Tensor input{};
  for (std::uint32_t row = kTop; row < kTop + kSide; ++row) std::fill_n(&input[row * kInputStride + kLeft], kSide, 200);
  return input;
}

constexpr Tensor MakeTestOutput() {
  Tensor output{};
  Encode(kTestFace, output.data());
  return output;
}

// Recorded from a run. They differ from the test's face by the rounding of the recurrent layer.
constexpr sCIspFwDetectorFDResults MakeTestResults() {
  sCIspFwDetectorFDResults results{};
  results.faceCount = results.acceptedCount = 1;
  sCIspFwDetectorFace& face = results.faces[0];
  face.box = {389.4909f, 450.9855f, 327.9946f, 327.9946f};
  face.orientation = kFaceUpright;
  face.pose[0] = face.pose[1] = -0.0068f;
  face.angle = -0.003f;
  face.distance = 299.9954f;
  return results;
}

}  // namespace

constinit const FwDetectorFdPostProcConfig kConfig = MakeConfig();
constinit const Tensor kTestInput = MakeTestInput();
constinit const Tensor kTestOutput = MakeTestOutput();
constinit const sCIspFwDetectorFDResults kTestResults = MakeTestResults();

}  // namespace FaceModel
