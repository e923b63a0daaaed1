#include "camfirm/filters/DCN/modules/fd/FwDetectorMtPreProc.h"

#include <algorithm>
#include <cmath>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using fwdetector::kLogSource;
using fwdetector::Refuse;

namespace {

constexpr float kScaleMax = 4;  // Of the vision pipe's resizer, either way.
constexpr float kScaleMin = 0.25f;
constexpr float kOne = 65536;
constexpr float kEighths = 8;

bool IsPossible(float scale) { return scale >= kScaleMin && scale <= kScaleMax; }

}  // namespace

void FwDetectorCropResizeCfg::ScaleSet(float x, float y) {
  const float scales[] = {x, y};
  for (const int axis : {0, 1}) {
    step[axis] = RoundAway<std::uint32_t>(kOne / scales[axis]);
    factor[axis] = RoundAway<std::uint32_t>(kOne * scales[axis]);
  }
}

bool FwDetectorMtPreProc::start(const FwDetectorMtPreProcConfig& config, SysPlatformId platform) {
  if (platform == 0) return Refuse("Unknown platform ID!\n");
  if (!(config.rangeHigh > config.rangeLow)) return Refuse("Invalid input range in FwDetectorAdPreProcConfig!\n");
  if (config.params.attentionInputs == 0) return Refuse("Preprocessing must produce at least 1 buffer!\n");
  config_ = config;
  return true;
}

bool FwDetectorMtPreProc::generateCropResizeMmsCfgs(const sFwDetectorBox& face, bool& fullRes,
                                                    FwDetectorCropResizeCfg& crop,
                                                    FwDetectorAdPreProcMmsCfg& mms) const {
  constexpr std::uint16_t kHighest = 4095;
  const bool done = config_.changesAspectRatio ? generateCropResizeCfg(face, fullRes, crop)
                                               : generateCropResizeCfgNoAspectRatioChange(face, fullRes, crop);
  if (!done) return Refuse("AD: generate cropResize config failed\n");
  mms = {crop.destination[0], crop.destination[1], crop.destinationSize[0], crop.destinationSize[1], 0, kHighest};
  return true;
}

bool FwDetectorMtPreProc::generateCropResizeCfg(const sFwDetectorBox& face, bool& fullRes,
                                                FwDetectorCropResizeCfg& crop) const {
  const float centerX = face.x + face.width / 2, centerY = face.y + face.height / 2;
  const float half = std::max(face.width, face.height) * kFwDetectorCropScale / 2;
  float left = std::max(centerX - half, 0.0f), top = std::max(centerY - half, 0.0f);
  const float right = std::min<float>(centerX + half, config_.imageWidth);
  const float bottom = std::min<float>(centerY + half, config_.imageHeight);
  if (!(right > left && bottom > top)) return Refuse("Null source ROI, or source ROI completely out of bounds!\n");

  float scaleX = config_.outputWidth / std::max(right - left, 1.0f);
  float scaleY = config_.outputHeight / std::max(bottom - top, 1.0f);
  if (scaleX > kScaleMax || scaleY > kScaleMax) return Refuse("Scaling factor over 4!\n");
  fullRes = scaleX >= kScaleMin && scaleY >= kScaleMin;
  if (!fullRes) {
    const float small = static_cast<float>(config_.smallWidth) / config_.imageWidth;
    scaleX /= small;
    scaleY /= small;
    if (!IsPossible(scaleX) || !IsPossible(scaleY)) {
      FFW_ERROR("Scaling factor (%f, %f) out of bounds!\n", double{scaleX}, double{scaleY});
      return false;
    }
    left *= small;
    top *= small;
  }

  const std::uint8_t upscale = scaleX > 1 || scaleY > 1;
  crop = {.source = {RoundAway<std::uint32_t>(kEighths * left), RoundAway<std::uint32_t>(kEighths * top)},
          .step = {},
          .factor = {},
          .destination = {},
          .destinationSize = {config_.outputWidth, config_.outputHeight},
          .upscale = {upscale, upscale}};
  crop.ScaleSet(scaleX, scaleY);
  return true;
}

