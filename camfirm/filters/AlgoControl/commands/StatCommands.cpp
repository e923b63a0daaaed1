// The settings of the statistics unit's stages, filters and histograms. Regions and windows have files of their own.

#include <cstring>

#include "camfirm/common/misc/BlackLevelRange.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/filters/AlgoControl/commands/StatCommand.h"

using namespace algoctl;

namespace {

constexpr std::uint32_t kPixelFilters = 8;
constexpr std::uint32_t k2DFilters = 2;  // in each colour space
constexpr std::uint8_t kShiftMax = 15;   // coordinates have 16 bits

bool Is2DFilter(eFEAF2DFitlerColorSpace space, std::uint16_t filter) {
  return space <= FE_AF_BAYER_LUMA && filter < k2DFilters;
}

void StageConfig(CISPGOCDrv& stage, eColorChannel colour, std::uint16_t gain, std::uint32_t offset,
                 std::uint32_t secondOffset, std::uint32_t lowClip, std::uint32_t highClip) {
  if (colour > COLOR_GB) return;
  stage.GainSet(colour, gain);
  stage.OffsetsSet(colour, offset, secondOffset);
  stage.ClipsSet(colour, lowClip, highClip);
}

// The offset is measured in intervals here, which are a pixel shorter than the cells of a frame's own grid.
void ShadingGridConfig(const StatUnit& unit, const sCLSCConfig& config) {
  unit.stat.lscGridCopy = {config.gridIntervalX, config.gridIntervalY, config.gridOffsetX,
                           config.gridOffsetY,   config.gridSpacingX,  config.gridSpacingY};
  const DecimatedAxis x = unit.X(), y = unit.Y();
  CISPLSCDrv& shading = unit.Lsc();
  shading.GridIntervalSet(x.GridStep(config.gridIntervalX), y.GridStep(config.gridIntervalY));
  shading.GridOffsetSet(x.GridPhase(config.gridOffsetX, config.gridIntervalX >> x.shift),
                        y.GridPhase(config.gridOffsetY, config.gridIntervalY >> y.shift));
  shading.GridSpacingSet(config.gridSpacingX >> x.shift, config.gridSpacingY >> y.shift);
  shading.ConfigFirstPix(static_cast<eFEFirstPixelType>(config.firstPixel));
  shading.LSCTableSet(reinterpret_cast<void*>(config.tableAddress), config.tableSize);
}

}  // namespace

int CAlgoControl::StatEnable(std::uint64_t channel, std::uint8_t instance, bool enable) {
  return StatExecute(eAlgoControlCmd::StatEnable, channel, instance,
                     [&](StatInstance& stat) { stat.statEnable = enable; });
}

int CAlgoControl::StatConfigGet(std::uint64_t channel, std::uint8_t instance, sCFEStatConfig* config) {
  return Execute(eAlgoControlCmd::StatConfigGet, channel, [&](Channel& ch) {
    if (instance >= kStatInstances) return;
    StatHdrBufferFill(ch, instance);
    *config = {.size = ch.stat[instance].statBufferSize};
  });
}

// The caller waits until the statistics intake has filled its memory, or until the channel stops.
int CAlgoControl::StatColorHistCapture(std::uint64_t channel, std::uint8_t instance, std::uint32_t* histogram) {
  const int result = Execute(eAlgoControlCmd::StatColorHistCapture, channel, [&](Channel& ch) -> int {
    if (instance >= kStatInstances || !ch.stat[instance].statEnable) return 0;  // the statistics filter has the block
    StatInstance& stat = ch.stat[instance];
    if (!ch.started || !stat.statHeader.colourHistOn || stat.colorHistCaptureRequest) return kFailed;
    stat.colorHistCaptureRequest = true;
    stat.colorHistCaptureDest = histogram;
    ReplyDefer(eAlgoControlCmd::StatColorHistCapture, ch);
    return 0;
  });
  if (result != 0)
    Execute(eAlgoControlCmd::StatColorHistCapture, channel, [&](Channel& ch) {
      for (StatInstance& stat : ch.stat)
        if (stat.colorHistCaptureDest == histogram) stat.colorHistCaptureRequest = false;
    });
  return result;
}

