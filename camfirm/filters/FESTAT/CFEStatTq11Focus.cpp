#include <algorithm>
#include <cmath>

#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/FE/CFEStatsDrvTq11.h"
#include "camfirm/filters/FESTAT/CFEStatTq11.h"
#include "camfirm/filters/FESTAT/FocusKernels.h"
#include "camfirm/service/CLensService.h"
#include "camfirm/service/CTuningParamService.h"

// The black levels, the focus filters and the phase-pixel block, for each frame.

using namespace festat;
using Driver = CFEStatsDrvTq11;

namespace {

enum eFocusInput : std::uint32_t { kDefaultFocusInput = 0, kTunedFocusInput = 1 };

// A word of the tuning whose bits are switches.
struct Switches {
  bool operator[](std::uint32_t bit) const { return word >> bit & 1; }
  std::uint32_t word;
};

// The tuning's sum flags lie as in a focus window's control word.
void SumModesWrite(Driver& driver, Switches sum) {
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

void FilterModesWrite(Driver& driver, const sAfStatsConfig& config) {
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

void ClipLevelsWrite(Driver& driver, const sAfStatsConfig& config, bool tuned) {
  constexpr std::uint16_t kDefaultClip = 0xFF9C;
  const std::uint16_t horizontal = tuned ? config.horizontalClip : kDefaultClip;
  driver.AFHorzClipThresSet(horizontal, horizontal, horizontal);
  driver.AFCamYFiltClipThresSet(tuned ? config.cameraYClip : kDefaultClip);
  driver.AFBayerYFiltClipThresSet(tuned ? config.bayerYClip : kDefaultClip);
}

void OutputFunctionsWrite(Driver& driver, sAfStatsConfig& config) {
  const Switches camera{config.cameraYOutputFunctions}, bayer{config.bayerYOutputFunctions};
  driver.AFCamYOutputFunctionSet(camera[0], camera[1], camera[4], camera[5]);
  driver.AFBayerYOutputFunctionSet(bayer[0], bayer[1], bayer[4], bayer[8], bayer[9], bayer[12]);
  driver.AFBayerY_FIRBP_VIIR_OutputFunctionSet(bayer[2], bayer[3], bayer[5], bayer[10], bayer[11], bayer[13]);
  driver.AFLutMemAccess(config.lut, 0, sAfStatsConfig::kLutEntries, true);
  driver.AFLutEnable(true);
}

void FixedFiltersWrite(Driver& driver, const sAfStatsConfig& config) {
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

void BandPassWrite(Driver& driver, std::uint16_t filter, const sAfStatsConfig::BandPassBand& band) {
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

std::uint16_t TotalGain(const sMetaData& meta, CSensorTuningParam& tuning) {
  std::uint32_t cap = 0;
  tuning.MaxGainCap(meta.gainCapMode, &cap);
  const std::uint64_t gain = std::uint64_t{meta.ae.analogGain} * meta.ae.sensorDigitalGain * meta.ae.ispGain >> 16;
  return static_cast<std::uint16_t>(std::min<std::uint64_t>(gain, std::max<std::uint32_t>(cap, meta.gainCapMin)));
}

std::int16_t LensShift(float position) {
  return Saturate<std::int16_t>(Saturate<std::int32_t>(std::floor(position * 256)) >> 1);
}

}  // namespace

void CFEStatTq11::MetaDataProcess(const FrameSlot& frame) {
  CFEStatTq6::MetaDataProcess(frame);
  const sMetaData& meta = frame.Meta();
  if (!meta.afStatsHold && meta.afUseSensorConfig) {
    MetaDataProcessConfigAFStats(meta);
    if (meta.afYbpPassThrough) MetaDataProcessConfigAFBrovixOverride();
  } else if (!meta.afStatsHold) {
    driver_->AFInSelSet(kDefaultFocusInput);
    driver_->AFLutEnable(false);
  }
  for (eColorChannel c : {COLOR_GR, COLOR_R, COLOR_B, COLOR_GB})
    driver_->BLCDrvGet()->OffsetsSet(c, -(levels_.black[c] + meta.blackLevelPerChannel.current[c]),
                                     -levels_.secondBlack[c]);
  if (rawAverage_) driver_->SlinEnable(false);
}

void CFEStatTq11::MetaDataProcessAFBayerYFilter(const sMetaData& meta) {
  CFEStatTq6::MetaDataProcessAFBayerYFilter(meta);
  for (std::uint16_t filter : {0, 1}) driver_->SetAF2DFilterCoef(FE_AF_CAMERA_LUMA, filter, kGradientKernels[filter]);
}

void CFEStatTq11::MetaDataProcessConfigAFStats(const sMetaData& meta) {
  std::ranges::fill(header_->afFilterSetIndex, 0);
  driver_->AFInSelSet(kTunedFocusInput);
  const CTuningParamService* service = CTuningParamService::instance;
  CSensorTuningParam* tuning = service ? service->TuningParamsByID(meta.sensorId) : nullptr;
  if (!tuning) return;
  sAfStatsConfig& config = *tuning->GetAfStatsConfig();
  SumModesWrite(*driver_, {config.sumFlags});
  FilterModesWrite(*driver_, config);
  ClipLevelsWrite(*driver_, config, meta.afClipConfigMode == 1 && !meta.afClipFromConfigOff);
  OutputFunctionsWrite(*driver_, config);
  FixedFiltersWrite(*driver_, config);

  const std::uint16_t gain = TotalGain(meta, *tuning);
  const std::uint8_t bandPass = BandOf(config.bandPass[0], gain), iir = BandOf(config.iir[0], gain);
  std::ranges::copy(std::initializer_list<std::uint8_t>{0, 0, bandPass, bandPass, iir, iir}, header_->afFilterSetIndex);
  for (std::uint16_t filter : {0, 1}) BandPassWrite(*driver_, filter, config.bandPass[filter][bandPass]);
  driver_->AFHIIRCoeffSet(FE_AF_BAYER_LUMA, 0, config.iir[0][iir].coefficients);
  driver_->AFVIIRCoeffSet(FE_AF_BAYER_LUMA, 0, config.iir[1][iir].coefficients);
  driver_->AFhiirBayerYThdSet(config.iir[0][iir].threshold);
  driver_->AFviirBayerYThdSet(config.iir[1][iir].threshold);
}

void CFEStatTq11::MetaDataProcessConfigAFBrovixOverride() {
  static constexpr sAfStatsConfig::BandPassBand kPassThrough = {{}, {8192}, {0, 1, 0}, 0, {}};
  for (std::uint16_t filter : {0, 1}) BandPassWrite(*driver_, filter, kPassThrough);
}

void CFEStatTq11::InputProcessPDP(const sMetaData& meta, const sFrameExtraInfo& info) {
  constexpr std::uint8_t kUncroppedCapture = 2;
  const bool uncropped = info.captureMode == kUncroppedCapture;
  const auto black = static_cast<std::int16_t>(meta.slinCompanded ? 0 : meta.blackLevel);
  CPDPDrvTq11& block = *driver_->PDPDrvGet();
  if (meta.pdpParams) {
    block.PDPSetParams(*meta.pdpParams, uncropped ? 0 : meta.rawOriginX - meta.inputRect.x - meta.rawCropExtraX,
                       uncropped ? 0 : meta.rawOriginY - meta.inputRect.y - meta.rawCropExtraY);
    block.PDPSetBlackLevel(black);
  } else if (phaseSensor_.descr) {
    const PDAF::Sensor& sensor = phaseSensor_;
    const sBTRect crop = meta.statsBinnedCrop || uncropped
                             ? sBTRect{0, 0, meta.activeRect.width, meta.activeRect.height}
                             : meta.inputRect;
    const auto step = [&](const Axis& axis) { return meta.statsBinnedCrop && axis.scale == kUnitScale / 2 ? 2 : 1; };
    PDAF::ISP::PDP::Input input;
    input.x = sensor.x + sensor.binX * (meta.activeRect.x + crop.x);
    input.y = sensor.y + sensor.binY * (meta.activeRect.y + crop.y);
    input.width = sensor.binX * crop.width;
    input.height = sensor.binY * crop.height;
    input.binX = sensor.binX * step(geometry_.x);
    input.binY = sensor.binY * step(geometry_.y);
    input.weighted = step(geometry_.x) > 1 || step(geometry_.y) > 1;
    input.offset = black;
    input.enable = input.forceBinned = input.oisComp = true;
    const CLensService* lenses = CLensService::instance;
    if (_sLenPositionXY lens;
        lenses && meta.chIndex < kServiceChannels && lenses->GetLatestLenXY(meta.chIndex, &lens) == 0) {
      input.oisX = LensShift(lens.x);
      input.oisY = LensShift(lens.y);
    }
    block.PDPSet(sensor, input);
  }
  block.PDPBypass(!meta.pdpParams && !phaseSensor_.descr);
}

void CFEStatTq11::UpdateHostMetaAFWindow(const FrameSlot& frame) {
  auto* section = frame.Host().Get<sCIspMetaDataSharedAF>();
  if (!section) return;
  const Axis &x = geometry_.x, &y = geometry_.y;
  for (std::uint32_t i = 0; i < kFEStatsAFWindows; ++i) {
    const sFEStatsSize size = header_->afWindowSize[i];
    const sBTRect window = {x.Unscaled(header_->afWindowX[i]), y.Unscaled(header_->afWindowY[i]),
                            x.Unscaled(size.width), y.Unscaled(size.height)};
    if (frame.Meta().afStatsHold) latchedWindows_[i] = window;
    section->windows[i] = window;
    section->latchedWindows[i] = latchedWindows_[i];
  }
}
