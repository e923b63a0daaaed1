#pragma once

#include "camfirm/filters/DCN/modules/fd/FwDetectorMtPreProc.h"
#include "camfirm/filters/DCN/modules/fd/FwDetectorTemporalFilter.h"
#include "interproc/AttentionNetworks.h"

struct FwDetectorOdPreProcConfig {
  char version[8];
  std::uint32_t imageHeight;
  std::uint32_t imageWidth;
  std::uint32_t smallHeight;
  std::uint32_t smallWidth;
  FwDetectorTensorName inputName;
  FwDetectorTensorShape input;
  std::uint32_t reserved112[4];
};
static_assert(sizeof(FwDetectorOdPreProcConfig) == 128);

struct FwDetectorOdPostProcConfig {
  char version[8];
  std::uint32_t imageHeight;
  std::uint32_t imageWidth;
  FwDetectorTensorName outputName;
  FwDetectorTensorShape output;
  float pixelThreshold;
  float scoreThreshold;
  AttentionNetworks::Range logits;
  std::uint32_t reserved120[2];
};
static_assert(sizeof(FwDetectorOdPostProcConfig) == 128);

// Resizes the image in which faces are detected for the object network. Failures are logged and return false.
class FwDetectorOdPreProc {
 public:
  bool start(const FwDetectorOdPreProcConfig& config, SysPlatformId platform);
  bool process(FwDetectorCropResizeCfg& resize) const;

 private:
  FwDetectorOdPreProcConfig config_ = {};
};

// Decides whether something other than a face is before the camera: the share of the network's cells that see an
// object, smoothed over time.
class FwDetectorOdPostProc {
 public:
  bool start(const FwDetectorOdPostProcConfig& config, bool singleFrame, SysPlatformId platform);
  const FwDetectorOdPostProcConfig& config() const { return config_; }
  void process(const FwDetectorBuffer& output, std::uint64_t timeCode, sCIspFwDetectorOdResults& results);
  float computeOdScore(const FwDetectorBuffer& view, float pixelThreshold) const;

 private:
  FwDetectorOdPostProcConfig config_ = {};
  bool singleFrame_ = false;
  std::uint64_t lastTimeCode_ = 0;
  std::uint64_t elapsed_ = 0;
  FwDetectorDblExpTemporalFilter smoothing_;
};