int CAlgoControl::StatDPRConfig(std::uint64_t channel, std::uint8_t instance, eFEStatsChannel colour,
                                std::uint8_t threshold, std::uint16_t value, bool) {
  return StatExecute(eAlgoControlCmd::StatDPRConfig, channel, instance, [&](CISPFEStatsDrv& drv) {
    if (colour <= FE_STATS_ALL_CHANNELS) drv.DPRThresholdSet(colour, threshold, value);
  });
}

int CAlgoControl::AWBAEPixelFilterSel(std::uint64_t channel, std::uint8_t instance, std::uint32_t window,
                                      const sCFEStatPixelFilterSelect* select, bool) {
  return StatExecute(eAlgoControlCmd::AWBAEPixelFilterSel, channel, instance, [&](CISPFEStatsDrv& drv) {
    const auto& [a, b, c, d] = select->select;
    if (window < kFEStatsAEAWBWindows) drv.AWBAEPixelFilterSel(window, a, b, c, d);
  });
}

int CAlgoControl::StatTilePixelFilterSel(std::uint64_t channel, std::uint8_t instance,
                                         const sCFEStatPixelFilterSelect* select, bool) {
  return StatExecute(eAlgoControlCmd::StatTilePixelFilterSel, channel, instance, [&](CISPFEStatsDrv& drv) {
    const auto& [a, b, c, d] = select->select;
    drv.TilePixelFilterSel(a, b, c, d);
  });
}

int CAlgoControl::StatLSCConfig(std::uint64_t channel, std::uint8_t instance, const sCLSCConfig* config, bool) {
  return StatExecute(eAlgoControlCmd::StatLSCConfig, channel, instance,
                     [&](const StatUnit& unit) { ShadingGridConfig(unit, *config); });
}

int CAlgoControl::PixelFilterConfig(std::uint64_t channel, std::uint8_t instance,
                                    const sCFEStatPixelFilterConfig* config) {
  return StatExecute(eAlgoControlCmd::StatPixelFilterConfig, channel, instance, [&](CISPFEStatsDrv& drv) {
    const auto& [filter, colour, condition, bounds, line, lumaMin, lumaMax, enable] = *config;
    if (filter >= kPixelFilters) return;
    drv.PixelFilterConfig(filter, colour, condition, enable);
    drv.PixelFilterLumaMinMaxConfig(filter, lumaMin, lumaMax);
    drv.PixelFilterWinConfig(filter, bounds[0], bounds[1], bounds[2], bounds[3], line[0], line[1], line[2], line[3]);
  });
}

int CAlgoControl::StatBLCConfig(std::uint64_t channel, std::uint8_t instance, eColorChannel colour, std::uint16_t gain,
                                std::uint32_t black, std::uint32_t secondBlack, std::uint32_t lowClip,
                                std::uint32_t highClip, std::uint32_t white, std::uint32_t bitDepth) {
  return StatExecute(eAlgoControlCmd::StatBLCConfig, channel, instance, [&](const StatUnit& unit) {
    if (colour > COLOR_GB || bitDepth > BlackLevelRange::kBits) return;
    const BlackLevelRange range(black, secondBlack, white, bitDepth);
    StatInstance& stat = unit.stat;
    stat.blcOffset0[colour] = range.black;
    stat.blcOffset1[colour] = range.secondBlack;
    stat.blcGainRecip[colour] = range.reciprocal;
    unit.Blc().GainSet(colour, range.Stretched(gain));
    unit.BlackSubtract(colour, stat.blcOffset0[colour], stat.blcOffset1[colour]);
    unit.Blc().ClipsSet(colour, lowClip, highClip);
  });
}

int CAlgoControl::StatIBLCConfig(std::uint64_t channel, std::uint8_t instance, eColorChannel colour, std::uint16_t gain,
                                 std::uint32_t offset, std::uint32_t secondOffset, std::uint32_t lowClip,
                                 std::uint32_t highClip) {
  return StatExecute(eAlgoControlCmd::StatIBLCConfig, channel, instance, [&](const StatUnit& unit) {
    StageConfig(unit.Iblc(), colour, gain, offset, secondOffset, lowClip, highClip);
  });
}

