// Switches single blocks of the main pipeline and sets their regions. The register image changes at once, and reaches
// the hardware with the next frame, whose set-up may switch a block again. Unknown components are ignored.

#include "camfirm/IspEngine/driver/CISPCLRProcDrv.h"
#include "camfirm/IspEngine/driver/CISPGOCDrv.h"
#include "camfirm/IspEngine/driver/CISPLSCDrv.h"
#include "camfirm/IspEngine/driver/CISPNOIProcDrv.h"
#include "camfirm/IspEngine/driver/CISPRawProcDrv.h"
#include "camfirm/IspEngine/driver/CISPRawScaleDrv.h"
#include "camfirm/filters/AlgoControl/AlgoControlChDescr.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/AlgoControl/PipeComponent.h"

using namespace algoctl;

namespace {

// A channel has none before its DownstreamInit.
bool HasDrivers(const sAlgoControlChDescr& ch) { return ch.drv.rawProcDrv && ch.drv.noiProcDrv && ch.drv.clrProcDrv; }

// If the component has a region, calls `use` with its driver, the driver's setter and getter, and the channel's copy,
// which may be null.
void WithRegion(sAlgoControlChDescr& ch, int component, auto use) {
  if (!HasDrivers(ch)) return;
  ComponentState& copies = ch.components;
  switch (component) {
    case kPipeBlackLevel:
      return use(*ch.drv.blcDrv[0], &CISPGOCDrv::RegionSet, &CISPGOCDrv::RegionGet, &copies.blcRegionCopy);
    case kPipeDefects:
      return use(*ch.drv.rawProcDrv, &CISPRawProcDrv::DPCRegionSet, &CISPRawProcDrv::DPCRegionGet,
                 &copies.dpcRegionCopy);
    case kPipeRawNoiseFilter:
      return use(*ch.drv.rawProcDrv, &CISPRawProcDrv::RNFRegionSet, &CISPRawProcDrv::RNFRegionGet,
                 &copies.rnfRegionCopy);
    case kPipeLensShading:
      return use(*ch.drv.lscDrv, &CISPLSCDrv::RegionSet, &CISPLSCDrv::RegionGet, &copies.lscRegionCopy);
    case kPipeWhiteBalance:
      return use(*ch.drv.wbgDrv, &CISPGOCDrv::RegionSet, &CISPGOCDrv::RegionGet, &copies.wbgRegionCopy);
    case kPipeCTF:
      return use(*ch.drv.noiProcDrv, &CISPNOIProcDrv::CTFRegionSet, &CISPNOIProcDrv::CTFRegionGet, nullptr);
    case kPipeNoiseFilter:
      return use(*ch.drv.noiProcDrv, &CISPNOIProcDrv::NFRegionSet, &CISPNOIProcDrv::NFRegionGet, &copies.nfRegionCopy);
    case kPipeLocalToneMapping:
      return use(*ch.drv.clrProcDrv, &CISPCLRProcDrv::LTMRegionSet, &CISPCLRProcDrv::LTMRegionGet,
                 &copies.ltmRegionCopy);
    case kPipeHistogram:
      return use(*ch.drv.clrProcDrv, &CISPCLRProcDrv::HistRegionSet, &CISPCLRProcDrv::HistRegionGet,
                 &copies.histRegionCopy);
    case kPipeBHist:
      return use(*ch.drv.clrProcDrv, &CISPCLRProcDrv::BHistRegionSet, &CISPCLRProcDrv::BHistRegionGet,
                 &copies.bhistRegionCopy);
    case kPipeThumbnail:
      return use(*ch.drv.clrProcDrv, &CISPCLRProcDrv::ThumbnailRegionSet, &CISPCLRProcDrv::ThumbnailRegionGet,
                 &ch.hith.hithRect[HithFields::kThumbnail]);
    case kPipeLocalHistogram:
      return use(*ch.drv.clrProcDrv, &CISPCLRProcDrv::LocalHistRegionSet, &CISPCLRProcDrv::LocalHistRegionGet,
                 &ch.hith.hithRect[HithFields::kLocalHistogram]);
    case kPipeGlobalHistogram:
      return use(*ch.drv.clrProcDrv, &CISPCLRProcDrv::GlobalHistRegionSet, &CISPCLRProcDrv::GlobalHistRegionGet,
                 &copies.globalHistRegionCopy);
  }
}

}  // namespace

int CAlgoControl::ComponentEnable(std::uint64_t channel, int component, bool enable, bool) {
  return Execute(eAlgoControlCmd::ComponentEnable, channel,
                 [&](Channel& ch) { EnableComponent(ch, component, enable); });
}

int CAlgoControl::ComponentRegionSet(std::uint64_t channel, int component, const sBTRect* region, bool) {
  return Execute(eAlgoControlCmd::ComponentRegionSet, channel,
                 [&](Channel& ch) { SetComponentRegion(ch, component, region); });
}

