// The blocks between white balance and noise reduction.

#include "camfirm/IspEngine/driver/CISPCLRProcDrv.h"
#include "camfirm/IspEngine/driver/CISPHueMapDrv.h"
#include "camfirm/IspEngine/driver/CISPRawProcDrv.h"
#include "camfirm/IspEngine/driver/Tq11/CISPRawProcDrvTq11.h"
#include "camfirm/IspEngine/driver/Tq11/HighlightTables.h"
#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/AlgoControl/FormatTables.h"
#include "camfirm/filters/AlgoControl/setup/BlockRules.h"

using namespace algoctl;

namespace {

// Programs highlight recovery, the hue map, demosaicing and the front scaler for one frame, along
// with the tiling of colour processing. The setup methods do not call one another; they read the
// frame's metadata and the channel's sizes, and leave a block alone if its driver is absent.
// Highlight recovery and the hue map both depend on hrActive and share the values in
// meta.highlight. The front scaler gets its picture size on every call, whereas its costlier
// processing waits for a refresh.
void PictureSizeSet(const Frame& frame) {
  const auto& sizes = frame.ch.sizes;
  const Size16 unscaled =
      IsLive(frame) ? Size16{sizes.rawOutWidth, sizes.rawOutHeight} : Size16{sizes.rgbWidth, sizes.rgbHeight};
  // Without scaling, input and output are the same whole picture: 4000x3000 goes in at 0,0 and
  // comes out as 4000x3000.
  const bool scaled = IsLive(frame) && sizes.fsclOutputSizeSet;
  const sBTRect in = scaled ? sizes.fsclInputCrop : sBTRect{0, 0, unscaled.width, unscaled.height};
  const Size16 out = scaled ? sizes.fsclOutputSize : unscaled;
  frame.ch.drv.rawProcDrv->SetPictureSize(in.x, in.y, in.width, in.height, out.width, out.height, false);
}

// The tables are split between two functions to keep each frame of the stack small.
[[gnu::noinline]] void RecoveryTablesLoad(CISPRawProcDrvTq11& drv, const AlgoMisc& calculator, float start) {
  std::uint16_t red[HRRrcvSize], green[HRGrcvSize], blue[HRBrcvSize];
  calculator.CalcHRrcvLUT(red, green, blue, start);
  drv.HRrcvLUTSet(red, green, blue);
}

[[gnu::noinline]] void BlendTablesLoad(CISPRawProcDrvTq11& drv, const AlgoMisc& calculator, float start) {
  std::uint16_t blend[HRInBlendSize], softClip[HRSoftClipSize];
  calculator.CalcHRInBlendLUT(blend, start);
  calculator.CalcHRSoftClipLUT(softClip, start);
  drv.HRInBlendLUTSet(blend);
  drv.HRSoftClipLUTSet(softClip);
}

}  // namespace

void CAlgoControlTq11::HRSetup(const Frame& frame) {
  Channel& ch = frame.ch;
  const sMetaData& meta = frame.meta;
  // The cast is unchecked, so the channel's driver has to be a CISPRawProcDrvTq11. A null pointer
  // stays null and is caught below.
  auto* drv = static_cast<CISPRawProcDrvTq11*>(ch.drv.rawProcDrv);
  if (!drv) return;
  // The tables are computed through algoMisc_, so without it the block is bypassed.
  const bool on = meta.hrActive && !IsNeutralPass(meta) && algoMisc_;
  ch.frame.dmaEnableCurrent[kDmaHighlightRecovery] = on;
  if (!on) {
    drv->HRBypass(true);
    ch.raw.hrOutput.hrDmaA = ch.raw.hrOutput.hrDmaE = 0;
    return;
  }
  const sHighlightRecovery& highlight = meta.highlight;
  // The four tables and HRParamSet all take the same highlight.blend, which keeps the curves in
  // step with the parameters.
  RecoveryTablesLoad(*drv, *algoMisc_, highlight.blend);
  BlendTablesLoad(*drv, *algoMisc_, highlight.blend);
  // Works on a copy, so this frame's size and enable flag do not end up in the channel's hrConfig.
  sHRout settings = ch.raw.hrConfig;
  settings.enable = true;
  settings.width = ch.sizes.rawInWidth;
  settings.height = ch.sizes.rawInHeight;
  // The saved gain has 13 fraction bits, so 8192 becomes 1.0.
  drv->HRParamSet(&settings, highlight.exposureRatio, highlight.gains, FixedToFloat<13>(meta.lscGainSaved),
                  highlight.clipLevel, highlight.blend, highlight.downScaleX, highlight.downScaleY);
}