int CAlgoControl::StatAFIBLCConfig(std::uint64_t channel, std::uint8_t instance, eColorChannel colour,
                                   std::uint16_t gain, std::uint32_t offset, std::uint32_t secondOffset,
                                   std::uint32_t lowClip, std::uint32_t highClip) {
  return StatExecute(eAlgoControlCmd::StatAFIBLCConfig, channel, instance, [&](const StatUnit& unit) {
    StageConfig(unit.AfIblc(), colour, gain, offset, secondOffset, lowClip, highClip);
  });
}

int CAlgoControl::StatCSCConfigSet(std::uint64_t channel, std::uint8_t instance, const sFEStatCSCConfig* config) {
  return StatExecute(eAlgoControlCmd::StatCSCConfigSet, channel, instance, [&](const StatUnit& unit) {
    unit.drv.CSCSet(config);
    unit.drv.CCMCoefficientsGet(unit.stat.cscConfig.data());
  });
}

int CAlgoControl::StatCSCConfigGet(std::uint64_t channel, std::uint8_t instance, sFEStatCSCConfig* config) {
  return StatExecute(eAlgoControlCmd::StatCSCConfigGet, channel, instance,
                     [&](CISPFEStatsDrv& drv) { drv.CSCGet(config); });
}

int CAlgoControl::StatCSC2ConfigSet(std::uint64_t channel, std::uint8_t instance, const sFEStatCSC2Config* config) {
  return StatExecute(eAlgoControlCmd::StatCSC2ConfigSet, channel, instance, [&](const StatUnit& unit) {
    unit.drv.CSC2Set(config);
    unit.drv.csc2CoefficientsGet(unit.stat.csc2Config.data());
  });
}

int CAlgoControl::StatCSC2ConfigGet(std::uint64_t channel, std::uint8_t instance, sFEStatCSC2Config* config) {
  return StatExecute(eAlgoControlCmd::StatCSC2ConfigGet, channel, instance,
                     [&](CISPFEStatsDrv& drv) { drv.CSC2Get(config); });
}

int CAlgoControl::StatColorHistConfigSet(std::uint64_t channel, std::uint8_t instance,
                                         const sFEStatColorHistConfig* config) {
  return StatExecute(eAlgoControlCmd::StatColorHistConfigSet, channel, instance,
                     [&](CISPFEStatsDrv& drv) { drv.SetColorHistConfig(config); });
}

int CAlgoControl::StatColorHistConfigGet(std::uint64_t channel, std::uint8_t instance, sFEStatColorHistConfig* config) {
  return StatExecute(eAlgoControlCmd::StatColorHistConfigGet, channel, instance,
                     [&](CISPFEStatsDrv& drv) { drv.GetColorHistConfig(config); });
}

int CAlgoControl::StatCSCGammaSet(std::uint64_t channel, std::uint8_t instance, const std::uint16_t* table,
                                  std::uint16_t count) {
  return StatExecute(eAlgoControlCmd::StatCSCGammaSet, channel, instance, [&](CISPFEStatsDrv& drv) {
    if (count <= kFEStatGammaEntries) drv.SetCSCGamma(table, count);
  });
}

int CAlgoControl::StatHist0ConfigSet(std::uint64_t channel, std::uint8_t instance, const sCFEStatHist0Config* config) {
  return StatExecute(eAlgoControlCmd::StatHist0ConfigSet, channel, instance, [&](CISPFEStatsDrv& drv) {
    for (std::uint32_t n = 0; n < std::size(config->scale); ++n)
      drv.HistogramScaleOffsetSet(n, config->scale[n], config->offset[n]);
    drv.HistogramConfig(config->color);
  });
}

int CAlgoControl::StatHist0ConfigGet(std::uint64_t channel, std::uint8_t instance, sCFEStatHist0Config* config) {
  return StatExecute(eAlgoControlCmd::StatHist0ConfigGet, channel, instance, [&](CISPFEStatsDrv& drv) {
    for (std::uint32_t n = 0; n < std::size(config->scale); ++n)
      drv.HistogramScaleOffsetGet(n, &config->scale[n], &config->offset[n]);
    drv.HistogramConfigGet(&config->color);
  });
}

