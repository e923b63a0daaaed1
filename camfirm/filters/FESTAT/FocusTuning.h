#pragma once

#include <algorithm>
#include <cstdint>

#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/FE/FEStatConfig.h"
#include "camfirm/drivers/FE/FEStats.h"
#include "camfirm/service/CTuningParamService.h"

// The focus filters of a sensor's tuning. `driver` is that of the front end's statistics unit or of the engine's, which
// have the same operations.
namespace festat {
namespace tuning {

// A word of the tuning whose bits are switches.
struct Switches {
  bool operator[](std::uint32_t bit) const { return word >> bit & 1; }
  std::uint32_t word;
};

// The tuning's sum flags lie as in a focus window's control word.
void SumModesWrite(auto& driver, Switches sum) {
  constexpr std::uint16_t kAllWindows = 0xFFFF;
  driver.AFHorzFiltSumModeSet(kAllWindows, sum[0], sum[1], sum[2], sum[3]);
  for (std::uint16_t window = 0; window < kFEStatsAFWindows; ++window) {
    driver.AFBayerYSumModeSet(window, sum[4], sum[5]);
    driver.AFCamYSumModeSet(window, sum[6], sum[7]);
  }
  driver.AFSumEnableSet(sum[8]);
  driver.AFSum2EnableSet(sum[9]);
  driver.AFCountValidPixEnableSet(sum[10]);
  driver.AFCountCamYValidPixEnableSet(sum[11]);
  for (std::uint16_t window = 0; window < kFEStatsAFWindows; ++window)
    driver.AFBayerY_FIRBP_HIIR_VIIR_SumModeSet(window, sum[12], sum[13], sum[14], sum[15]);
  driver.AFTileConfigHorizSumModeSet(sum[0], sum[1], sum[2], sum[3]);
  driver.AFTileConfigBayerYSumModeSet(sum[4], sum[5], sum[12], sum[13], sum[14], sum[15]);
  driver.AFTileConfigCamYSumModeSet(sum[6], sum[7]);
  driver.AFTileCountValidPixEnableSet(sum[10]);
  driver.AFTileCountCamYValidPixEnableSet(sum[11]);
}

void FilterModesWrite(auto& driver, const sAfStatsConfig& config) {
  const Switches threshold{config.thresholdModes}, on{config.filterEnables}, bandPass{config.bandPassConfig};
  driver.AFThdModeSet(threshold[0], threshold[1], threshold[2], threshold[3], threshold[4], threshold[5]);
  driver.AFHorzFiltEnableSet(on[4], on[5], on[6], on[7]);
  driver.AFCamYFiltEnableSet(on[8], on[9]);
  driver.AFBayerYFiltEnableSet(on[10], on[11]);
  driver.AFBayerYBPFiltEnableSet(on[12], on[13]);
  driver.AFBayerYHIIRFiltEnableSet(on[14]);
  driver.AFBayerYVIIRFiltEnableSet(on[15]);
  driver.AFFiltIIRBoundarySet(config.iirBoundaryMode & 1);
  driver.AFYBPConfigSet(bandPass[0], bandPass.word >> 1 & 3, bandPass[16], bandPass.word >> 17 & 3);
  driver.AFbayerYCSCCoeffSet(config.bayerToLuma);
}

void ClipLevelsWrite(auto& driver, const sAfStatsConfig& config, bool tuned) {
  constexpr std::uint16_t kDefaultClip = 0xFF9C;
  const std::uint16_t horizontal = tuned ? config.horizontalClip : kDefaultClip;
  driver.AFHorzClipThresSet(horizontal, horizontal, horizontal);
  driver.AFCamYFiltClipThresSet(tuned ? config.cameraYClip : kDefaultClip);
  driver.AFBayerYFiltClipThresSet(tuned ? config.bayerYClip : kDefaultClip);
}

void OutputFunctionsWrite(auto& driver, sAfStatsConfig& config) {
  const Switches camera{config.cameraYOutputFunctions}, bayer{config.bayerYOutputFunctions};
  driver.AFCamYOutputFunctionSet(camera[0], camera[1], camera[4], camera[5]);
  driver.AFBayerYOutputFunctionSet(bayer[0], bayer[1], bayer[4], bayer[8], bayer[9], bayer[12]);
  driver.AFBayerY_FIRBP_VIIR_OutputFunctionSet(bayer[2], bayer[3], bayer[5], bayer[10], bayer[11], bayer[13]);
  driver.AFLutMemAccess(config.lut, 0, sAfStatsConfig::kLutEntries, true);
  driver.AFLutEnable(true);
}

void FixedFiltersWrite(auto& driver, const sAfStatsConfig& config) {
  std::int16_t horizontal[4][4];
  for (auto& filter : horizontal) std::ranges::copy(config.horizontal.coefficients, filter);
  driver.AFHorzFiltCoefSet(horizontal);
  const auto threshold = static_cast<std::uint16_t>(config.horizontal.threshold);
  driver.AFHorzFiltThdSet(threshold, threshold, threshold, threshold);

  for (eFEAF2DFitlerColorSpace space : {FE_AF_BAYER_LUMA, FE_AF_CAMERA_LUMA})
    for (std::uint16_t filter : {0, 1}) driver.SetAF2DFilterCoef(space, filter, config.filter2D.coefficients[filter]);
  driver.AFbayerYThdF0Set(config.filter2D.bayerYThreshold);
  driver.AFbayerYThdF1Set(config.filter2D.bayerYThreshold);
  driver.AFcamYThdF0Set(config.filter2D.cameraYThreshold);
  driver.AFcamYThdF1Set(config.filter2D.cameraYThreshold);
}

void BandPassWrite(auto& driver, std::uint16_t filter, const sAfStatsConfig::BandPassBand& band) {
  driver.SetAFYBPHorizCoeff(FE_AF_BAYER_LUMA, filter, band.horizontal);
  driver.SetAFYBPVertCoeff(FE_AF_BAYER_LUMA, filter, band.vertical);
  driver.AFbayerYBPThdSet(filter, band.threshold);
}

// Returns the first band whose range holds the gain, or else 0.
template <typename Band>
std::uint8_t BandOf(const Band (&bands)[sAfStatsConfig::kBands], std::uint16_t gain) {
  for (std::uint8_t i = 0; i < std::size(bands); ++i)
    if (bands[i].gain.low <= gain && gain <= bands[i].gain.high) return i;
  return 0;
}

// The frame's total gain, 8.8, up to the sensor's cap.
inline std::uint16_t TotalGain(const sMetaData& meta, CSensorTuningParam& tuning) {
  std::uint32_t cap = 0;
  tuning.MaxGainCap(meta.configIndex, &cap);
  const std::uint64_t gain = std::uint64_t{meta.ae.analogGain} * meta.ae.sensorDigitalGain * meta.ae.ispGain >> 16;
  return Saturate<std::uint16_t>(std::min<std::uint64_t>(gain, std::max<std::uint32_t>(cap, meta.gainCapMin)));
}

// Notes the bands that the frame's gain selects in the header.
void FiltersWrite(auto& driver, _FE_3A_Stats_Tq11& header, const sMetaData& meta, CSensorTuningParam& tuning) {
  sAfStatsConfig& config = *tuning.GetAfStatsConfig();
  SumModesWrite(driver, {config.sumFlags});
  FilterModesWrite(driver, config);
  ClipLevelsWrite(driver, config, meta.afClipConfigMode == 1 && !meta.afClipFromConfigOff);
  OutputFunctionsWrite(driver, config);
  FixedFiltersWrite(driver, config);

  const std::uint16_t gain = TotalGain(meta, tuning);
  const std::uint8_t bandPass = BandOf(config.bandPass[0], gain), iir = BandOf(config.iir[0], gain);
  std::ranges::copy(std::initializer_list<std::uint8_t>{0, 0, bandPass, bandPass, iir, iir}, header.afFilterSetIndex);
  for (std::uint16_t filter : {0, 1}) BandPassWrite(driver, filter, config.bandPass[filter][bandPass]);
  driver.AFHIIRCoeffSet(FE_AF_BAYER_LUMA, 0, config.iir[0][iir].coefficients);
  driver.AFVIIRCoeffSet(FE_AF_BAYER_LUMA, 0, config.iir[1][iir].coefficients);
  driver.AFhiirBayerYThdSet(config.iir[0][iir].threshold);
  driver.AFviirBayerYThdSet(config.iir[1][iir].threshold);
}

}  // namespace tuning

// Programs the tuned filters if focus uses the new statistics, and else selects the default input. A frame that holds
// the focus statistics changes nothing.
void FocusTuningApply(auto& driver, _FE_3A_Stats_Tq11& header, const sMetaData& meta) {
  constexpr std::uint32_t kDefaultInput = 0, kTunedInput = 1;
  static constexpr sAfStatsConfig::BandPassBand kPassThrough = {{}, {8192}, {0, 1, 0}, 0, {}};
  if (meta.afStatsHold) return;
  driver.AFInSelSet(meta.af.newStatsReport ? kTunedInput : kDefaultInput);
  if (!meta.af.newStatsReport) {
    driver.AFLutEnable(false);
    return;
  }
  std::ranges::fill(header.afFilterSetIndex, 0);
  const CTuningParamService* service = CTuningParamService::instance;
  if (CSensorTuningParam* sensor = service ? service->TuningParamsByID(meta.sensorId) : nullptr)
    tuning::FiltersWrite(driver, header, meta, *sensor);
  if (meta.af.brovixReport)
    for (std::uint16_t filter : {0, 1}) tuning::BandPassWrite(driver, filter, kPassThrough);
}

}  // namespace festat