void CAlgoControlTq11::HueMapSetup(const Frame& frame) {
  constexpr float kRangeStretch = 1025.0f / 1024;
  Channel& ch = frame.ch;
  CISPHueMapDrv* drv = ch.drv.hueMapDrv;
  if (!drv) return;
  const bool on = frame.buffers[QuorlithOutSlot::kHueMap] && frame.meta.hrActive;
  ch.frame.dmaEnableCurrent[kDmaHueMap] = on;
  drv->Enable(on);
  if (!on) return;
  const sHighlightRecovery& highlight = frame.meta.highlight;
  // The hue map covers the downscaled picture: a raw width of 4000 with downScaleX of 4 gives
  // 1000.
  drv->SetSrcSize(Quotient<std::uint32_t>(ch.sizes.rawInWidth, highlight.downScaleX),
                  Quotient<std::uint32_t>(ch.sizes.rawInHeight, highlight.downScaleY));
  // The pedestal is passed negated. Its gain is stretched and turned into fixed point with 14
  // fraction bits: 1.0 becomes 1025 / 1024 * 16384 = 16400.
  drv->Config(highlight.exposureRatio, highlight.gains, -highlight.pedestal,
              RoundAway(highlight.pedestalGain * kRangeStretch * kFixedOne<14>), frame.meta.rawPixelInfo.firstPixel);
  drv->MCConfig(true);
}

void CAlgoControlTq11::DemosaicSetup(const Frame& frame) {
  Channel& ch = frame.ch;
  CISPRawProcDrv* drv = ch.drv.rawProcDrv;
  if (!drv) return;
  drv->DemosaicSetInputSel(0);
  // The exchange returns the old flag and sets it in one step, so the initialisation and the
  // radius scale are done once, with the values of the first frame that gets here.
  if (!std::exchange(ch.raw.demosaicInitialised, true)) {
    drv->DemosaicInit();
    drv->DemosaicRadiusScaleSet(RadiusScaleOf(frame));
  }
  if (ch.frame.AreSettingsDue()) drv->DemosaicGainAdaptiveSet();
}

void CAlgoControlTq11::CCFSetup(const Frame& frame) {
  if (CISPRawProcDrv* drv = frame.ch.drv.rawProcDrv) drv->CCFBypass(true);
}

void CAlgoControlTq11::FSCLSetup(const Frame& frame) {
  const Channel& ch = frame.ch;
  const sMetaData& meta = frame.meta;
  if (CISPRawProcDrv* drv = ch.drv.rawProcDrv) {
    // The size is set before FsclProcess and outside the refresh test, so it also follows the
    // frame when no refresh is due.
    PictureSizeSet(frame);
    if (meta.frameNumber == 0 || ch.frame.cropReportHold || IsRefreshDue(Slots::kFrontScaler, meta)) {
      drv->FsclProcess(meta.sensorId, meta.configIndex, meta.exposureGainA, ch.raw.digitalGainRatio);
      drv->FsclApply(ch.frame.sbsActive);
    }
    drv->FSCLDotFixEnable(true);
  }

  // Checked apart from the raw driver, so tiling is set up even if that one is absent.
  CISPCLRProcDrv* colour = ch.drv.clrProcDrv;
  if (!colour) return;
  constexpr std::uint32_t kTileParameter = 15;
  const eDMAPixelFormat format = clrFormatOfOutFormat(ch.out.clrOutputFormat).format;
  // These two 4:2:0 formats store one line of chroma for two of luma.
  const bool halfChromaLines = format == DMA_YCC4208_2PLANE || format == DMA_YCC42010_2PLANE;
  colour->TileBypass(false);
  // The first argument is false whenever gdcOn is set. Otherwise uncompressed output makes it
  // true, and compressed output does so only while a still is in progress.
  colour->TileConfig(!ch.frame.gdcOn && (!ch.out.clrOutputCompressed || ch.frame.stillInProgress), halfChromaLines);
  colour->TileSizeSet(halfChromaLines ? 32 : 16, kTileParameter);
}