int CAlgoControl::StatHist1ConfigSet(std::uint64_t channel, std::uint8_t instance, const sCFEStatHist1Config* config) {
  return StatExecute(eAlgoControlCmd::StatHist1ConfigSet, channel, instance, [&](CISPFEStatsDrv& drv) {
    for (std::uint32_t n = 0; n < std::size(config->scale); ++n)
      drv.Histogram1ScaleOffsetSet(n, config->scale[n], config->offset[n]);
  });
}

int CAlgoControl::StatHist1ConfigGet(std::uint64_t channel, std::uint8_t instance, sCFEStatHist1Config* config) {
  return StatExecute(eAlgoControlCmd::StatHist1ConfigGet, channel, instance, [&](CISPFEStatsDrv& drv) {
    for (std::uint32_t n = 0; n < std::size(config->scale); ++n)
      drv.Histogram1ScaleOffsetGet(n, &config->scale[n], &config->offset[n]);
  });
}

int CAlgoControl::AF2DFilterCoefSet(std::uint64_t channel, std::uint8_t instance, eFEAF2DFitlerColorSpace space,
                                    std::uint16_t filter, const std::int16_t* coefficients) {
  return StatExecute(eAlgoControlCmd::AF2DFilterCoefSet, channel, instance, [&](CISPFEStatsDrv& drv) {
    if (Is2DFilter(space, filter)) drv.SetAF2DFilterCoef(space, filter, coefficients);
  });
}

int CAlgoControl::AF2DFilterCoefGet(std::uint64_t channel, std::uint8_t instance, eFEAF2DFitlerColorSpace space,
                                    std::uint16_t filter, std::int16_t* coefficients) {
  return StatExecute(eAlgoControlCmd::AF2DFilterCoefGet, channel, instance, [&](CISPFEStatsDrv& drv) {
    if (Is2DFilter(space, filter)) drv.GetAF2DFilterCoef(space, filter, coefficients);
  });
}

int CAlgoControl::AFHorzFiltCoefSet(std::uint64_t channel, std::uint8_t instance, const std::int16_t* coefficients) {
  return StatExecute(eAlgoControlCmd::AFHorzFiltCoefSet, channel, instance, [&](const StatUnit& unit) {
    std::int16_t rows[4][4];
    std::memcpy(rows, coefficients, sizeof rows);
    unit.drv.AFHorzFiltCoefSet(rows);
    unit.drv.AFHorzFiltCoefGet(rows);
    std::memcpy(unit.stat.afHorzFiltCoef.data(), rows, sizeof rows);
  });
}

int CAlgoControl::AFHorzFiltEnableSet(std::uint64_t channel, std::uint8_t instance, bool filter0, bool filter1,
                                      bool filter2, bool filter3) {
  return StatExecute(eAlgoControlCmd::AFHorzFiltEnableSet, channel, instance,
                     [&](CISPFEStatsDrv& drv) { drv.AFHorzFiltEnableSet(filter0, filter1, filter2, filter3); });
}

int CAlgoControl::AFHorzFiltSumModeSet(std::uint64_t channel, std::uint8_t instance, std::uint16_t window, bool filter0,
                                       bool filter1, bool filter2, bool filter3) {
  return StatExecute(eAlgoControlCmd::AFHorzFiltSumModeSet, channel, instance, [&](CISPFEStatsDrv& drv) {
    drv.AFHorzFiltSumModeSet(window, filter0, filter1, filter2, filter3);
  });
}

int CAlgoControl::AFHorzFiltThdSet(std::uint64_t channel, std::uint8_t instance, std::uint16_t filter0,
                                   std::uint16_t filter1, std::uint16_t filter2, std::uint16_t filter3) {
  return StatExecute(eAlgoControlCmd::AFHorzFiltThdSet, channel, instance,
                     [&](CISPFEStatsDrv& drv) { drv.AFHorzFiltThdSet(filter0, filter1, filter2, filter3); });
}

