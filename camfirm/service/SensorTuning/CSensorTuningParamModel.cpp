#include "camfirm/service/SensorTuning/CSensorTuningParamModel.h"

#include <algorithm>

#include "camfirm/bases/MasterSlaveAFEstimatorConfigParams.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/math/Lookup.h"
#include "camfirm/common/misc/Boards.h"

namespace {

using tuning::Tables;

constexpr std::uint16_t kUnitGain = 256;
constexpr std::uint16_t kHalfAStop = 362;  // the root of 2

// Places in sIspNrSharpeningTuning.
constexpr int kBaseLumaKnob = 8;
constexpr int kFirstLumaLevelKnob = 9;
constexpr int kMultiScaleKnob = 14;
constexpr int kSharpeningKnob = 15;

constexpr float kUnitZoom = 1024;
constexpr float kFusionStartZoom = 1.5f;  // from here the second camera's field of view takes part
constexpr float kFusionFullZoom = 2;

bool IsOn(tuning::Boards boards) { return std::ranges::count(boards, ThisBoard().design) != 0; }

std::uint8_t SharpeningAt(float gain) {
  if (!(gain > 0.6f)) return 98;
  return gain >= 1 ? 74 : static_cast<std::uint8_t>((gain - 0.6f) * -24 / 0.4f + 98 + 0.5f);
}

struct Extent {
  std::int32_t width;
  std::int32_t height;
};

// The centre of the image that fusion needs at a zoom of kFusionStartZoom and more.
Extent FusedExtent(float width, float height, float zoom) {
  if (zoom >= kFusionFullZoom) return {Saturate<int>(width / zoom * 1.3f), Saturate<int>(height / zoom * 1.5f)};
  constexpr int kMinWidth = 2486;
  constexpr int kMinHeight = 2082;
  constexpr int kUnzoomedHeight = 2603;
  constexpr float kHalfSensorHeight = 1512;
  return {std::max(Saturate<int>(width / zoom), kMinWidth),
          std::max(kUnzoomedHeight - Saturate<int>((1 - 1 / zoom) * kHalfSensorHeight), kMinHeight)};
}

// Below that zoom: the zoomed image with a margin, grown to the image's aspect ratio.
Extent PaddedExtent(float width, float height, float zoom) {
  constexpr int kMarginAcross = 470;
  constexpr int kMarginDown = 570;
  float across = Saturate<std::uint16_t>(Saturate<std::uint16_t>(Quotient(width, zoom)) + kMarginAcross);
  float down = Saturate<std::uint16_t>(Saturate<std::uint16_t>(Quotient(height, zoom)) + kMarginDown);
  const float aspect = Quotient(width, height);
  if (across / down < aspect)
    across = aspect * down;
  else if (across / down > aspect)
    down = Quotient(across, aspect);
  return {Saturate<int>(std::min(across, width)), Saturate<int>(std::min(down, height))};
}

}  // namespace

CSensorTuningParamModel::CSensorTuningParamModel(const char* name, CObject* parent, const tuning::Model& model)
    : CSensorTuningParam(name, parent), model_(model) {
  sensorId_ = model.id;
}

template <typename Slot, typename Table>
Table* CSensorTuningParamModel::Own(Slot slot, Table* byDefault) const {
  for (const tuning::PlatformTables& variant : model_.platformTables)
    if (slot(variant.tables) && IsOn(variant.boards)) return slot(variant.tables);
  return slot(model_.tables) ? slot(model_.tables) : byDefault;
}

const sLuxCalcParams* CSensorTuningParamModel::LuxCalcParams() {
  return Own([](const Tables& own) { return own.luxCalc; }, CSensorTuningParam::LuxCalcParams());
}

const sAWBTuningParams* CSensorTuningParamModel::AWBParameters() {
  return Own([](const Tables& own) { return own.whiteBalance; }, CSensorTuningParam::AWBParameters());
}

const sToneCurveLuxAdapationTable* CSensorTuningParamModel::ToneCurveLuxAdapationTable() {
  return Own([](const Tables& own) { return own.toneCurveLuxAdaptation; },
             CSensorTuningParam::ToneCurveLuxAdapationTable());
}

