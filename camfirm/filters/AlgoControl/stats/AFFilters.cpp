#include "camfirm/filters/AlgoControl/stats/AFFilters.h"

#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/filters/AlgoControl/stats/StatUnit.h"
#include "camfirm/service/CTuningParamService.h"

namespace algoctl {
namespace {

using Drv = CISPFEStatsDrv;
using KernelPair = std::int16_t[2][9];  // horizontal and vertical, 2.14

constexpr KernelPair kSobel = {{-4916, 0, 4916, -16384, 0, 16384, -4916, 0, 4916},
                               {-4916, -16384, -4916, 0, 0, 0, 4916, 16384, 4916}};
constexpr KernelPair kDifference = {{-16384, 16384, 0, -16384, 16384, 0, 0, 0, 0},
                                    {-16384, -16384, 0, 16384, 16384, 0, 0, 0, 0}};
constexpr std::uint32_t kKernelModeDifference = 2;
constexpr std::uint32_t kFactorBits = 14;
constexpr std::uint32_t kInputDefault = 0, kInputTuned = 1;

// The entries of the header's afFilterSetIndex.
enum BandIndex { kHorizontal, k2D, kBandPass0, kBandPass1, kHorizontalIir, kVerticalIir };

struct Bits {
  bool operator[](unsigned bit) const { return word >> bit & 1; }
  std::uint8_t Pair(unsigned lowBit) const { return word >> lowBit & 3; }

