#pragma once

#include "camfirm/filters/DCN/DetectorRecords.h"
#include "camfirm/filters/DCN/modules/fd/FwDetectorBuffer.h"
#include "camfirm/filters/DCN/modules/fd/FwDetectorTemporalFilter.h"

enum eCIspFwDetectorFdSensitivity : std::uint32_t { kFdSensitivityNormal, kFdSensitivityHigh };

// The outputs of a grid cell, in channel order. The last four are logits over bins.
enum eFdHead : std::uint32_t { kHeadBox, kHeadScore, kHeadPose0, kHeadPose1, kHeadAngle, kHeadDistance, kFdHeads };

struct FwDetectorFdDecoderConfig {
  std::uint32_t imageWidth, imageHeight;
  std::uint32_t netWidth, netHeight;
  float selectThreshold;
  float sensitiveThreshold;
  float candidateThreshold;
  std::uint32_t headSize[kFdHeads];
};

eCIspFwDetectorFaceOrientation fwDetectorOrientationOf(float degrees);

// Turns the cells of the face network into faces. Every cell that scores high enough is a candidate; candidates are
// taken in order of their scores unless they overlap one taken before. The best face within the field of view is the
// primary one, which is followed from frame to frame and whose angles and distance are smoothed.
class FwDetectorFdDecoder {
 public:
  static constexpr std::uint32_t kBinsMax = 72;
  static constexpr std::uint32_t kCandidatesMax = 56;
  struct Scratch {
    sCIspFwDetectorFace candidates[kCandidatesMax];
    std::uint32_t accepted[kDetectorFacesMax];
  };

  bool start(const FwDetectorFdDecoderConfig& config, FwDetectorBuffer pose1Bins, FwDetectorBuffer pose0Bins,
             FwDetectorBuffer angleBins, FwDetectorBuffer distanceBins, FwDetectorBuffer scratch, bool singleFrame,
             const sCIspFwDetectorFdFov& fov);
  bool process(const FwDetectorBuffer* input, std::uint64_t timeCode, eCIspFwDetectorFdSensitivity sensitivity,
               sCIspFwDetectorFDResults& results, float& thresholdUsed);
  // Of a cell that is no candidate nothing but the score is read.
  bool isCandidate(const float* cell, eCIspFwDetectorFdSensitivity sensitivity);
  void stop() { scratch_ = nullptr; }
  // Returns the index of the first face that is accepted, or `count`.
  std::uint32_t selectFace(const sCIspFwDetectorFace* faces, std::uint32_t count, float threshold,
                           std::uint32_t& accepted) const;

  void setSingleFrameMode(bool on);
  void setFov(const sCIspFwDetectorFdFov& fov) { fov_ = fov; }
  void describe(sCIspFwDetectorFDDMetaData& metaData) const;
  void resumeFromCheckpoint(const sCIspFwDetectorFdPostProcCheckpoint& checkpoint);

 private:
  void decode(const float* cell, std::uint32_t row, std::uint32_t column, sCIspFwDetectorFace& face);
  void softmax(const float* cell, eFdHead head);
  float expectation(const float* cell, eFdHead head);
  float score(const float* cell);
  void merge(std::uint32_t candidates, sCIspFwDetectorFDResults& results);
  void track(sCIspFwDetectorFace& face, std::uint64_t timeCode);
  void endTrack();

  FwDetectorFdDecoderConfig config_ = {};
  std::uint32_t channels_ = 0;
  std::uint32_t headOffset_[kFdHeads] = {};
  FwDetectorBuffer bins_[kFdHeads];
  Scratch* scratch_ = nullptr;
  float probabilities_[kBinsMax] = {};
  float cosines_[kBinsMax] = {};
  float sines_[kBinsMax] = {};
  bool singleFrameMode_ = false;
  sCIspFwDetectorFdFov fov_ = {};
  bool trackValid_ = false;
  sFwDetectorFaceHead previousFace_ = {};
  std::uint64_t lastTimeCode_ = 0;
  std::uint64_t elapsed_ = 0;
  FwDetectorDblExpTemporalFilter pose_[2];
  FwDetectorDblExpTemporalDegreeAngleFilter angle_;
  FwDetectorDblExpTemporalFilter distance_;
};