const sLSCModulationTable* CSensorTuningParamModel::LSCModulationTable() {
  return Own([](const Tables& own) { return own.shadingModulation; }, CSensorTuningParam::LSCModulationTable());
}

const sLSCLuxModulationTable* CSensorTuningParamModel::LSCLuxModulationTable() {
  return Own([](const Tables& own) { return own.shadingLuxModulation; }, CSensorTuningParam::LSCLuxModulationTable());
}

const sHRDSetting* CSensorTuningParamModel::HRDSetting(bool binned) {
  return Own([=](const Tables& own) { return own.highlightRecovery[binned]; }, CSensorTuningParam::HRDSetting(binned));
}

const sBCFPurpleFringeCoeff* CSensorTuningParamModel::BCFPurpleFringeCoeffGet() {
  return Own([](const Tables& own) { return own.purpleFringe; }, CSensorTuningParam::BCFPurpleFringeCoeffGet());
}

const void* CSensorTuningParamModel::DPCTq6Settings() {
  return Own([](const Tables& own) { return own.defectsTq6; }, CSensorTuningParam::DPCTq6Settings());
}

const void* CSensorTuningParamModel::DPCTq7Settings() {
  return Own([](const Tables& own) { return own.defectsTq7; }, CSensorTuningParam::DPCTq7Settings());
}

const void* CSensorTuningParamModel::SNFSettings() {
  return Own([](const Tables& own) { return own.spatialNoise; }, CSensorTuningParam::SNFSettings());
}

const void* CSensorTuningParamModel::CNRParam() {
  return Own([](const Tables& own) { return own.chromaNoise; }, CSensorTuningParam::CNRParam());
}

const void* CSensorTuningParamModel::TNRCoreParam(std::uint32_t configuration, bool still) {
  return Own([=](const Tables& own) { return own.temporalNoise[still]; },
             CSensorTuningParam::TNRCoreParam(configuration, still));
}

const void* CSensorTuningParamModel::DemosaicParam() {
  return Own([](const Tables& own) { return own.demosaic; }, CSensorTuningParam::DemosaicParam());
}

const sRVFSetting* CSensorTuningParamModel::RVFSetting() {
  return Own([](const Tables& own) { return own.rvf; }, CSensorTuningParam::RVFSetting());
}

const sFSCLSetting* CSensorTuningParamModel::FSCLSetting(std::uint32_t configuration, std::uint16_t gain) {
  return Own([](const Tables& own) { return own.frontScaler; }, CSensorTuningParam::FSCLSetting(configuration, gain));
}

const sLATable* CSensorTuningParamModel::LuxAdaptationTable(std::uint32_t luxScale) {
  return Own([=](const Tables& own) { return own.luxAdaptation[luxScale != 0]; },
             CSensorTuningParam::LuxAdaptationTable(luxScale));
}

const sFocusPeakTrackingSpeedTable* CSensorTuningParamModel::PeakTrackingSpeedTable() {
  return Own([](const Tables& own) { return own.peakTrackingSpeed; }, CSensorTuningParam::PeakTrackingSpeedTable());
}

sAfStatsConfig* CSensorTuningParamModel::GetAfStatsConfig() {
  return Own([](const Tables& own) { return own.afStats; }, CSensorTuningParam::GetAfStatsConfig());
}

const double* CSensorTuningParamModel::LSCPolynomialCoeffGet(std::uint16_t configuration) {
  const auto slot = [=](const Tables& own) {
    const auto all = own.shadingPolynomials;
    return all.empty() ? nullptr : all[std::min<std::size_t>(configuration, all.size() - 1)];
  };
  return Own(slot, CSensorTuningParam::LSCPolynomialCoeffGet(configuration));
}

int CSensorTuningParamModel::MaxGainCap(std::uint32_t configuration, std::uint32_t* gain) {
  if (!model_.highGainUseCases.Has(configuration)) return CSensorTuningParam::MaxGainCap(configuration, gain);
  *gain = model_.highGainCap;
  return 0;
}

int CSensorTuningParamModel::ExposureLimit(std::uint32_t* minRatio, std::uint32_t* maxRatio) {
  if (!model_.limitsHdrRatio) return CSensorTuningParam::ExposureLimit(minRatio, maxRatio);
  *minRatio = kUnitGain;
  *maxRatio = 4 * kUnitGain;
  return 0;
}

