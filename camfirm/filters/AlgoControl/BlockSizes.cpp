/*
 * Passes the derived sizes of a frame to the drivers of the raw, noise, colour and back-end
 * blocks. BlockSizesProgram covers the chain from the raw input to the scalers, ToneRegionsProgram
 * the statistics windows and the local tone mapping grid of the colour block. Both read the sizes
 * from the channel, so those have to be set up first.
 */
#include "camfirm/filters/AlgoControl/BlockSizes.h"
#include "camfirm/IspEngine/driver/Tq11/CISPMSProcDrvTq11.h"

#include "camfirm/IspEngine/driver/CISPBESProcDrv.h"
#include "camfirm/IspEngine/driver/CISPCLRProcDrv.h"
#include "camfirm/IspEngine/driver/CISPGOCDrv.h"
#include "camfirm/IspEngine/driver/CISPLSCDrv.h"
#include "camfirm/IspEngine/driver/CISPNOIProcDrv.h"
#include "camfirm/IspEngine/driver/CISPRawProcDrv.h"

namespace algoctl {
namespace {

// The caller has checked rawProcDrv. A channel that has it must also have blcDrv[0], lscDrv and
// wbgDrv, and for a split blcDrv[1].
void RawSizesProgram(const Frame& frame, Size16 scaled) {
  const Drivers& drv = frame.ch.drv;
  const auto& sizes = frame.ch.sizes;
  const bool split = frame.ch.frame.dualRsclSplit;
  const std::uint16_t width = sizes.rsclInWidth, height = sizes.rsclInHeight;
  CISPRawProcDrv& raw = *drv.rawProcDrv;

  drv.blcDrv[0]->RegionSet(0, 0, sizes.rawSegWidth, sizes.rawSegHeight);
  if (split) drv.blcDrv[1]->RegionSet(0, 0, sizes.rawSegWidth, sizes.rawSegHeight);
  raw.RNFRegionSet(0, 0, width, height);
  // Halving drops the fraction: a width of 4033 gives a centre at 2016.
  raw.RNFOptCenterSet(width / 2, height / 2);
  drv.lscDrv->RegionSet(0, 0, width, height);
  drv.wbgDrv->RegionSet(0, 0, width, height);

  raw.DemosaicOptCenterSet(width / 2, height / 2);
  raw.CCFOptCenterSet(width / 2, height / 2);
  // This centre follows the size that leaves the front scaler, unlike the centres above, which use
  // the rsclIn size.
  raw.MBNROptCenterSet(scaled.width / 2, scaled.height / 2);
  // A frame from the IR camera also sets the size of unit 1, though the second black level driver
  // is used only for a split.
  const std::uint32_t units = split || frame.meta.IsFromIRCamera() ? 2 : 1;
  for (std::uint32_t unit = 0; unit < units; ++unit)
    raw.SrcFrameSizeSet(sizes.rawSegWidth, sizes.rawSegHeight, sizes.rawOutWidth, sizes.rawOutHeight, unit);
}

}  // namespace

void BlockSizesProgram(const Frame& frame, Size16 scaled) {
  const Drivers& drv = frame.ch.drv;
  const auto& sizes = frame.ch.sizes;
  const Size16 rgb = sizes.rgbSize;
  if (drv.rawProcDrv) RawSizesProgram(frame, scaled);
  // While sbsActive is off, this driver keeps its earlier sizes.
  if (drv.msProcDrv && frame.ch.frame.sbsActive) {
    drv.msProcDrv->SetMsProcSrcFrame(rgb.width, rgb.height);
    drv.msProcDrv->MsMBNROptCenterSet(rgb.width / 2, rgb.height / 2);
  }
  if (CISPNOIProcDrv* noise = drv.noiProcDrv) {
    noise->CTFRegionSet(0, 0, rgb.width, rgb.height);
    noise->NFRegionSet(0, 0, rgb.width, rgb.height);
    noise->SetSrcSize(rgb.width, rgb.height);
  }
  if (drv.clrProcDrv) drv.clrProcDrv->IOConfigSBM(rgb.width, rgb.height, sizes.beifSrcWidth, sizes.beifSrcHeight);
  // Both scalers get the same source size; they differ only in what they make of it.
  if (drv.besProcDrv)
    for (std::uint8_t scaler : {kMainScaler, kAuxScaler})
      drv.besProcDrv->SetSrcSize(sizes.beInWidth, sizes.beInHeight, scaler);
}

void ToneRegionsProgram(const sAlgoControlChDescr& ch, std::uint16_t histogramHeight) {
  CISPCLRProcDrv* colour = ch.drv.clrProcDrv;
  if (!colour) return;
  const auto& sizes = ch.sizes;
  const sBTRegion& thumbnail = ch.hith.hithRect[HithFields::kThumbnail];
  const sBTRegion& local = ch.hith.hithRect[HithFields::kLocalHistogram];
  colour->HistRegionSet(0, 0, sizes.rgbWidth, histogramHeight);
  colour->BHistRegionSet(0, 0, sizes.beifSrcWidth, sizes.beifSrcHeight);
  colour->ThumbnailRegionSet(thumbnail.x0, thumbnail.y0, thumbnail.x1, thumbnail.y1);
  colour->LocalHistRegionSet(local.x0, local.y0, local.x1, local.y1);
  colour->GlobalHistRegionSet(0, 0, sizes.rgbWidth, sizes.rgbHeight);

  const sBTRegion& region = ch.ltm.ltmGridActive.region;
  // The binding goes by position, so it relies on the grid having exactly these four members in
  // this order.
  const auto& [offsetX, offsetY, cellWidth, cellHeight] = ch.ltm.ltmGridActive.grid;
  colour->LTMRegionSet(region.x0, region.y0, region.x1, region.y1);
  colour->LTMGridConfig(offsetX, offsetY, cellWidth, cellHeight);
}

}  // namespace algoctl
