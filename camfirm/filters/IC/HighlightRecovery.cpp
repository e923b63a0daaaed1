#include "camfirm/filters/IC/HighlightRecovery.h"

#include <algorithm>

#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/math/FixedPoint.h"

namespace {

constexpr float kRatioWithoutSecondExposure = 63.0f;
constexpr float kBlendMin = 0.6f;
constexpr float kBlendMax = 0.999f;
constexpr float kBlendRange = 0.399f;
constexpr std::uint16_t kClipLevel = 0xdeff;
constexpr float kClipGain = 1.1479846f;  // Full scale over the clip level.

float Product(std::uint32_t exposure, std::uint16_t gain) { return static_cast<float>(exposure) * gain; }

}  // namespace

void HighlightRecoveryCompute(sMetaData& record, bool keepGain) {
  const sAEMetaData& ae = record.ae;
  sHighlightRecovery& hr = record.highlight;
  hr.clipLevel = kClipLevel;
  hr.clipGain = kClipGain;
  hr.pedestal = record.blackLevel;
  hr.pedestalGain = Quotient(65535.0f, 65535.0f - record.blackLevel);

  hr.exposureRatio = ae.sifrExposure && ae.sifrAnalogGain
                         ? Product(ae.exposure, ae.analogGain) / Product(ae.sifrExposure, ae.sifrAnalogGain)
                         : kRatioWithoutSecondExposure;
  hr.aeFactor = ae.sifrBlend;
  if (!keepGain) {
    const float gain = std::max(hr.exposureRatio - 1.0f, 0.0f) * hr.aeFactor + 1.0f;
    record.hrGain = std::min(FloatToFixed<12, std::uint16_t>(gain), hr.gainLimit);
  }

  const float limit = FixedToFloat<12>(hr.gainLimit);
  const float headroom = limit - FixedToFloat<12>(record.hrGain);
  hr.blend =
      limit == 1.0f ? kBlendMax : Clamp(headroom / (limit - 1.0f) * kBlendRange + kBlendMin, kBlendMin, kBlendMax);

  const auto normalised = [&](int colour) {
    return Quotient(static_cast<float>(record.awb.calibratedGains[colour]), static_cast<float>(record.hrGain));
  };
  hr.gains[0] = normalised(0);
  hr.gains[1] = (normalised(1) + normalised(2)) * 0.5f;
  hr.gains[2] = normalised(3);
}
