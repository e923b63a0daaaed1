#pragma once

#include "camfirm/filters/DCN/DetectorPlatform.h"
#include "camfirm/filters/DCN/modules/fd/FwDetectorBuffer.h"
#include "camfirm/filters/DCN/modules/fd/FwDetectorTemporalFilter.h"

struct FwDetectorUxFeedbackProcConfig {
  std::uint32_t imageHeight;
  std::uint32_t imageWidth;
  std::uint16_t depthMin;
  std::uint16_t depthMax;
  float minValidFraction;  // Of the samples of a face.
  std::uint32_t reserved16[12];
};
static_assert(sizeof(FwDetectorUxFeedbackProcConfig) == 64);

// What the latest depth map says of the projector's safety check.
enum eFwDetectorFpdStatus : std::uint32_t { kFpdUnknown = 0, kFpdPassed = 1, kFpdFailed = 2 };

// Tells the user how to help face identification, from the face's pose and its distance in the depth map.
class FwDetectorUxFeedbackProc {
 public:
  // False, with a log line, for a configuration that is invalid.
  bool start(const FwDetectorUxFeedbackProcConfig& config, bool singleFrame, SysPlatformId platform);

  // Adds to the attention results the feedback, and the status bits that only the depth map and the object detection
  // can set. The depth map has no data if there is none. Times are of the ISP's time code.
  void process(const FwDetectorBuffer& depth, std::uint64_t depthTime, std::uint64_t now,
               eFwDetectorFpdStatus fpdStatus, const sCIspFwDetectorFace& face, const sCIspFwDetectorOdResults& objects,
               sCIspFwDetectorADResults& results);
  // The median depth of the face's middle; 0 if too few samples are valid.
  float computeDepthDistance(const FwDetectorBuffer& depth, const sFwDetectorBox& face);

 private:
  static constexpr std::uint32_t kGrid = 28;

  float distanceTrack(float distance, std::uint64_t depthTime, const sFwDetectorFaceHead& face);
  static std::uint32_t uxStatus(const sCIspFwDetectorFace& face, const sCIspFwDetectorOdResults& objects,
                                const sCIspFwDetectorADResults& results, float distance);

  FwDetectorUxFeedbackProcConfig config_ = {};
  bool singleFrame_ = false;
  bool trackValid_ = false;
  sFwDetectorFaceHead previousFace_ = {};
  std::uint64_t lastDepthTime_ = 0;
  FwDetectorDblExpTemporalFilter smoothing_;
  float lastDistance_ = -1;
  std::uint32_t lastFpdStatus_ = kFpdUnknown;
  std::uint64_t lastDistanceTime_ = 0;
  std::uint64_t lastFpdTime_ = 0;
  std::uint16_t samples_[kGrid * kGrid];
};
