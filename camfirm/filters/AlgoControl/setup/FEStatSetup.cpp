// The per-frame set-up of the statistics units.
//
// On its way to the statistics a pixel loses its black level, is corrected for shading, and gets the ISP's gain and a
// fixed pedestal, which keeps noise below black from being clipped. Its range is compressed to make room for the
// pedestal. Every matrix behind that subtracts the pedestal again and restores the range.

#include "camfirm/IspEngine/driver/CISPPDPDrv.h"
#include "camfirm/bases/sLensShadingMeta.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/FE/CLSCDrvTq11.h"
#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/AlgoControl/stats/AFFilters.h"
#include "camfirm/filters/AlgoControl/stats/StatUnit.h"
#include "camfirm/filters/FESTAT/FocusTuning.h"
#include "camfirm/service/CLensService.h"
#include "camfirm/service/CProcWindowService.h"

using namespace algoctl;

namespace {

constexpr std::int32_t kPedestal = 7483;
constexpr std::int32_t kPedestalOff[3] = {-kPedestal, -kPedestal, -kPedestal};
constexpr std::int32_t kNoOffsets[3] = {};
constexpr double kRangeGain = 289.0 / 256;
constexpr double kInverseRangeGain = 0.8858131766;
constexpr std::int32_t kUnityQ14 = 1 << 14;
constexpr std::uint32_t kFactorMax = 0x1FFFC;

// A frame from the host that enters the pipe at one of these data sources always gets statistics.
constexpr std::uint32_t kFirstMeasuredScope = 18, kLastMeasuredScope = 21;

struct Gains {
  std::array<std::uint32_t, 3> whiteBalance = {kUnityQ12, kUnityQ12, kUnityQ12};  // red, green, blue
  std::uint32_t calibrationRed = kUnityQ14;
  std::uint32_t calibrationBlue = kUnityQ14;
  std::uint32_t shading = sMetaData::kUnityShadingGain;
};

Gains GainsOf(const sMetaData& meta) {
  return {{meta.wbGains[0], meta.wbGains[1], meta.wbGains[3]}, meta.awb.calGainR, meta.awb.calGainB, meta.shadingGain};
}

std::uint32_t RangeRestored(std::uint32_t gain) { return Saturate<std::uint32_t>(gain * kRangeGain + 0.5); }

// The host has handed back a raw frame to which it has applied the corrections itself.
bool IsCorrectedByHost(const Frame& frame) {
  const auto* input = frame.host.Get<sCIspMetaDataSharedInput>();
  return input && frame.meta.rawPixelInfo.frameOrigin == sRawPixelInfo::kOriginReprocess && input->hostRawSettings == 1;
}

void DecimationAndFaceReport(const StatInstance& stat, const HostMetaData& host) {
  if (auto* focus = host.Get<sCIspMetaDataSharedAF>()) {
    const sRect16 face = sRect16::From(stat.af4fdFaceRect);
    focus->faceWindowIndex = face.width || face.height ? stat.af4fdWindowIndex : kFEStatsNoWindow;
    std::ranges::fill(focus->reserved158, 0);
    focus->faceWindow = {face.x, face.y, face.width, face.height};
  }
  if (auto* input = host.Get<sCIspMetaDataSharedInput>()) {
    input->decimationShift[0] = stat.hShift;
    input->decimationShift[1] = stat.vShift;
    std::ranges::fill(input->decimationWords, kUnityQ16);
  }
}

void AfWindowsReport(const StatUnit& unit, const Frame& frame) {
  auto* focus = frame.host.Get<sCIspMetaDataSharedAF>();
  const CProcWindowService* windows = CProcWindowService::instance;
  if (!focus || !windows) return;
  StatInstance& stat = unit.stat;
  for (std::uint32_t n = 0; n < kFEStatsAFWindows; ++n) {
    const auto [x0, y0, x1, y1] = unit.AfWindowCorners(n);
    sBTRect window = {x0 << stat.hShift, y0 << stat.vShift, (x1 - x0) << stat.hShift, (y1 - y0) << stat.vShift};
    windows->MapAbsoluteRect(frame.meta.chIndex, PROC_DOMAIN_FES_ALIGN, PROC_DOMAIN_SENSOR_CROP, &window, &window,
                             frame.meta.frameNumber, false);
    if (frame.meta.afStatsHold) stat.afWindowLatched[n] = window;
    focus->windows[n] = window;
    focus->latchedWindows[n] = stat.afWindowLatched[n];
  }
}

sBTRect FloatingWindowOf(const StatInstance& stat, const sMetaData& meta) {
  const CProcWindowService* windows = CProcWindowService::instance;
  if (!meta.af.cafEnabledReport || !meta.af.pdafEnabledReport || !windows) return stat.floatingWindow;
  return FromThousandths(meta.af.focusWindowReport,
                         *windows->ProcWindowOutputSizeGet(kWideChannel, PROC_SIZE_SENSOR, meta.frameNumber));
}

void InputProgram(const StatUnit& unit, const Frame& frame) {
  const bool active = frame.IsStill() || frame.extra.kind == sFrameExtraInfo::kKindHostSettings;
  const sBTRect& input = active ? frame.meta.activeRect : frame.meta.inputRect;
  const std::uint16_t width = unit.ch.sizes.rawInWidth = input.width;
  const std::uint16_t height = unit.ch.sizes.rawInHeight = input.height;
  unit.drv.Config(frame.extra.width, frame.extra.height,
                  static_cast<eFEFirstPixelType>(frame.meta.rawPixelInfo.firstPixel), width, height);
  unit.drv.StatBESrcFrameSizeSet(width >> unit.stat.hShift, height >> unit.stat.vShift);
}

void DmaSwitchesSet(const StatUnit& unit) {
  StatDmaSwitches& on = unit.stat.statDmaEnable;
  on[kStatDmaMisc] = on[kStatDmaTiles] = true;
  on[kStatDmaThumbnail] |= unit.header.thumbnailChannels != 0;
  on[kStatDmaLocalHist] |= unit.header.localHistOn != 0;
  on[kStatDmaFpns] = false;
  on[kStatDmaAfTiles] = unit.header.afTileCols && unit.header.afTileRows;
}

// Returns the part of the ISP's gain that the stage cannot apply, 8.8. The matrices make up for it.
std::uint32_t BlackLevelProgram(const StatUnit& unit, sMetaData& meta) {
  constexpr std::uint32_t kGainMax = 0xFFFF;
  constexpr eColorChannel kInverseOrder[] = {COLOR_R, COLOR_B, COLOR_GR, COLOR_GB};
  const StatInstance& stat = unit.stat;
  for (const eColorChannel colour : {COLOR_GR, COLOR_R, COLOR_B, COLOR_GB})
    unit.BlackSubtract(colour, stat.blcOffset0[colour] + meta.blackLevelPerChannel.average[colour],
                       stat.blcOffset1[colour]);

  const std::uint32_t gain = meta.ae.ispGain * (kUnityQ12 / kUnityQ8) * kInverseRangeGain + 0.5;
  const std::uint32_t overflow = gain > kGainMax ? gain * kUnityQ8 / kGainMax : kUnityQ8;
  meta.postGain = overflow * meta.postGain / kUnityQ8;
  for (const eColorChannel colour : kInverseOrder) unit.Iblc().OffsetsSet(colour, 0, kPedestal);
  for (const eColorChannel colour : kInverseOrder) unit.Iblc().GainSet(colour, std::min(gain, kGainMax));
  return overflow;
}

// The local average weighs each colour by its column's sum in the colour matrix.
void LocalStatisticsProgram(CISPFEStatsDrv& drv, const Gains& gains, const sMetaData& meta) {
  constexpr std::uint32_t kWeightUnity = 1 << 11;
  std::int32_t diagonal[9] = {};
  std::uint32_t columns[3], total = 0;
  for (std::size_t colour = 0; colour < 3; ++colour) {
    diagonal[3 * colour + colour] = RangeRestored(gains.whiteBalance[colour]);
    const std::int16_t* column = meta.awb.ccm + colour;
    total += columns[colour] = std::max(column[0] + column[3] + column[6], 0);
  }
  drv.LocalStatCCMSet(diagonal);
  drv.LocalStatOffsetSet(kPedestalOff, kNoOffsets);
  const auto weight = [&](std::size_t colour) { return Quotient(columns[colour] * kWeightUnity, total); };
  drv.LTMCoeffAvgYSet(weight(0), weight(1), weight(2));
}

void LinearisationProgram(CISPFEStatsDrv& drv, sMetaData& meta, bool on) {
  constexpr bool kWrite = true;
  if (on) drv.SLinMemAccess(FE_STATS_ALL_CHANNELS, meta.slin.lut, 0, std::size(meta.slin.lut), kWrite);
  drv.SlinEnable(on);
}

// `exposure` is 3.13 and `overflow` 8.8. Factors that are too large are scaled down together.
ChannelFactors ChannelFactorsOf(const Gains& gains, std::uint64_t exposure, std::uint64_t overflow) {
  const auto calibrated = [&](std::uint32_t gain) -> std::uint32_t { return (overflow * gain >> 8) * exposure >> 13; };
  ChannelFactors factors = {calibrated(gains.calibrationRed), calibrated(kUnityQ14), calibrated(gains.calibrationBlue)};
  const std::uint32_t largest = std::max({factors.red, factors.green, factors.blue});
  if (largest <= kFactorMax) return factors;
  const std::uint32_t scale = kFactorMax * kUnityQ8 / largest;
  for (std::uint32_t* factor : {&factors.red, &factors.green, &factors.blue}) *factor = scale * *factor / kUnityQ8;
  return factors;
}

// `secondGain` is 8.8.
void MatricesProgram(const StatUnit& unit, const ChannelFactors& factors, std::uint32_t secondGain) {
  constexpr std::int32_t kRestore = kRangeGain * kUnityQ14, k1 = kUnityQ14;
  static constexpr std::int32_t kBranchOffsets[6][3] = {{-kPedestal, -kPedestal, -kPedestal}};
  static constexpr std::int32_t kBranchGains[6][3] = {
      {kRestore, kRestore, kRestore}, {k1, k1, k1}, {k1, k1, k1}, {k1, k1, k1}, {k1, k1, k1}, {k1, k1, k1}};
  const std::uint32_t byColumn[] = {factors.red, factors.green, factors.blue};
  std::int16_t first[9], second[9];
  for (std::size_t i = 0; i < std::size(first); ++i) {
    first[i] = byColumn[i % 3] * unit.stat.cscConfig[i] >> 14;
    second[i] = secondGain * unit.stat.csc2Config[i] >> 8;
  }
  unit.drv.CCMCoefficientsSet(first);
  unit.drv.CCMOffsetSet(kPedestalOff, kNoOffsets);
  unit.drv.AWBAEStatsDBOffsetSet(kBranchOffsets);
  unit.drv.AWBAEStatsDBGainSet(kBranchGains);
  unit.drv.csc2CoefficientsSet(second);
  unit.drv.CSC2OffsetSet(kPedestalOff, kNoOffsets);
}

void ColourPathProgram(const StatUnit& unit, const Frame& frame) {
  sMetaData& meta = frame.meta;
  const std::uint32_t overflow = BlackLevelProgram(unit, meta);
  const bool corrected = IsCorrectedByHost(frame);
  if (corrected) unit.Lsc().Enable(false);
  unit.Blc().Enable(unit.stat.blackLevelOn && !corrected);
  const Gains gains = corrected ? Gains{} : GainsOf(meta);
  LocalStatisticsProgram(unit.drv, gains, meta);
  LinearisationProgram(unit.drv, meta, !corrected && (meta.slinEnable || meta.statsUseSlin));

  const std::uint32_t exposure = RangeRestored(gains.shading * meta.exposureGainB / kUnityQ8);
  const ChannelFactors factors = ChannelFactorsOf(gains, exposure, overflow);
  const bool defaultFilters = !meta.afStatsHold && !meta.af.newStatsReport;
  if (defaultFilters) AfGainedFiltersProgram(unit, factors);
  MatricesProgram(unit, factors, overflow * exposure / sMetaData::kUnityShadingGain);
  if (defaultFilters) AfDefaultKernelsProgram(unit, meta);
}

// The statistics get the full correction, whatever share of it the picture gets.
void ShadingProgram(const StatUnit& unit, CBuffer* buffer) {
  StatInstance& stat = unit.stat;
  const auto* record = BufferRecord<sLensShadingMeta>(buffer);
  stat.statDmaEnable[kStatDmaShading] = record != nullptr;
  stat.statBufferInfo = {};
  if (!record) return unit.Lsc().Enable(false);

  const uLensShadingConfiguration& config = record->baseConfig;
  const StatLscGrid& grid = stat.lscGridCopy = {config.cellWidthMinus1, config.cellHeightMinus1, config.startX,
                                                config.startY,          config.gridSpacingH,     config.gridSpacingV};
  unit.ShadingGridProgram();
  unit.Lsc().ConfigFirstPix(static_cast<eFEFirstPixelType>(config.firstPixel));
  stat.statBufferInfo = {.statLscBuffer = buffer,
                         .statLscTableSize = config.tablePitch,
                         .statLscTableAddress = config.tableAddress,
                         .statLscDmaMode = sLensShadingMeta::kTableBytes};
  unit.Lsc().Enable(true);

  sBTRect region;
  unit.Lsc().RegionGet(&region);
  const DecimatedAxis x = unit.X(), y = unit.Y();
  auto& [countX, countY, firstX, firstY] = stat.statBufferInfo.statLscDmaSetting;
  GetLSCDMASetting(x.GridStep(grid.intervalH), y.GridStep(grid.intervalV), grid.spacingX >> x.shift,
                   grid.spacingY >> y.shift, x.GridOffset(grid.offsetX, grid.intervalH),
                   y.GridOffset(grid.offsetY, grid.intervalV), region.x, region.y, region.x + region.width,
                   region.y + region.height, &countX, &countY, &firstX, &firstY);
}

// Returns the mean lens shift while the frame was exposed, or else the newest one; x and y with 7 fraction bits.
std::array<std::int16_t, 2> LensShiftOf(const sMetaData& meta) {
  const CLensService* lens = CLensService::instance;
  if (!lens) return {};
  const double ticksPerMicrosecond = IspTimestampFrequency() / 1e6;
  const auto start = Saturate<std::uint64_t>(meta.timestamp - ticksPerMicrosecond * meta.ae.exposureTime);
  const auto end = Saturate<std::uint64_t>(meta.timestamp + ticksPerMicrosecond * meta.readoutTime);
  _sLenPositionXY position;
  if (lens->GetAvgXYPos(meta.chIndex, start, end, position.x, position.y) != 0 && meta.chIndex < kSuperWideChannel)
    lens->GetLatestLenXY(meta.chIndex, &position);
  const auto fixed = [](float pixels) {
    return Saturate<std::int16_t>(Saturate<std::int32_t>(pixels * kUnityQ8) >> 1);
  };
  return {fixed(position.x), fixed(position.y)};
}

void PhasePixelsProgram(const StatUnit& unit, const Frame& frame) {
  CISPPDPDrv& pdp = *unit.ch.drv.feStatPdpDrv[unit.instance];
  const sMetaData& meta = frame.meta;
  const PDAF::Sensor& sensor = unit.stat.pdpInfo;
  if (!unit.stat.statFocusPixelEnable || (!meta.pdpParams && !sensor.descr)) return pdp.PDPBypass(true);

  const bool still = frame.IsStill();
  const std::int16_t black = meta.statsUseSlin ? 0 : meta.blackLevel;
  const std::int32_t cropX = still ? 0 : meta.inputRect.x + meta.zoomCrop.x;
  const std::int32_t cropY = still ? 0 : meta.inputRect.y + meta.zoomCrop.y;
  if (meta.pdpParams) {
    pdp.PDPSetParams(*meta.pdpParams, still ? 0 : meta.rawOriginX - cropX, still ? 0 : meta.rawOriginY - cropY);
    pdp.PDPSetBlackLevel(black);
  } else {
    const sBTRect& size = still ? meta.activeRect : meta.inputRect;
    const auto [shiftX, shiftY] = LensShiftOf(meta);
    pdp.PDPSet(sensor, {.x = sensor.x + sensor.binX * static_cast<std::int32_t>(meta.activeRect.x + cropX),
                        .y = sensor.y + sensor.binY * static_cast<std::int32_t>(meta.activeRect.y + cropY),
                        .width = sensor.binX * static_cast<std::int32_t>(size.width),
                        .height = sensor.binY * static_cast<std::int32_t>(size.height),
                        .binX = sensor.binX,
                        .binY = sensor.binY,
                        .offset = black,
                        .oisX = shiftX,
                        .oisY = shiftY,
                        .enable = true,
                        .forceBinned = true,
                        .oisComp = true});
  }
  pdp.PDPBypass(false);
}

}  // namespace

