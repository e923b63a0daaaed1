#pragma once

#include "camfirm/filters/DCN/DetectorPlatform.h"
#include "camfirm/filters/DCN/modules/fd/FwDetectorFdDecoder.h"
#include "camfirm/filters/DCN/modules/fd/FwDetectorGru.h"
#include "interproc/FaceNetworkFeatures.h"

// The host's online customisation.
struct FwDetectorOcStorage {
  static constexpr std::uint32_t kVersion = 0x200;

  std::uint32_t status;  // 0 if valid.
  std::uint32_t version;
  std::uint32_t reserved8;
  float distanceScale;
  float distanceOffset;
  std::uint32_t reserved20[27];
};
static_assert(sizeof(FwDetectorOcStorage) == 128);

// The matrices are packed for the kernels of MatrixKernels.h.
struct FwDetectorFdWeights {
  static constexpr std::uint32_t kHidden = 250;
  static constexpr std::uint32_t kChannelsMax = 294;
  enum eGate { kReset, kUpdate, kCandidate, kGates };

  float input[kGates][FaceNetwork::kFeatures * kHidden];
  float recurrent[kGates][kHidden * kHidden];
  float bias[kGates][kHidden];
  float projection[kChannelsMax * kHidden];
  float projectionBias[kChannelsMax];
};

// The centres of the bins of the heads from kHeadPose0 on.
struct FwDetectorFdBins {
  float centers[kFdHeads - kHeadPose0][FwDetectorFdDecoder::kBinsMax];
};

struct FwDetectorFdPostProcConfig {
  char version[8];
  std::uint32_t imageHeight;
  std::uint32_t imageWidth;
  std::uint32_t ocDisabled;
  std::uint32_t reserved;
  FwDetectorBufferPixelFormatType netOutputFormat;
  float selectThreshold;
  float sensitiveThreshold;
  float candidateThreshold;
  char tensorName[2][64];
  float dequantMin;
  float dequantMax;
  FwDetectorFdWeights weights;
  std::uint32_t headSize[kFdHeads];
  FwDetectorFdBins headBins;
};
static_assert(sizeof(FwDetectorFdPostProcConfig) == 1'433'528);

// The memory in which the post-processing works.
struct FwDetectorFdPostProcState {
  static constexpr std::uint32_t kCells = FaceNetwork::kGridWidth * FaceNetwork::kGridHeight;
  static constexpr std::uint32_t kHidden = FwDetectorFdWeights::kHidden;

  FwDetectorFdWeights weights;
  FwDetectorFdBins bins;
  float gruInput[kCells * FaceNetwork::kFeatures];
  float gruScratch[kHidden * kHidden];
  float gruOutput[kCells * kHidden];
  float decoderInput[kCells * FwDetectorFdWeights::kChannelsMax];
  FwDetectorFdDecoder::Scratch decoderScratch;
};

// Finishes the face network on this processor: it dequantises each cell's features, passes them through a recurrent
// layer and a linear projection, and decodes the faces. It allocates nothing. Failures are logged and return false.
class FwDetectorFdPostProc {
 public:
  // The state must live until stop.
  bool start(const FwDetectorFdPostProcConfig& config, const FwDetectorOcStorage& storage,
             FwDetectorFdPostProcState& state, bool singleFrame, const sCIspFwDetectorFdFov& fov,
             SysPlatformId platform);
  bool process(FwDetectorBuffer netOutput, std::uint64_t timeCode, eCIspFwDetectorFdSensitivity sensitivity,
               sCIspFwDetectorFDResults& results);
  void stop();

  void setOnlineCustomization(const FwDetectorOcStorage& storage);
  void setSingleFrameMode(bool on) { decoder_.setSingleFrameMode(on); }
  void setFov(const sCIspFwDetectorFdFov& fov) { decoder_.setFov(fov); }
  void resumeFromCheckpoint(const sCIspFwDetectorFdPostProcCheckpoint& checkpoint) {
    decoder_.resumeFromCheckpoint(checkpoint);
  }

 private:
  bool startGru(FwDetectorFdPostProcState& state);
  void dequantize(const FwDetectorBuffer& netOutput);
  void project(eCIspFwDetectorFdSensitivity sensitivity);

  char version_[8] = {};
  bool ocDisabled_ = false;
  FwDetectorBufferPixelFormatType netOutputFormat_ = kFwDetectorFormatUnknown;
  float dequantMin_ = 0;
  float dequantMax_ = 0;
  FwDetectorGru gru_;
  std::uint32_t channels_ = 0;
  std::uint32_t scoredChannels_ = 0;  // The whole strips of the projection up to the score.
  FwDetectorBuffer projection_;
  FwDetectorBuffer projectionBias_;
  FwDetectorFdDecoder decoder_;
  FwDetectorBuffer gruInput_;
  FwDetectorBuffer gruOutput_;
  FwDetectorBuffer decoderInput_;
  float distanceScale_ = 0;
  float distanceOffset_ = 0;
};
