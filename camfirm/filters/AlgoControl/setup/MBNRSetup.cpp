// Multi-band noise reduction: its first level in the raw block, the others in the multi-scale processor.

#include "camfirm/IspEngine/driver/CISPCLRProcDrv.h"
#include "camfirm/IspEngine/driver/CISPGOCDrv.h"
#include "camfirm/IspEngine/driver/CISPRawProcDrv.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/AlgoControl/Routing.h"
#include "camfirm/filters/AlgoControl/setup/BlockRules.h"

using namespace algoctl;

namespace {

// The front scaler's ratio in 64ths, less one.
std::uint16_t ScalerRatio(const sAlgoControlChDescr& ch, std::uint32_t input, std::uint32_t output) {
  if (ch.frame.stillInProgress || !ch.sizes.fsclOutputSizeSet) return 63;
  return Saturate<std::int32_t>(Quotient(input * 64.0f, output) + 0.5f) - 1;
}

void CoefficientsUpdate(const Frame& frame, const AlgoMisc& calculator) {
  sAlgoControlChDescr& ch = frame.ch;
  CISPRawProcDrv& drv = *ch.drv.rawProcDrv;
  std::int16_t csc[9] = {};
  std::uint16_t gains[kBayerChannels] = {};
  drv.RsmProcCSC2Get(csc);
  ch.drv.wbgDrv->GainGet(gains);

  MbnrStrengths& strengths = *ch.noise.mbnrStrengthActive;
  strengths[0] = TunedKnobs(frame).Or(TunedKnobs::kMbnrFirstLuma, strengths[0]);
  std::int8_t kernel[25] = {}, second[25] = {};
  calculator.CalcMBNRNFCoeff(TotalGainOf(frame.meta) & 0xFFFF, strengths[0], strengths[1], ch.noise.lumaScale, 0, false,
                             kernel, second);
  drv.MBNRNFCoeffSet(kernel);
  const auto& sizes = ch.sizes;
  drv.MBNRConfig({&frame.meta, kKnobNeutral, false, gains, csc, ch.noise.lumaScale, DigitalGainRatioOf(ch),
                  ScalerRatio(ch, sizes.fsclInputCrop.width, sizes.fsclOutputSize.width),
                  ScalerRatio(ch, sizes.fsclInputCrop.height, sizes.fsclOutputSize.height)});
  // UNBUILT: MsProcMsMBNRCSC2CoeffSet and MsMBNRSetup of the multi-scale driver, which does not exist
}

}  // namespace

void CAlgoControlTq11::MBNRSetup(const Frame& frame) {
  Channel& ch = frame.ch;
  const sMetaData& meta = frame.meta;
  auto& noise = ch.noise;
  CISPRawProcDrv* drv = ch.drv.rawProcDrv;
  if (!drv) return;
  const bool due = Slots::instance ? IsRefreshDue(Slots::kMultiBandNoiseReduction, meta)
                                   : meta.frameNumber == 0 || ch.frame.cropReportHold;
  const bool still = ch.frame.stillInProgress;
  if (noise.mbnrEnableActive) {
    drv->MBNRSetup(RadiusScaleOf(frame));
    if (algoMisc_ && (due || still || meta.frameNumber == 0 || noise.mbnrConfigured))
      CoefficientsUpdate(frame, *algoMisc_);
    noise.mbnrConfigured = still;
  } else {
    drv->MBNRBypass(true);
  }

  // UNBUILT: with subBandActive, the way through the multi-scale driver: its configuration, also for the flow, its four
  // bypasses, kDmaMsMbnr, and the selections kFromMultiScale and kFromNoise
  constexpr std::uint32_t kWithoutMultiScale = 0x10000;
  ch.frame.dmaEnableCurrent[kDmaMsMbnr] = false;
  CIspHWRegConfigTq11& image = *RegConfigsOf(ch).main;
  InputSelectSet(image, IspSection::Noise, kFromSubBandSplit);
  InputSelectSet(image, IspSection::Color, kFromNoise | kWithoutMultiScale);

  if (ch.frame.sbsActive) {
    drv->SBSSetup(noise.mbnrEnableActive);
    if (due || still || ch.ltm.ltmBufferNew || meta.frameNumber < 2 || ch.frame.cropReportHold)
      ch.colour.sbmConfigPending = true;
    return;
  }
  drv->SBSBypass(true);
  if (CISPCLRProcDrv* colour = ch.drv.clrProcDrv) {
    colour->SBMBypass(true);
    colour->HPPBypass(true);
  }
  ch.frame.dmaEnableCurrent[kDmaHppGrid] = false;
  drv->MBNRBypass(true);
}