void CAlgoControlTq11::FEStatSetup(const Frame& frame) {
  Channel& ch = frame.ch;
  for (StatInstance& stat : ch.stat) stat.statEnableActive = stat.statEnable && ch.frame.statsAny;
  const std::uint32_t scope = ch.frame.processingScope;
  if (ch.frame.cropReportHold && scope >= kFirstMeasuredScope && scope <= kLastMeasuredScope) {
    ch.stat[0].statEnableActive = true;
    ch.stat[0].decimationH = ch.stat[0].decimationV = 0;
  }

  for (std::uint8_t instance = 0; instance < kStatInstances; ++instance) {
    bool& active = ch.stat[instance].statEnableActive;
    active = active && StatUnit::Exists(ch, instance);
    if (active) StatUnitSetup({ch, instance}, frame);
  }
  for (std::uint8_t instance = 0; instance < kStatInstances; ++instance) {
    if (!StatUnit::Exists(ch, instance)) continue;
    const StatUnit unit(ch, instance);
    if (unit.stat.statEnableActive) AfWindowsReport(unit, frame);
    unit.drv.StatsAFHdrUpdate(&unit.header);
    UpdateMiscStatDMASize(ch, instance);
  }
}

void CAlgoControlTq11::StatUnitSetup(const StatUnit& unit, const Frame& frame) {
  StatInstance& stat = unit.stat;
  sMetaData& meta = frame.meta;
  ProcessAWBFDInput(stat, meta);
  stat.afStatsHoldCopy = meta.afStatsHold;
  stat.afStatsHoldAuxCopy = meta.afStatsHoldAux;
  StatDecimationProcess(unit.ch, unit.instance, meta);
  DecimationAndFaceReport(stat, frame.host);

  if (stat.bracketAFConfigured) ConfigAFWindow4BracketCapture(unit, meta);
  const bool bracketHasWindows = stat.bracketAFConfigured && (meta.ae.bktValid || meta.ae.bktStartsNext);
  if (!bracketHasWindows) {
    ConfigAF4Floating(unit, FloatingWindowOf(stat, meta));
    UpdateAFFD(unit, meta);
    ConfigAFWindow4FD(unit, meta);
  }
  ConfigAWBWindow4FD(unit);

  InputProgram(unit, frame);
  DmaSwitchesSet(unit);
  ColourPathProgram(unit, frame);
  ShadingProgram(unit, frame.buffers[QuorlithOutSlot::kShading]);
  PhasePixelsProgram(unit, frame);
  unit.drv.StatsHdrGet(&unit.header);
  ValidateFloatingWindow(unit);
  festat::FocusTuningApply(unit.drv, unit.header, meta);
  if (stat.rawAvgMode) unit.drv.SlinEnable(false);
}