void CAlgoControlTq11::EnableComponent(Channel& ch, int component, bool on) {
  if (!HasDrivers(ch)) return;
  CISPRawProcDrv& raw = *ch.drv.rawProcDrv;
  CISPNOIProcDrv& noise = *ch.drv.noiProcDrv;
  CISPCLRProcDrv& colour = *ch.drv.clrProcDrv;
  switch (component) {
    case kPipeLinearisation:
      return raw.SLINBypass(!on);
    case kPipeFixedPatternNoise:
      return raw.FPNRBypass(!on);
    case kPipeFocusPixels:
      ch.defects.focusPixelEnable[0] = on;
      return;
    case kPipeBlackLevel:
      ch.raw.blcDefaultFlag = on;
      return ch.drv.blcDrv[0]->Enable(on);
    case kPipeDefects:
      ch.defects.dpcEnable = on;
      return ch.drv.rawScaleDrv[0]->PDCBypass(!on);
    case kPipeRawNoiseFilter:
      ch.raw.rnfEnable = on;
      return raw.RNFBypass(!on);
    case kPipeRVF:
      ch.raw.rvfEnable = on;
      return raw.RVFBypass(!on);
    case kPipeHRD:
      ch.raw.hrdEnable = on;
      return raw.HRDBypass(!on);
    case kPipeLensShading:
      ch.shading.lscState = on;
      return ch.drv.lscDrv->Enable(on);
    case kPipeWhiteBalance:
      return ch.drv.wbgDrv->Enable(on);
    case kPipeHighlightRecovery:
      return raw.HRBypass(!on);
    case kPipeRawCSC:
      return raw.CSCBypass(!on);
    case kPipeDemosaic:
      return raw.DemosaicBypass(!on);
    case kPipeRawGamma:
      return raw.GammaBypass(!on);
    case kPipeRawCSC2:
      return raw.CSC2Bypass(!on);
    case kPipeRawScaler:
      return raw.FSCLBypass(!on);
    case kPipeMBNR:
      ch.noise.mbnrHwEnable.fill(on);
      return raw.MBNRBypass(!on);
    case kPipeNoiseInputCSC:
      return noise.CSCBypass(NOI_INPUT_CSC, !on);
    case kPipeNoiseInputGamma:
      return noise.GammaBypass(NOI_INPUT_GAMMA, !on);
    case kPipeNoiseFilterCSC:
      return noise.CSCBypass(NOI_FILTER_CSC, !on);
    case kPipeCTF:
      return noise.CTFBypass(!on);
    case kPipeNoiseFilter:
      return noise.NFBypass(!on);
    case kPipeNoiseInverseCSC:
      return noise.CSCBypass(NOI_INVERSE_CSC, !on);
    case kPipeNoiseOutputGamma:
      ch.colour.hppLutOverride[0] = !on;
      return noise.GammaBypass(NOI_OUTPUT_GAMMA, !on);
    case kPipeNoiseOutputCSC:
      return noise.CSCBypass(NOI_OUTPUT_CSC, !on);
    case kPipeLocalToneMapping:
      return colour.LTMBypass(!on);
    case kPipeGOC1:
      return colour.GOC1Bypass(!on);
    case kPipeCCM:
      return colour.CCMBypass(!on);
    case kPipeCLUT:
      return colour.CLUTBypass(!on);
    case kPipeHistogram:
      return colour.HistBypass(!on);
    case kPipeGOC2:
      return colour.GOC2Bypass(!on);
    case kPipeColourGamma:
      ch.colour.hppLutOverride[2] = !on;
      return colour.GammaBypass(!on);
    case kPipeColourCSC:
      return colour.CSCBypass(!on);
    case kPipeCPP:
      return colour.CPPBypass(!on);
    case kPipeBHist:
      ch.hith.bhistEnable = on;
      return colour.BHistBypass(!on);
    case kPipeHDEC:
      return colour.HDECBypass(!on);
    case kPipeLocalHistogram:
      ch.hith.hithParamA = on;
      return colour.LocalHistogramEnable(on);
    case kPipeGlobalHistogram:
      ch.hith.hithParamB = on;
      return colour.GlobalHistogramEnable(on);
    case kPipeHueSaturation:
      return colour.CPPHueSatLutEnable(on);
  }
}

void CAlgoControlTq11::SetComponentRegion(Channel& ch, int component, const sBTRect* region) {
  const std::uint16_t x0 = region->x, y0 = region->y;
  const std::uint16_t x1 = region->x + region->width, y1 = region->y + region->height;
  WithRegion(ch, component, [&](auto& driver, auto set, auto, sBTRegion* copy) {
    if (copy) *copy = {x0, y0, x1, y1};
    (driver.*set)(x0, y0, x1, y1);
  });
}

void CAlgoControlTq11::GetComponentRegion(Channel& ch, int component, sBTRect* region) {
  WithRegion(ch, component, [&](auto& driver, auto, auto get, sBTRegion*) { (driver.*get)(region); });
}