int CAlgoControl::AFSumEnableSet(std::uint64_t channel, std::uint8_t instance, bool enable) {
  return StatExecute(eAlgoControlCmd::AFSumEnableSet, channel, instance,
                     [&](CISPFEStatsDrv& drv) { drv.AFSumEnableSet(enable); });
}

int CAlgoControl::AFSum2EnableSet(std::uint64_t channel, std::uint8_t instance, bool enable) {
  return StatExecute(eAlgoControlCmd::AFSum2EnableSet, channel, instance,
                     [&](CISPFEStatsDrv& drv) { drv.AFSum2EnableSet(enable); });
}

int CAlgoControl::AFCountValidPixEnableSet(std::uint64_t channel, std::uint8_t instance, bool enable) {
  return StatExecute(eAlgoControlCmd::AFCountValidPixEnableSet, channel, instance,
                     [&](CISPFEStatsDrv& drv) { drv.AFCountValidPixEnableSet(enable); });
}

int CAlgoControl::AFCamYOutputFunctionSet(std::uint64_t channel, std::uint8_t instance, std::uint8_t function0,
                                          std::uint8_t function1, std::uint8_t function2, std::uint8_t function3) {
  return StatExecute(eAlgoControlCmd::AFCamYOutputFunctionSet, channel, instance, [&](CISPFEStatsDrv& drv) {
    drv.AFCamYOutputFunctionSet(function0, function1, function2, function3);
  });
}

int CAlgoControl::AFBayerYOutputFunctionSet(std::uint64_t channel, std::uint8_t instance, std::uint8_t function0,
                                            std::uint8_t function1, std::uint8_t function2, std::uint8_t function3,
                                            std::uint8_t function4, std::uint8_t function5) {
  return StatExecute(eAlgoControlCmd::AFBayerYOutputFunctionSet, channel, instance, [&](CISPFEStatsDrv& drv) {
    drv.AFBayerYOutputFunctionSet(function0, function1, function2, function3, function4, function5);
  });
}

int CAlgoControl::AFBayerYSumModeSet(std::uint64_t channel, std::uint8_t instance, std::uint16_t windowMask,
                                     std::uint8_t mode, std::uint8_t value) {
  return StatExecute(eAlgoControlCmd::AFBayerYSumModeSet, channel, instance, [&](CISPFEStatsDrv& drv) {
    for (std::uint16_t window = 0; window < kFEStatsAFWindows; ++window)
      if (windowMask >> window & 1) drv.AFBayerYSumModeSet(window, mode, value);
  });
}

int CAlgoControl::AFCamYSumModeSet(std::uint64_t channel, std::uint8_t instance, std::uint16_t windowMask,
                                   std::uint8_t mode, std::uint8_t value) {
  return StatExecute(eAlgoControlCmd::AFCamYSumModeSet, channel, instance, [&](CISPFEStatsDrv& drv) {
    for (std::uint16_t window = 0; window < kFEStatsAFWindows; ++window)
      if (windowMask >> window & 1) drv.AFCamYSumModeSet(window, mode, value);
  });
}

int CAlgoControl::StatThumbnailConfigSet(std::uint64_t channel, std::uint8_t instance,
                                         const sCFEStatThumbnailConfig* config, bool) {
  return StatExecute(eAlgoControlCmd::StatThumbnailConfigSet, channel, instance, [&](const StatUnit& unit) {
    if (config->index >= kFEStatsThumbnails) return;
    auto& enables = unit.header.thumbnailOn;
    enables[config->index] = config->enable;
    unit.header.thumbnailChannels = kFEStatsThumbnails - std::ranges::count(enables, 0);
    unit.drv.ThumbnailEnable(config->index, config->enable != 0);
    unit.drv.ThumbnailConfig(config->index, config->generator, config->input);
  });
}

