#include "camfirm/filters/DCN/modules/fd/FwDetectorOdProc.h"

#include <algorithm>
#include <cstring>

#include "camfirm/filters/DCN/modules/fd/FwDetectorGeometry.h"

using fwdetector::Refuse;

namespace {

constexpr std::uint64_t kGapTicksMax = 600'000;  // 100 ms of the ISP's time code.

}  // namespace

bool FwDetectorOdPreProc::start(const FwDetectorOdPreProcConfig& config, SysPlatformId platform) {
  if (platform == 0) return Refuse("Unknown platform ID!\n");
  if (config.imageWidth == 0 || config.imageHeight == 0) return Refuse("Invalid original image width or height!\n");
  if (config.smallWidth == 0 || config.smallHeight == 0) return Refuse("Invalid downsized image width or height!\n");
  if (config.input.cols == 0 || config.input.rows == 0) return Refuse("Invalid dst image width or height!\n");
  config_ = config;
  return true;
}

bool FwDetectorOdPreProc::process(FwDetectorCropResizeCfg& resize) const {
  const float scaleX = static_cast<float>(config_.input.cols) / config_.smallWidth;
  const float scaleY = static_cast<float>(config_.input.rows) / config_.smallHeight;
  if (scaleX > 4 || scaleY > 4) return Refuse("Scaling factor over 4!\n");
  if (!(scaleX >= 0.25f && scaleY >= 0.25f)) return Refuse("Scaling factor less than 1/4!\n");
  resize = {.source = {},
            .step = {},
            .factor = {},
            .destination = {},
            .destinationSize = {config_.input.cols, config_.input.rows},
            .upscale = {scaleX > 1, scaleY > 1}};
  resize.ScaleSet(scaleX, scaleY);
  return true;
}

bool FwDetectorOdPostProc::start(const FwDetectorOdPostProcConfig& config, bool singleFrame, SysPlatformId platform) {
  if (platform == 0) return Refuse("Unknown platform ID!\n");
  if (config.imageWidth == 0 || config.imageHeight == 0) return Refuse("Invalid original image width or height!\n");
  if (!(config.logits.high > config.logits.low)) return Refuse("Invalid FwDetectorOdPostProc input range!\n");
  config_ = config;
  singleFrame_ = singleFrame;
  return true;
}

float FwDetectorOdPostProc::computeOdScore(const FwDetectorBuffer& view, float pixelThreshold) const {
  const bool hasFloats = config_.output.format == kFwDetectorFormatFloat;
  const float step = (config_.logits.high - config_.logits.low) / 255;
  std::uint32_t found = 0;
  for (std::uint32_t row = 0; row < view.rows; ++row) {
    for (std::uint32_t column = 0; column < view.cols; ++column) {
      const float logit = hasFloats ? view.Row(row)[column] : step * view.Row<const std::int8_t>(row)[column];
      found += fwDetectorSigmoid(logit) >= pixelThreshold;
    }
  }
  return static_cast<float>(found) / (view.rows * view.cols);
}

void FwDetectorOdPostProc::process(const FwDetectorBuffer& output, std::uint64_t timeCode,
                                   sCIspFwDetectorOdResults& results) {
  std::ranges::copy(config_.version, results.version);
  std::strncpy(results.secondVersion, fwDetectorVersion(), sizeof results.secondVersion);
  results.metaData = {.hasOutput = output.data != nullptr,
                      .pixelThreshold = config_.pixelThreshold,
                      .scoreThreshold = config_.scoreThreshold,
                      .singleFrame = singleFrame_,
                      .checkpoint = {.lastTimeCode = {}, .elapsed = {}, .score = smoothing_.state}};
  results.metaData.checkpoint.lastTimeCode = lastTimeCode_;
  results.metaData.checkpoint.elapsed = elapsed_;
  results.score = -1;
  results.found = 0;
  if (!output.data) return;

  results.score = computeOdScore(output, config_.pixelThreshold);
  if (!singleFrame_) {
    elapsed_ = lastTimeCode_ ? timeCode - lastTimeCode_ : 0;
    if (elapsed_ > kGapTicksMax) {
      elapsed_ = 0;
      smoothing_.state.count = 0;
    }
    results.score = smoothing_.filter(results.score);
    lastTimeCode_ = timeCode;
  }
  results.found = results.score >= config_.scoreThreshold;
}
