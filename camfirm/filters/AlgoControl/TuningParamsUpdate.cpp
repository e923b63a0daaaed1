// Picks the knobs, enables and strengths that are in force for a frame.

#include <cmath>

#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/AlgoControlLog.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"

using namespace algoctl;

namespace {

constexpr char kLogSource[] = "filters/AlgoControl/CAlgoControl";

void UseCaseApply(sAlgoControlChDescr& ch, sMetaData& meta) {
  const bool plainStill = ch.frame.stillInProgress && !meta.ae.bktStartsNext;
  ch.defects.pdcRawEnableActive = !ch.frame.flashPass && ch.defects.pdcRawEnable[PathOf(plainStill)];
  ch.defects.fpcDataEnableActive = !ch.frame.flashPass && ch.defects.fpcDataEnable[PathOf(plainStill)];

  const UseCase use = meta.takesReference ? kUseAlternative : ch.frame.stillInProgress ? kUseStill : kUsePreview;
  ch.colour.toneCurveType = kToneCurve709;
  ch.colour.toneCurve709Active = false;
  ch.colour.sqrtToneCurveActive = meta.flashActive ? ch.frame.flashPass : plainStill && ch.colour.sqrtToneCurveEnable;
  ch.colour.lceKnobActive = ch.colour.lceKnob[use];
  meta.ltmProcModeOut = ch.ltm.ltmProcMode;
  ch.noise.shKnobActive = ch.noise.shKnob[use];
  ch.noise.mbnrStrengthActive = &ch.noise.mbnr[use].strengths;
  ch.noise.mbnrEnableActive = ch.noise.mbnrHwEnable[use];
  ch.raw.rnfKnobActive = ch.raw.rnfStrength[use];
}

// The black-level block stretches the range above the black level to 57,087 codes. digitalGainRatio (8.8) is the gain
// of highlight recovery, or 1.0, divided by that stretch.
void GainsUpdate(Topic<RawFields>& raw, const sMetaData& meta) {
  constexpr std::int32_t kWhite = 0xFFFF;
  constexpr std::int32_t kStretchedRange = 57087;
  const sAEMetaData& ae = meta.ae;
  raw.demosaicTotalGain =
      Saturate<std::uint32_t>(FixedToFloat<8>(ae.analogGain) * 256.0f * FixedToFloat<8>(ae.sensorDigitalGain) *
                              FixedToFloat<8>(ae.ispGain) * FixedToFloat<8>(meta.gainWord4));
  raw.wbGainProduct = meta.gainWord4 * ae.ispGain >> 8;

  const std::int64_t gain = meta.hrActive ? meta.hrGain >> 4 : kUnityQ8;
  const std::int64_t range = std::int64_t{kWhite} - raw.blcLevel[0] - meta.rawPedestal - raw.blcState;
  const std::int64_t stretch = range > 0 ? (kStretchedRange << 12) / range : 0;  // 4.12
  raw.digitalGainRatio = Quotient(gain << 12, stretch);
}

float LumaScaleOf(const sAlgoControlChDescr& ch) {
  const auto& sizes = ch.sizes;
  const float input = static_cast<float>(sizes.fsclInputCrop.width) * sizes.fsclInputCrop.height;
  if (!sizes.fsclOutputSizeSet || ch.frame.stillInProgress || input == 0) return 1.0f;
  return std::sqrt(static_cast<float>(sizes.fsclOutputSize.width) * sizes.fsclOutputSize.height / input);
}

}  // namespace

void CAlgoControl::TuningParamsUpdate(Channel& ch, sMetaData& meta) {
  UseCaseApply(ch, meta);
  if (IsBracketTuned(ch, meta)) BracketTuningApply(ch, meta);
  GainsUpdate(ch.raw, meta);
  ch.noise.lumaScale = LumaScaleOf(ch);
  ch.colour.sqrtToneCurveLatched = ch.colour.sqrtToneCurveActive;
}

void CAlgoControl::BracketTuningApply(Channel& ch, sMetaData& meta) {
  if (meta.ae.bktIndex >= ch.bracketingTuning.count) {
    ALGO_ERROR("uBracketingCount[%d] smaller total tuning bracketing count[%d]!!!", meta.ae.bktIndex,
               ch.bracketingTuning.count);
    return;
  }
  BracketTuning& tuning = ch.bracketingTuning.entries[meta.ae.bktIndex];
  ch.noise.mbnrStrengthActive = &tuning.mbnrStrengths;
  ch.noise.mbnrEnableActive = tuning.mbnrMode != kMbnrModeOff;
  ch.noise.shKnobActive = tuning.shKnob;
  ch.raw.rnfKnobActive = tuning.rnfKnob;
  ch.defects.pdcRawEnableActive = tuning.pdcRawEnable;
  ch.defects.fpcDataEnableActive = tuning.fpcDataEnable;
  ch.colour.lceKnobActive = tuning.lceKnob;
  ch.colour.toneCurve709Active = tuning.toneCurve709;
  meta.ltmProcModeOut = tuning.ltmProcMode;

  if (tuning.toneCurve709) {
    if (tuning.toneCurveType != kToneCurve709) ALGO_ERROR("Not supported type %d, force to 709", tuning.toneCurveType);
  } else if (tuning.toneCurveType == kToneCurve709) {
    ALGO_ERROR("ToneCurve 709 is not supported, sqrtToneCurve %d", ch.colour.sqrtToneCurveActive);
  } else {
    ch.colour.sqrtToneCurveActive = tuning.toneCurveType == kToneCurveSqrt;
  }
}