std::uint16_t CSensorTuningParamModel::EVMinusGet(std::uint32_t connectionType) {
  return ShiftRight(model_.evMinusConnections, connectionType) & 1 ? kHalfAStop : kUnitGain;
}

std::int16_t CSensorTuningParamModel::BLCOffsetAdjustmentGet(const sMetaData* frame) {
  return model_.blackLevelCurve ? BLCOffsetAdjustmentGet(frame, model_.blackLevelCurve) : 0;
}

void CSensorTuningParamModel::ZeroBiasGet(std::uint16_t* bias, std::uint32_t* range) {
  if (!model_.doubleZeroBias) return CSensorTuningParam::ZeroBiasGet(bias, range);
  *bias = 1024;
  *range = 0x1FC00;
}

void CSensorTuningParamModel::DynamicBLCSettingGet(std::uint16_t configuration, bool* enable) {
  *enable = model_.dynamicBlackLevel.Has(configuration) ||
            (model_.moreDynamicBlackLevel.Has(configuration) && IsOn(model_.withMoreDynamicBlackLevel));
}

std::uint32_t CSensorTuningParamModel::NoiseModelScaleFactorGet(bool first, bool second, std::uint16_t configuration) {
  return model_.unscaledNoiseModel ? kUnitGain
                                   : CSensorTuningParam::NoiseModelScaleFactorGet(first, second, configuration);
}

void CSensorTuningParamModel::IspNrSharpeningGet(sIspNrSharpeningTuning* knobs, bool still, bool temporalFilter,
                                                 std::uint32_t binningV, std::uint32_t binningH, float gain) {
  if (still || temporalFilter) return;
  const tuning::NoiseKnobs& own = model_.noiseKnobs;
  const auto set = [knobs](int knob, std::uint8_t value) {
    if (value != 0) knobs->knobs[knob] = {.value = value, .valid = 1};
  };
  set(kBaseLumaKnob, own.baseLuma);
  for (int level = 0; level < std::ssize(own.lumaLevels); ++level)
    set(kFirstLumaLevelKnob + level, own.lumaLevels[level]);
  set(kSharpeningKnob, own.sharpeningFollowsGain ? SharpeningAt(gain) : own.sharpening);
  if (binningV == 0 || binningH == 0) return;
  set(kMultiScaleKnob, own.binnedMultiScale);
  set(kSharpeningKnob, own.binnedSharpening);
}

// Brackets that are fused later get the neutral knob. Otherwise it rises with the total gain from 32 to 64.
void CSensorTuningParamModel::SNFKnobAdjust(const sMetaData* frame, bool force, std::uint8_t& knob) {
  using enum tuning::SpatialNoiseKnob;
  constexpr std::uint8_t kFusedBracketModes[] = {2, 3, 7, 8};
  constexpr std::int64_t kGains[] = {32 * kUnitGain, 64 * kUnitGain};
  constexpr std::uint8_t kKnobs[] = {140, 180};
  if (model_.spatialNoiseKnob == kFixed) return;
  const sAEMetaData& ae = frame->ae;
  if (ae.bktValid) {
    if (std::ranges::count(kFusedBracketModes, ae.bktMode) != 0) knob = 128;
    return;
  }
  if (model_.spatialNoiseKnob == kFollowsGainOutsideBursts && ae.bktStartsNext) return;
  if (frame->flashActive || force)
    knob = PiecewiseLinear(kGains, kKnobs, std::int64_t{ae.analogGain} * ae.sensorDigitalGain * ae.ispGain >> 16);
}

bool CSensorTuningParamModel::EnableStaticCLUT() { return IsOn(model_.staticClut); }

// The answers are constants, so that tasks which ask for different configurations do not disturb each other.
const sIspConfigurationParam& CSensorTuningParamModel::IspConfigurationParamGet(std::uint32_t configuration) {
  static constexpr sIspConfigurationParam kAnswers[2][2] = {{{0, 0, 1}, {0, 0, 3}}, {{1, 1, 1}, {1, 1, 3}}};
  return kAnswers[model_.preScaledStatistics.Has(configuration)][model_.statisticsInEngine.Has(configuration)];
}