bool FwDetectorMtPreProc::generateCropResizeCfgNoAspectRatioChange(const sFwDetectorBox& face, bool& fullRes,
                                                                   FwDetectorCropResizeCfg& crop) const {
  float center[] = {face.x + face.width / 2, face.y + face.height / 2};
  float side = std::max(face.width, face.height) * kFwDetectorCropScale;
  float scale = config_.outputWidth / std::max(side, 1.0f);
  if (scale > kScaleMax) return Refuse("Scaling factor over 4!\n");
  fullRes = scale >= kScaleMin;
  if (!fullRes) {
    const float small = static_cast<float>(config_.smallWidth) / config_.imageWidth;
    scale /= small;
    if (!IsPossible(scale)) {
      FFW_ERROR("Scaling factor (%f) out of bounds!\n", double{scale});
      return false;
    }
    side *= small;
    for (float& coordinate : center) coordinate *= small;
  }

  const std::uint32_t imageSize[] = {config_.imageWidth, config_.imageHeight};
  const std::uint32_t outputSize[] = {config_.outputWidth, config_.outputHeight};
  const std::uint8_t upscale = scale > 1;
  crop = {
      .source = {}, .step = {}, .factor = {}, .destination = {}, .destinationSize = {}, .upscale = {upscale, upscale}};
  crop.ScaleSet(scale, scale);
  for (const int axis : {0, 1}) {
    const float start = center[axis] - side / 2;
    const float first = std::max(start, 0.0f), last = std::min<float>(start + side, imageSize[axis]);
    if (!(last > first)) return Refuse("Null source ROI, or source ROI completely out of bounds!\n");
    const auto place = [&](float edge) { return RoundAway((edge - start) / side * outputSize[axis]); };
    const std::int32_t begin = place(first), output = static_cast<std::int32_t>(outputSize[axis]);
    if (begin < 0 || begin >= output) return Refuse("Destination ROI completely out of bounds!\n");
    crop.source[axis] = RoundAway<std::uint32_t>(kEighths * first);
    crop.destination[axis] = static_cast<std::uint32_t>(begin);
    crop.destinationSize[axis] = static_cast<std::uint32_t>(std::clamp(place(last) - begin, 1, output - begin));
  }
  return true;
}

void FwDetectorMtPreProc::computeMeanStddev(std::uint32_t count, std::uint64_t sum, std::uint64_t sumOfSquares,
                                            float& mean, float& stddev) {
  constexpr double kSampleScale = 4;
  if (count < 2) {
    mean = static_cast<float>(count == 1 ? sum * kSampleScale : 0);
    stddev = 1e-7f;
    return;
  }
  const double average = static_cast<double>(sum) / count;
  const double variance = static_cast<double>(sumOfSquares) / (count - 1) - average * average;
  mean = static_cast<float>(kSampleScale * average);
  stddev = static_cast<float>(kSampleScale * std::sqrt(std::max(variance, 0.0)));
}

FwDetectorAdPreProcGocCfg FwDetectorMtPreProc::generateGocParam(float mean, float stddev, std::uint32_t format) const {
  constexpr float kGainMax = 65535;
  struct Scale {
    float full;
    std::uint16_t maximum;
  };
  const Scale scale = format == 1 ? Scale{255, 255} : format == 4 ? Scale{16320, 16383} : Scale{65280, 65535};
  const float range = config_.rangeHigh - config_.rangeLow;
  return {.gain = Saturate<std::uint32_t>(std::min(scale.full / (range * stddev) * 4096, kGainMax)),
          .offset1 = RoundAway(-mean),
          .offset2 = RoundAway(-(scale.full * config_.rangeLow) / range),
          .minimum = 0,
          .maximum = scale.maximum};
}

void FwDetectorMtPreProc::rotateUpright(const FwDetectorBuffer& source, eCIspFwDetectorFaceOrientation orientation,
                                        const FwDetectorBuffer& destination) const {
  if (!config_.rotatesUpright) orientation = kFaceUpright;
  if (orientation < kFaceUpright || orientation > kFaceUpsideDown) return;
  const std::uint32_t lastRow = source.rows - 1, lastColumn = source.cols - 1;
  const auto at = [&](std::uint32_t row, std::uint32_t column) { return source.Row<const std::uint16_t>(row)[column]; };
  for (std::uint32_t row = 0; row < destination.rows; ++row) {
    auto* out = destination.Row<std::uint16_t>(row);
    if (orientation == kFaceUpright) {
      std::copy_n(source.Row<const std::uint16_t>(row), destination.cols, out);
      continue;
    }
    for (std::uint32_t column = 0; column < destination.cols; ++column) {
      out[column] = orientation == kFaceTurnedPositive   ? at(lastRow - column, row)
                    : orientation == kFaceTurnedNegative ? at(column, lastColumn - row)
                                                         : at(lastRow - row, lastColumn - column);
    }
  }
}
