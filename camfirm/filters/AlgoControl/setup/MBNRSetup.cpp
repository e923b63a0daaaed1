// Multi-band noise reduction: its first level in the raw block, the others in the multi-scale processor.

#include "camfirm/IspEngine/driver/CISPCLRProcDrv.h"
#include "camfirm/IspEngine/driver/CISPGOCDrv.h"
#include "camfirm/IspEngine/driver/CISPRawProcDrv.h"
#include "camfirm/IspEngine/driver/Tq11/CISPMSProcDrvTq11.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/AlgoControl/Routing.h"
#include "camfirm/filters/AlgoControl/setup/BlockRules.h"
#include "camfirm/filters/Flow/CFlowBase.h"

using namespace algoctl;

namespace {

// The front scaler's ratio in 64ths, less one.
std::uint16_t ScalerRatio(const sAlgoControlChDescr& ch, std::uint32_t input, std::uint32_t output) {
  // The ratio is rounded to the nearest 64th. An input of 4000 for an output of 2000 gives 128,
  // returned as 127. So 63 means unscaled, and it is used for stills and as long as no output size
  // has been set.
  if (ch.frame.stillInProgress || !ch.sizes.fsclOutputSizeSet) return 63;
  return Saturate<std::int32_t>(Quotient(input * 64.0f, output) + 0.5f) - 1;
}

// The multi-scale block filters the picture as it was before white balance, where all colours have the same noise.
void WhiteBalanceUndo(CISPMSProcDrvTq11& drv, const std::uint16_t gains[kBayerChannels]) {
  // Relating the gains to the least of them keeps the coefficients at or below unity, so no colour
  // is amplified. With gains of 256 for green, 512 for red and 384 for blue, green keeps unity,
  // red gets a half of it and blue two thirds.
  const float least = std::min({gains[COLOR_GR], gains[COLOR_R], gains[COLOR_B]});
  const auto inverse = [&](eColorChannel colour) {
    return Saturate<std::int16_t>(Quotient(kUnityQ12 * least, gains[colour]));
  };
  const std::int16_t matrix[] = {inverse(COLOR_R), 0, 0, 0, inverse(COLOR_GR), 0, 0, 0, inverse(COLOR_B)};
  drv.MsProcMsMBNRCSC2CoeffSet(matrix);
}

// The block's five scales take the strengths of levels 1 to 4, and those of level 4 once more.
void ScalesSet(const Frame& frame, const TunedKnobs& tuned, const sMBNRConfigInput& first) {
  const sAlgoControlChDescr& ch = frame.ch;
  const MbnrStrengths& strengths = *ch.noise.mbnrStrengthActive;
  // Deviation scale, gain divisor and binning are those of the first level, so both blocks work
  // from the same figures. The filter mode is one lower while sbsActive is set.
  sMsMBNRInput input = {.frame = &frame.meta,
                        .strength = tuned.Or(TunedKnobs::kMultiScale, kKnobNeutral),
                        .strengthScale = first.stdScale,
                        .gainDivisor = first.gainDivisor,
                        .filterMode = static_cast<std::uint8_t>(RadiusScaleOf(frame) - ch.frame.sbsActive),
                        .levelA = first.binningH,
                        .levelB = first.binningV,
                        .scaleSelect = ch.colour.sqrtToneCurveActive,
                        .boostCoarse = IsTemporalFilterRunning(ch)};
  for (std::size_t scale = 0; scale < kMbnrLevels; ++scale) {
    // Scale 0 takes level 1, scale 3 takes level 4, and scale 4 is held at level 4 because the
    // strengths end there. Level 0 belongs to the raw block.
    const std::size_t level = std::min(scale + 1, kMbnrLevels - 1);
    input.sigmaY[scale] = tuned.Or(TunedKnobs::kMbnrLuma + scale, strengths[2 * level]);
    // Luma and chroma strengths alternate, so scale 2, which is level 3, reads entries 6 and 7. In
    // a flash pass chroma is 0, whatever the tuning asks for.
    input.sigmaC[scale] = ch.frame.flashPass ? 0 : tuned.Or(TunedKnobs::kMbnrChroma + scale, strengths[2 * level + 1]);
  }
  ch.drv.msProcDrv->MsMBNRSetup(input);
}

// Both blocks are programmed from one reading of the colour matrix and the white balance gains, so
// the drivers must hold this frame's values before this runs.
void CoefficientsUpdate(const Frame& frame, const AlgoMisc& calculator) {
  sAlgoControlChDescr& ch = frame.ch;
  CISPRawProcDrv& drv = *ch.drv.rawProcDrv;
  std::int16_t csc[9] = {};
  std::uint16_t gains[kBayerChannels] = {};
  drv.RsmProcCSC2Get(csc);
  ch.drv.wbgDrv->GainGet(gains);

  const TunedKnobs tuned(frame);
  MbnrStrengths& strengths = *ch.noise.mbnrStrengthActive;
  // The tuned strength is written back to the channel, so it also serves as the fallback of later
  // calls until the strengths are set anew.
  strengths[0] = tuned.Or(TunedKnobs::kMbnrFirstLuma, strengths[0]);
  std::int8_t kernel[25] = {}, second[25] = {};
  calculator.CalcMBNRNFCoeff(TotalGainOf(frame.meta) & 0xFFFF, strengths[0], strengths[1], ch.noise.lumaScale, 0, false,
                             kernel, second);
  drv.MBNRNFCoeffSet(kernel);
  const auto& sizes = ch.sizes;
  const sMBNRConfigInput first = {&frame.meta,
                                  kKnobNeutral,
                                  false,
                                  gains,
                                  csc,
                                  ch.noise.lumaScale,
                                  DigitalGainRatioOf(ch),
                                  ScalerRatio(ch, sizes.fsclInputCrop.width, sizes.fsclOutputSize.width),
                                  ScalerRatio(ch, sizes.fsclInputCrop.height, sizes.fsclOutputSize.height)};
  drv.MBNRConfig(first);
  WhiteBalanceUndo(*ch.drv.msProcDrv, gains);
  if (ch.frame.subBandActive) ScalesSet(frame, tuned, first);
}

}  // namespace