int CAlgoControl::StatThumbnailDownsampleSet(std::uint64_t channel, std::uint8_t instance, std::uint16_t stepX,
                                             std::uint16_t stepY, bool) {
  return StatExecute(eAlgoControlCmd::StatThumbnailDownsampleSet, channel, instance, [&](const StatUnit& unit) {
    unit.stat.thumbnailDsH = stepX;
    unit.stat.thumbnailDsV = stepY;
    unit.header.thumbnailStepX = stepX >> unit.stat.hShift;
    unit.header.thumbnailStepY = stepY >> unit.stat.vShift;
    unit.drv.ThumbnailDownsampleFactorSet(unit.header.thumbnailStepX, unit.header.thumbnailStepY);
  });
}

int CAlgoControl::StatLocalhistConfigSet(std::uint64_t channel, std::uint8_t instance,
                                         const sCFEStatLocalhistConfig* config, bool) {
  return StatExecute(eAlgoControlCmd::StatLocalhistConfigSet, channel, instance, [&](const StatUnit& unit) {
    unit.stat.localHistBlockW = config->blockWidth;
    unit.stat.localHistBlockH = config->blockHeight;
    unit.header.localHistBlockWidth = config->blockWidth >> unit.stat.hShift;
    unit.header.localHistBlockHeight = config->blockHeight >> unit.stat.vShift;
    unit.drv.LocalHistogramConfig(config->input);
    unit.drv.LocalHistogramBlockSizeSet(unit.header.localHistBlockWidth, unit.header.localHistBlockHeight);
  });
}

int CAlgoControl::FPNSConfigSet(std::uint64_t channel, std::uint8_t instance, const sCFEStatFPNSConfig* config, bool) {
  return StatExecute(eAlgoControlCmd::FPNSConfigSet, channel, instance, [&](const StatUnit& unit) {
    unit.stat.fpnsConfig = *config;
    unit.FixedPatternProgram();
  });
}

int CAlgoControl::StatLocalHistMetaDataEnable(std::uint64_t channel, std::uint8_t instance, bool enable) {
  return StatExecute(eAlgoControlCmd::StatLocalHistMetaDataEnable, channel, instance,
                     [&](StatInstance& stat) { stat.localHistMetaDataEnable = enable; });
}

int CAlgoControl::StatSlinMemSet(std::uint64_t channel, std::uint8_t instance, const std::uint32_t* table,
                                 std::uint16_t count, std::uint16_t start) {
  return StatExecute(eAlgoControlCmd::StatSlinMemSet, channel, instance, [&](CISPFEStatsDrv& drv) {
    // The driver only reads the table.
    if (start + count <= kCurvePoints)
      drv.SLinMemAccess(FE_STATS_ALL_CHANNELS, const_cast<std::uint32_t*>(table), start, count, true);
  });
}

int CAlgoControl::OutputStatsConfig(std::uint64_t channel, std::uint8_t instance, const sCFEStatsOutConfig* config,
                                    bool) {
  return StatExecute(eAlgoControlCmd::StatsOutputConfig, channel, instance,
                     [&](StatInstance& stat) { stat.statsOutConfig = *config; });
}

int CAlgoControl::StatDecimationConfig(std::uint64_t channel, std::uint8_t instance, std::uint8_t shiftX,
                                       std::uint8_t shiftY) {
  return StatExecute(eAlgoControlCmd::StatDecimationConfig, channel, instance, [&](StatInstance& stat) {
    if (shiftX > kShiftMax || shiftY > kShiftMax) return;
    stat.decimationH = shiftX;
    stat.decimationV = shiftY;
    stat.decimationChanged = true;
  });
}

int CAlgoControl::StatDecimationClipPreserveSet(std::uint64_t channel, std::uint8_t instance, bool enable) {
  return StatExecute(eAlgoControlCmd::StatDecimationClipPreserveSet, channel, instance,
                     [&](CISPFEStatsDrv& drv) { drv.DecimationClipPreserveSet(enable); });
}

int CAlgoControl::StatPDPInfoSet(std::uint64_t channel, std::uint8_t instance, const PDAF::Sensor& sensor) {
  return StatExecute(eAlgoControlCmd::StatPdpInfoSet, channel, instance,
                     [&](StatInstance& stat) { stat.pdpInfo = sensor; });
}
