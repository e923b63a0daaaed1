// The blocks between white balance and noise reduction.

#include "camfirm/IspEngine/driver/CISPCLRProcDrv.h"
#include "camfirm/IspEngine/driver/CISPRawProcDrv.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/AlgoControl/FormatTables.h"
#include "camfirm/filters/AlgoControl/setup/BlockRules.h"

using namespace algoctl;

namespace {

void PictureSizeSet(const Frame& frame) {
  const auto& sizes = frame.ch.sizes;
  const Size16 unscaled =
      IsLive(frame) ? Size16{sizes.rawOutWidth, sizes.rawOutHeight} : Size16{sizes.rgbWidth, sizes.rgbHeight};
  const bool scaled = IsLive(frame) && sizes.fsclOutputSizeSet;
  const sBTRect in = scaled ? sizes.fsclInputCrop : sBTRect{0, 0, unscaled.width, unscaled.height};
  const Size16 out = scaled ? sizes.fsclOutputSize : unscaled;
  frame.ch.drv.rawProcDrv->SetPictureSize(in.x, in.y, in.width, in.height, out.width, out.height, false);
}

}  // namespace

void CAlgoControlTq11::HRSetup(const Frame& frame) {
  Channel& ch = frame.ch;
  CISPRawProcDrv* drv = ch.drv.rawProcDrv;
  if (!drv) return;
  // UNBUILT: with hrActive and outside the neutral pass, the three tables and HRParamSet, which the raw driver lacks
  drv->HRBypass(true);
  ch.raw.hrOutput.hrDmaA = ch.raw.hrOutput.hrDmaE = 0;
  ch.frame.dmaEnableCurrent[kDmaHighlightRecovery] = false;
}

void CAlgoControlTq11::HueMapSetup(const Frame&) {
  // UNBUILT: the hue map, whose driver does not exist
}

void CAlgoControlTq11::DemosaicSetup(const Frame& frame) {
  Channel& ch = frame.ch;
  CISPRawProcDrv* drv = ch.drv.rawProcDrv;
  if (!drv) return;
  drv->DemosaicSetInputSel(0);
  if (!std::exchange(ch.raw.demosaicInitialised, true)) {
    drv->DemosaicInit();
    drv->DemosaicRadiusScaleSet(RadiusScaleOf(frame));
  }
  if (ch.frame.statsRunSlot18) drv->DemosaicGainAdaptiveSet();
}

void CAlgoControlTq11::CCFSetup(const Frame& frame) {
  if (CISPRawProcDrv* drv = frame.ch.drv.rawProcDrv) drv->CCFBypass(true);
}

void CAlgoControlTq11::FSCLSetup(const Frame& frame) {
  const Channel& ch = frame.ch;
  const sMetaData& meta = frame.meta;
  if (CISPRawProcDrv* drv = ch.drv.rawProcDrv) {
    PictureSizeSet(frame);
    if (meta.frameNumber == 0 || ch.frame.cropReportHold || IsRefreshDue(Slots::kFrontScaler, meta)) {
      drv->FsclProcess(meta.sensorId, meta.gainCapMode, meta.exposureGainA, ch.raw.digitalGainRatio);
      drv->FsclApply(ch.frame.sbsActive);
    }
    drv->FSCLDotFixEnable(true);
  }

  CISPCLRProcDrv* colour = ch.drv.clrProcDrv;
  if (!colour) return;
  const eDMAPixelFormat format = clrFormatOfOutFormat(ch.out.clrOutputFormat).format;
  const bool halfChromaLines = format == DMA_YCC4208_2PLANE || format == DMA_YCC42010_2PLANE;
  colour->TileBypass(false);
  colour->TileConfig(!ch.frame.gdcOn && (!ch.out.clrOutputCompressed || ch.frame.stillInProgress), halfChromaLines);
  // UNBUILT: the image's tile line count (32 with halfChromaLines, else 16) and its tile parameter 15
}
