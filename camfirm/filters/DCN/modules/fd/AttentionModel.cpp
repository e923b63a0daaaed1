#include "camfirm/filters/DCN/modules/fd/AttentionModel.h"

#include <algorithm>

namespace AttentionModel {
namespace {

using namespace AttentionNetworks;

constexpr FwDetectorTensorShape kImageShape = {kImageSide, kImageSide, 1, kFwDetectorFormatU8, 1, 0};

constexpr FwDetectorMtPreProcConfig MakePreProcConfig() {
  FwDetectorMtPreProcConfig config = {.version = "11.9.2",
                                      .changesAspectRatio = 1,
                                      .rotatesUpright = 1,
                                      .imageHeight = kIRImageHeight,
                                      .imageWidth = kIRImageWidth,
                                      .smallHeight = 256,
                                      .smallWidth = 216,
                                      .outputHeight = kImageSide,
                                      .outputWidth = kImageSide,
                                      .rangeLow = -2.5f,
                                      .rangeHigh = 5,
                                      .reserved44 = {},
                                      .params = {}};
  FwDetectorAdPreProcParams& params = config.params;
  const auto name = [](FwDetectorTensorName& to, const char* from) {
    while (*from) *std::ranges::find(to, '\0') = *from++;
  };
  params.attentionInputs = params.attentionOutputs = params.landmarkOutputs = 1;
  name(params.attentionInputNames[0], "inferenceFeed/q");
  name(params.attentionOutputNames[0], "final/q");
  name(params.landmarkInputName, "images/q");
  name(params.landmarkOutputNames[0], "final_map/Conv2D/q");
  params.attentionInputShapes[0] = params.landmarkInputShape = kImageShape;
  params.attentionOutputShapes[0] = {1, 1, 4, kFwDetectorFormatS8, 1, 0};
  params.landmarkOutputShapes[0] = {kLandmarkGrid, kLandmarkGrid, kLandmarkPlanes, kFwDetectorFormatS8, 0.103867f, 0};
  return config;
}

// The test's face fills the crop but for its margin.
constexpr std::uint32_t kFirst = 16, kSide = 96;

template <typename Sample>
constexpr void SquareDraw(Sample* image, Sample face, Sample ground) {
  std::fill_n(image, kImageBytes, ground);
  for (std::uint32_t row = kFirst; row < kFirst + kSide; ++row)
    std::fill_n(&image[row * kImageSide + kFirst], kSide, face);
}

// Recorded from a run.
constexpr sCIspFwDetectorADResults MakeTestResults() {
  constexpr sFwDetectorLandmark kFound[kLandmarks] = {
      {520.6894f, 575.6146f, 1}, {586.3106f, 575.6147f, 1}, {461.6703f, 575.7112f, 1}, {645.3297f, 575.7111f, 1},
      {553.4998f, 641.0117f, 1}, {507.8663f, 706.6448f, 1}, {599.1337f, 706.6448f, 1}};
  sCIspFwDetectorADResults results = {};
  results.attended = 1;
  results.attentionScore = 1;
  results.eyes.closed = -1;
  std::ranges::copy(kFound, results.landmarks);
  return results;
}

constexpr TestVectors MakeTest() {
  TestVectors test = {};
  SquareDraw<std::uint16_t>(test.crop, 6400, 0);
  SquareDraw<std::uint8_t>(test.image, 114, 47);
  EncodeAnswer(kIsAttentive, true, test.attentionOutput);
  EncodeAnswer(kHasGlasses, false, test.attentionOutput);
  std::ranges::fill(test.landmarkOutput, static_cast<std::uint8_t>(kNo));
  for (std::uint32_t i = 0; i < kLandmarks; ++i) {
    const auto place = [](float part) { return (kFirst + part * kSide) / kImageSide; };
    EncodeLandmark(i, {place(kFaceLandmarks[i].x), place(kFaceLandmarks[i].y)}, test.landmarkOutput);
  }
  test.results = MakeTestResults();
  std::ranges::fill(test.depth, std::uint16_t{300 << 3});

  std::ranges::fill(test.objectInput, std::uint8_t{16});
  for (std::uint32_t row = 0; row < kObjectGrid; ++row)
    std::fill_n(&test.objectOutput[row * kOutputStride], kObjectGrid, static_cast<std::uint8_t>(kYes));
  test.objectResults.found = 1;
  test.objectResults.score = 1;
  return test;
}

}  // namespace

constinit const FwDetectorMtPreProcConfig kPreProcConfig = MakePreProcConfig();
constinit const FwDetectorMtPostProcConfig kPostProcConfig = {.version = "11.9.2",
                                                              .imageHeight = kIRImageHeight,
                                                              .imageWidth = kIRImageWidth,
                                                              .boxRegressionThreshold = 0.5952f,
                                                              .smoothsAttention = 0,
                                                              .attentionThreshold = 0.5f,
                                                              .attentionLogits = kAttentionLogits,
                                                              .glassesThreshold = 0.35f,
                                                              .glassesLogits = kGlassesLogits,
                                                              .eyesClosedThreshold = 0.5f,
                                                              .eyesClosedLogits = kEyesClosedLogits,
                                                              .occlusionThreshold = 0.76482f,
                                                              .landmarkLogits = kLandmarkLogits,
                                                              .outputFormat = kFwDetectorFormatU8,
                                                              .regressesBox = 1,
                                                              .reserved80 = {}};
constinit const FwDetectorOdPreProcConfig kObjectPreProcConfig = {.version = "3.0",
                                                                  .imageHeight = kIRImageHeight,
                                                                  .imageWidth = kIRImageWidth,
                                                                  .smallHeight = 256,
                                                                  .smallWidth = 216,
                                                                  .inputName = "input_1/q",
                                                                  .input = kImageShape,
                                                                  .reserved112 = {}};
constinit const FwDetectorOdPostProcConfig kObjectPostProcConfig = {
    .version = "3.0",
    .imageHeight = kIRImageHeight,
    .imageWidth = kIRImageWidth,
    .outputName = "conv2d_15/convolution/q",
    .output = {kObjectGrid, kObjectGrid, 1, kFwDetectorFormatS8, 1, 0},
    .pixelThreshold = 0.1875f,
    .scoreThreshold = 0.249581f,
    .logits = kObjectLogits,
    .reserved120 = {}};
constinit const FwDetectorUxFeedbackProcConfig kUxFeedbackConfig = {.imageHeight = kIRImageHeight,
                                                                    .imageWidth = kIRImageWidth,
                                                                    .depthMin = 150,
                                                                    .depthMax = 800,
                                                                    .minValidFraction = 0.35f,
                                                                    .reserved16 = {}};
constinit const TestVectors kTest = MakeTest();

}  // namespace AttentionModel