  std::uint32_t word;
};

void KernelsProgram(Drv& drv, const KernelPair& bayerLuma, const KernelPair& cameraLuma) {
  for (std::uint16_t filter : {0, 1}) drv.SetAF2DFilterCoef(FE_AF_BAYER_LUMA, filter, bayerLuma[filter]);
  for (std::uint16_t filter : {0, 1}) drv.SetAF2DFilterCoef(FE_AF_CAMERA_LUMA, filter, cameraLuma[filter]);
}

void SumModesProgram(Drv& drv, Bits sum) {
  constexpr std::uint16_t kAllWindows = 0xFFFF;
  drv.AFHorzFiltSumModeSet(kAllWindows, sum[0], sum[1], sum[2], sum[3]);
  for (std::uint16_t window = 0; window < kFEStatsAFWindows; ++window) {
    drv.AFBayerYSumModeSet(window, sum[4], sum[5]);
    drv.AFCamYSumModeSet(window, sum[6], sum[7]);
  }
  drv.AFSumEnableSet(sum[8]);
  drv.AFSum2EnableSet(sum[9]);
  drv.AFCountValidPixEnableSet(sum[10]);
  drv.AFCountCamYValidPixEnableSet(sum[11]);
  for (std::uint16_t window = 0; window < kFEStatsAFWindows; ++window)
    drv.AFBayerY_FIRBP_HIIR_VIIR_SumModeSet(window, sum[12], sum[13], sum[14], sum[15]);

  drv.AFTileConfigHorizSumModeSet(sum[0], sum[1], sum[2], sum[3]);
  drv.AFTileConfigBayerYSumModeSet(sum[4], sum[5], sum[12], sum[13], sum[14], sum[15]);
  drv.AFTileConfigCamYSumModeSet(sum[6], sum[7]);
  drv.AFTileCountValidPixEnableSet(sum[10]);
  drv.AFTileCountCamYValidPixEnableSet(sum[11]);
}

void FilterModesProgram(Drv& drv, const sAfStatsConfig& config) {
  const Bits threshold{config.thresholdModes}, on{config.filterEnables}, bandPass{config.bandPassConfig};
  drv.AFThdModeSet(threshold[0], threshold[1], threshold[2], threshold[3], threshold[4], threshold[5]);
  drv.AFHorzFiltEnableSet(on[4], on[5], on[6], on[7]);
  drv.AFCamYFiltEnableSet(on[8], on[9]);
  drv.AFBayerYFiltEnableSet(on[10], on[11]);
  drv.AFBayerYBPFiltEnableSet(on[12], on[13]);
  drv.AFBayerYHIIRFiltEnableSet(on[14]);
  drv.AFBayerYVIIRFiltEnableSet(on[15]);
  drv.AFFiltIIRBoundarySet(config.iirBoundaryMode & 1);
  drv.AFYBPConfigSet(bandPass[0], bandPass.Pair(1), bandPass[16], bandPass.Pair(17));
  drv.AFbayerYCSCCoeffSet(config.bayerToLuma);
}

void ClipsProgram(Drv& drv, const sAfStatsConfig& config, const sMetaData& meta) {
  constexpr std::uint16_t kDefaultClip = 0xFF9C;
  const bool tuned = meta.afClipConfigMode == 1 && !meta.afClipFromConfigOff;
  const std::uint16_t horizontal = tuned ? config.horizontalClip : kDefaultClip;
  drv.AFHorzClipThresSet(horizontal, horizontal, horizontal);
  drv.AFCamYFiltClipThresSet(tuned ? config.cameraYClip : kDefaultClip);
  drv.AFBayerYFiltClipThresSet(tuned ? config.bayerYClip : kDefaultClip);
}

void OutputsProgram(Drv& drv, sAfStatsConfig& config) {
  constexpr bool kWrite = true;
  const Bits camera{config.cameraYOutputFunctions}, bayer{config.bayerYOutputFunctions};
  drv.AFCamYOutputFunctionSet(camera[0], camera[1], camera[4], camera[5]);
  drv.AFBayerYOutputFunctionSet(bayer[0], bayer[1], bayer[4], bayer[8], bayer[9], bayer[12]);
  drv.AFBayerY_FIRBP_VIIR_OutputFunctionSet(bayer[2], bayer[3], bayer[5], bayer[10], bayer[11], bayer[13]);
  drv.AFLutMemAccess(config.lut, 0, std::size(config.lut), kWrite);
  drv.AFLutEnable(true);
}

void SingleBandFiltersProgram(Drv& drv, const sAfStatsConfig& config) {
  std::int16_t rows[4][4];
  for (auto& row : rows) std::ranges::copy(config.horizontal.coefficients, row);
  drv.AFHorzFiltCoefSet(rows);
  const std::uint16_t threshold = config.horizontal.threshold;
  drv.AFHorzFiltThdSet(threshold, threshold, threshold, threshold);

  KernelsProgram(drv, config.filter2D.coefficients, config.filter2D.coefficients);
  drv.AFbayerYThdF0Set(config.filter2D.bayerYThreshold);
  drv.AFbayerYThdF1Set(config.filter2D.bayerYThreshold);
  drv.AFcamYThdF0Set(config.filter2D.cameraYThreshold);
  drv.AFcamYThdF1Set(config.filter2D.cameraYThreshold);
}

void BandPassProgram(Drv& drv, const sAfStatsConfig::BandPassBand& first, const sAfStatsConfig::BandPassBand& second) {
  drv.SetAFYBPHorizCoeff(FE_AF_BAYER_LUMA, 0, first.horizontal);
  drv.SetAFYBPHorizCoeff(FE_AF_BAYER_LUMA, 1, second.horizontal);
  drv.SetAFYBPVertCoeff(FE_AF_BAYER_LUMA, 0, first.vertical);
  drv.SetAFYBPVertCoeff(FE_AF_BAYER_LUMA, 1, second.vertical);
  drv.AFbayerYBPThdSet(0, first.threshold);
  drv.AFbayerYBPThdSet(1, second.threshold);
}

// Returns the first band whose range contains the gain, or else the first of all.
std::uint8_t BandOf(const auto& bands, std::uint32_t gain) {
  for (std::uint8_t band = 0; band < std::size(bands); ++band)
    if (gain >= bands[band].gain.low && gain <= bands[band].gain.high) return band;
  return 0;
}

void GainBandsProgram(const StatUnit& unit, const sAfStatsConfig& config, std::uint32_t gain) {
  auto& used = unit.header.afFilterSetIndex;
  const std::uint8_t band = used[kBandPass0] = used[kBandPass1] = BandOf(config.bandPass[0], gain);
  BandPassProgram(unit.drv, config.bandPass[0][band], config.bandPass[1][band]);

  const std::uint8_t iir = used[kHorizontalIir] = used[kVerticalIir] = BandOf(config.iir[0], gain);
  const sAfStatsConfig::IirBand &horizontal = config.iir[0][iir], &vertical = config.iir[1][iir];
  unit.drv.AFHIIRCoeffSet(FE_AF_BAYER_LUMA, 0, horizontal.coefficients);
  unit.drv.AFVIIRCoeffSet(FE_AF_BAYER_LUMA, 0, vertical.coefficients);
  unit.drv.AFhiirBayerYThdSet(horizontal.threshold);
  unit.drv.AFviirBayerYThdSet(vertical.threshold);
}

// The frame's total gain, 8.8, up to the sensor's cap.
std::uint16_t BandGain(CSensorTuningParam& tuning, const sMetaData& meta) {
  std::uint32_t cap = 0;
  tuning.MaxGainCap(meta.gainCapMode, &cap);
  const std::uint64_t total = std::uint64_t{meta.ae.analogGain} * meta.ae.sensorDigitalGain * meta.ae.ispGain >> 16;
  return Saturate<std::uint16_t>(std::min<std::uint64_t>(total, std::max<std::uint32_t>(cap, meta.gainCapMin)));
}

}  // namespace

void AfGainedFiltersProgram(const StatUnit& unit, const ChannelFactors& factors) {
  const StatInstance& stat = unit.stat;
  const std::uint32_t byRow[] = {factors.green, factors.red, factors.blue, factors.green};
  std::int16_t rows[4][4];
  for (std::size_t row = 0; row < 4; ++row)
    for (std::size_t tap = 0; tap < 4; ++tap)
      rows[row][tap] = byRow[row] * stat.afHorzFiltCoef[4 * row + tap] >> kFactorBits;
  unit.drv.AFHorzFiltCoefSet(rows);

  const std::uint32_t byColour[] = {factors.red, factors.green, factors.blue};
  std::int16_t weights[3];
  for (std::size_t colour = 0; colour < 3; ++colour)
    weights[colour] = byColour[colour] / 2 * stat.afBayerYBase[colour] >> kFactorBits;
  unit.drv.AFbayerYCSCCoeffSet(weights);
}

void AfDefaultKernelsProgram(const StatUnit& unit, const sMetaData& meta) {
  constexpr std::uint16_t kNoClip = 0xFFFF, kClip = 62000;
  KernelsProgram(unit.drv, meta.afKernelMode == kKernelModeDifference ? kDifference : kSobel, kSobel);
  if (unit.instance != 1 || !meta.afClipInstance1) return;
  const std::uint16_t beforeGain = Quotient<std::uint32_t>(kClip * kUnityQ8, meta.ae.ispGain);
  unit.drv.AFBayerYFiltClipThresSet(kNoClip);
  unit.drv.AFCamYFiltClipThresSet(kClip);
  unit.drv.AFHorzClipThresSet(beforeGain, beforeGain, beforeGain);
}

void AfSensorFiltersProgram(const StatUnit& unit, const sMetaData& meta) {
  static constexpr sAfStatsConfig::BandPassBand kPassThrough = {{}, {8192}, {0, 1, 0}, 0, {}};
  Drv& drv = unit.drv;
  if (!meta.afUseSensorConfig) {
    drv.AFInSelSet(kInputDefault);
    drv.AFLutEnable(false);
    return;
  }
  std::ranges::fill(unit.header.afFilterSetIndex, 0);
  drv.AFInSelSet(kInputTuned);
  const CTuningParamService* tunings = CTuningParamService::instance;
  if (CSensorTuningParam* tuning = tunings ? tunings->TuningParamsByID(meta.sensorId) : nullptr) {
    sAfStatsConfig& config = *tuning->GetAfStatsConfig();
    SumModesProgram(drv, {config.sumFlags});
    FilterModesProgram(drv, config);
    ClipsProgram(drv, config, meta);
    OutputsProgram(drv, config);
    SingleBandFiltersProgram(drv, config);
    GainBandsProgram(unit, config, BandGain(*tuning, meta));
  }
  if (meta.afYbpPassThrough) BandPassProgram(drv, kPassThrough, kPassThrough);
}

}  // namespace algoctl