void CSensorTuningParamModel::StatDecimationGet(std::uint16_t configuration, std::uint16_t, std::uint8_t* horizontal,
                                                std::uint8_t* vertical, bool force) {
  const bool forced = force && model_.decimationCanBeForced;
  *horizontal = forced || model_.decimatedAcross.Has(configuration);
  *vertical = forced || model_.decimatedDown.Has(configuration);
}

void CSensorTuningParamModel::CropOptionGet(std::uint16_t configuration, bool* sensorCrop, bool* ispCrop,
                                            std::uint16_t* sensorAlignX, std::uint16_t* sensorAlignY,
                                            std::uint16_t* ispAlignX, std::uint16_t* ispAlignY) {
  const auto rule = std::ranges::find_if(model_.cropRules, [=](const tuning::CropRule& candidate) {
    return candidate.useCases.Has(configuration) && (candidate.onlyOn.empty() || IsOn(candidate.onlyOn));
  });
  const tuning::CropOption option = rule != model_.cropRules.end() ? rule->option : tuning::CropOption{};
  *sensorCrop = option.sensorCrop;
  *ispCrop = option.ispCrop;
  *sensorAlignX = option.sensorAlignX;
  *sensorAlignY = option.sensorAlignY;
  *ispAlignX = option.ispAlignX;
  *ispAlignY = option.ispAlignY;
}

void CSensorTuningParamModel::SensorCropLimitGet(std::uint16_t configuration, std::uint16_t width, std::uint16_t height,
                                                 std::uint16_t zoom, std::uint16_t* limitX, std::uint16_t* limitY) {
  if (!model_.cropFollowsZoom.Has(configuration))
    return CSensorTuningParam::SensorCropLimitGet(configuration, width, height, zoom, limitX, limitY);
  const float factor = zoom / kUnitZoom;
  const Extent kept = factor < kFusionStartZoom ? Extent{width, height} : FusedExtent(width, height, factor);
  *limitX = Saturate<std::uint16_t>((width - kept.width) / 2);
  *limitY = Saturate<std::uint16_t>((height - kept.height) / 2);
}

void CSensorTuningParamModel::FusionPaddingRequirementGet(std::uint16_t configuration, std::uint16_t width,
                                                          std::uint16_t height, std::uint16_t zoom,
                                                          std::uint16_t* paddingX, std::uint16_t* paddingY) {
  if (!model_.cropFollowsZoom.Has(configuration))
    return CSensorTuningParam::FusionPaddingRequirementGet(configuration, width, height, zoom, paddingX, paddingY);
  const float factor = zoom / kUnitZoom;
  Extent needed = factor < kFusionStartZoom ? PaddedExtent(width, height, factor) : FusedExtent(width, height, factor);
  if (IsOn(model_.withWiderPadding))
    needed = {std::min<int>(needed.width * 11 / 10, width), std::min<int>(needed.height * 11 / 10, height)};
  *paddingX = Saturate<std::uint16_t>(needed.width);
  *paddingY = Saturate<std::uint16_t>(needed.height);
}

bool CSensorTuningParamModel::MSEstimatorDefaultSlopeGet(float* slope) {
  if (model_.estimator.hasSlope) *slope = 2.72f;
  return model_.estimator.hasSlope;
}

bool CSensorTuningParamModel::MSEstimatorDefaultOffsetGet(float* offset) {
  if (!model_.estimator.hasConfiguration) return false;
  *offset = IsOn(model_.estimator.withShorterSlave) ? -4.8f : -4.2f;
  return true;
}

bool CSensorTuningParamModel::MSEstimatorConfigGet(MasterSlaveAFEstimatorConfigParams* parameters) {
  if (!model_.estimator.hasConfiguration) return false;
  const bool shorter = IsOn(model_.estimator.withShorterSlave);
  *parameters = {.slopeProcessNoise = 6.25e-6f,
                 .offsetProcessNoise = 8.1e-5f,
                 .offsetVarianceMin = 1.6e-5f,
                 .offsetVarianceMax = 0.0025f,
                 .masterMax = 4.08f,
                 .slaveMin = shorter ? 5.95f : 6.51f,
                 .slaveMax = shorter ? 6.15f : 6.75f,
                 .reinitVarianceCap = parameters->reinitVarianceCap};
  return true;
}