// Leads the picture through the multi-scale block, or past it.
void CAlgoControlTq11::MultiScaleRoute(Channel& ch, bool through) {
  constexpr std::uint32_t kWithoutMultiScale = 0x10000;
  CISPMSProcDrvTq11& drv = *ch.drv.msProcDrv;
  ch.frame.dmaEnableCurrent[kDmaMsMbnr] = through;
  if (through) {
    const auto& noise = ch.noise;
    sMsMbnrM$ConfigInfo layout;
    // The layout is computed for twice the RGB size in both directions. It goes to the flow that
    // matches the frame, still or not, and its top level less one goes to the driver.
    ComputeMsMbnrM$Config(2 * ch.sizes.rgbWidth, 2 * ch.sizes.rgbHeight, noise.msMbnrFlagA, noise.msMbnrFlagB,
                          noise.msLceEnable, &layout, kMbnrLevels);
    ch.link[ch.FlowTypeFor(ch.frame.stillInProgress)].flow->SetMsMBNRM$Config(&layout, ch.channel);
    drv.SetMsProcConfig({layout.topLevel - 1u});
  }
  CIspHWRegConfigTq11& image = *RegConfigsOf(ch).main;
  // The input selections must agree with the bypasses below, or a section would read from a block
  // that is not running.
  InputSelectSet(image, IspSection::Noise, through ? kFromMultiScale : kFromSubBandSplit);
  InputSelectSet(image, IspSection::Color, through ? kFromNoise : kFromNoise | kWithoutMultiScale);
  drv.MsProcMsPYRBypass(!through);
  drv.MsProcMsMBNRBypass(!through);
  drv.MsProcMsSBSBypass(!through);
  drv.MsProcMsSBMBypass(!through);
}

void CAlgoControlTq11::MBNRSetup(const Frame& frame) {
  Channel& ch = frame.ch;
  const sMetaData& meta = frame.meta;
  auto& noise = ch.noise;
  CISPRawProcDrv* drv = ch.drv.rawProcDrv;
  if (!drv) return;
  // Without the refresh slots, settings are due on frame 0 and while cropReportHold is set.
  const bool due = Slots::instance ? IsRefreshDue(Slots::kMultiBandNoiseReduction, meta)
                                   : meta.frameNumber == 0 || ch.frame.cropReportHold;
  const bool still = ch.frame.stillInProgress;
  if (noise.mbnrEnableActive) {
    drv->MBNRSetup(RadiusScaleOf(frame));
    if (algoMisc_ && (due || still || meta.frameNumber == 0 || noise.mbnrConfigured))
      CoefficientsUpdate(frame, *algoMisc_);
    // A still loads coefficients of its own, so the frame after it has to load them again even if
    // no refresh is due. That frame then clears the flag.
    noise.mbnrConfigured = still;
  } else {
    drv->MBNRBypass(true);
  }

  // This also runs when noise reduction is off, so that the picture is led past the multi-scale
  // block.
  MultiScaleRoute(ch, noise.mbnrEnableActive && ch.frame.subBandActive);

  if (ch.frame.sbsActive) {
    drv->SBSSetup(noise.mbnrEnableActive);
    if (due || still || ch.ltm.ltmBufferNew || meta.frameNumber < 2 || ch.frame.cropReportHold)
      ch.colour.sbmConfigPending = true;
    return;
  }
  // Without the split there is nothing to merge, so the colour block's part and the grid's DMA are
  // switched off too. The last call below overrides the setup above and leaves the raw filter
  // bypassed.
  drv->SBSBypass(true);
  if (CISPCLRProcDrv* colour = ch.drv.clrProcDrv) {
    colour->SBMBypass(true);
    colour->HPPBypass(true);
  }
  ch.frame.dmaEnableCurrent[kDmaHppGrid] = false;
  drv->MBNRBypass(true);
}
