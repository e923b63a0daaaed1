// Equips a channel with its block drivers, and gives it its fixed tables and parameters.

#include "camfirm/IspEngine/Tq11/CIspEngineClientTq11.h"
#include "camfirm/IspEngine/Tq11/CIspFDRegConfigTq11.h"
#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"
#include "camfirm/IspEngine/driver/CISPNOIProcDrv.h"
#include "camfirm/IspEngine/driver/CISPRawProcDrv.h"
#include "camfirm/IspEngine/driver/Tq11/CISPAHFD1p4Drv.h"
#include "camfirm/IspEngine/driver/Tq11/CISPBEIFDrvTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPBESProcDrvTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPCLRProcDrvTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPFEStatsDrvTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPMSProcDrvTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPNOIProcDrvTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPRawProcDrvTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPVisionStatsDrvTq11.h"
#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/AlgoControlLog.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/AlgoControl/FixedTables.h"

using namespace algoctl;

namespace {

constexpr char kLogSource[] = "CAlgoControlTq11";

enum Table : std::uint32_t { kRescaler0 = 39, kRescaler1 = 55, kEncoding = 69, kDecoding = 77, kColours = 103 };
// Stands for the whole table. The colour table is loaded one component at a time instead, and its
// components are therefore numbered from 1.
constexpr std::uint32_t kAllComponents = 0;

// The entry count is taken from the array's type, so it cannot disagree with the data. AccessTable
// wants a pointer to non-const entries, hence the cast. The tables in FixedTables.h are const
// objects, so nothing may be written through that pointer.
template <typename Entry, std::size_t size>
void TableLoad(CIspHWRegConfigTq11& image, Table table, const std::array<Entry, size>& entries,
               std::uint32_t component = kAllComponents) {
  image.AccessTable(table, const_cast<Entry*>(entries.data()), size, 0, component, true);
}

void TablesLoad(CIspHWRegConfigTq11& image) {
  TableLoad(image, kEncoding, kEncodingCurve);
  TableLoad(image, kDecoding, kDecodingCurve);
  // Entries 0, 1 and 2 of kColourTable go to components 1, 2 and 3. Without the + 1 the first load
  // would address all components at once.
  for (std::uint32_t component = 0; component < kColourTable.size(); ++component)
    TableLoad(image, kColours, kColourTable[component], component + 1);
  TableLoad(image, kRescaler0, kRescaleTable);
  TableLoad(image, kRescaler1, kRescaleTable);
}

// Sets the starting configuration of the gain grid. The output curve is a copy of the one that
// TablesLoad puts into the decoding table, so a change to kDecodingCurve reaches both. The copy
// does not check its target, which must have room for the whole curve.
void GainGridInit(Topic<ColourFields>& colour) {
  AlgoMisc::sCalcHPPGridLutConfig& config = colour.hppGridConfig;
  config.cellRows = 8;
  config.cellGroups = 6;
  config.curves = nullptr;
  std::ranges::copy(kDecodingCurve, config.outputCurve);
  config.secondHalf = true;
  colour.hppLutOverride = {false, true, false};
}

// The score looks at the two brightest bins of each colour.
void HdrScoreInit(sAlgoControlChDescr& ch) {
  using Weights = decltype(HdrScoreParams::weight);
  constexpr Weights kWideWeights = {-0.36525f, 1.3629f, 0.91765f, -1.2352f, -0.31802f, 0.97048f};
  constexpr Weights kOtherWeights = {-0.11724f, 0.86547f, 0.40305f, -0.10341f, 0.17414f, 0.32938f};
  // Channels numbered above the front camera keep the parameters they have. Of the others, the
  // wide camera has weights of its own, and the rest share one set.
  if (ch.channel > kFrontChannel) return;
  // The arrays belong together by index: entry 2, for example, is bin 254 of kind 2, and its
  // weight on the wide camera is 0.91765. A change to one array needs the same change in the
  // others, and in count.
  ch.hdrScoreParams = {.bias = -0.002257f,
                       .count = 6,
                       .kind = {1, 1, 2, 2, 3, 3},
                       .bin = {254, 255, 254, 255, 254, 255},
                       .weight = ch.channel == kWideChannel ? kWideWeights : kOtherWeights,
                       .exponent = 0.25f};
}

}  // namespace

// Can be called again for the same channel: a driver that exists is kept, and one that is missing
// is built. Without an engine client there are no register images to work on, so the channel loses
// its drivers altogether.
void CAlgoControlTq11::CreateHWDriver(Channel& ch) {
  if (!ch.ispEngineClient) return DriversDelete(ch);
  // The images are stored in the channel before they are read back here, because ChannelInit later
  // takes the main one from the same place.
  RegConfigsOf(ch) = {ch.ispEngineClient->RegConfigGet(), ch.ispEngineClient->FDRegConfigGet()};
  const auto [image, fdImage] = RegConfigsOf(ch);
  char buffer[kNameBytes];
  // Successive names are written to the same buffer, so a result should be used at once and not
  // kept beside another one.
  const auto name = [&](const char* suffix) { return NameAppend(buffer, suffix, static_cast<int>(ch.channel)); };
  Drivers& drv = ch.drv;
  if (!drv.rawProcDrv) drv.rawProcDrv = new CISPRawProcDrvTq11(name("RawProcDrv"), this, image);
  // The BLC, raw scale, WBG and LSC drivers are parts of the raw driver and are fetched anew on
  // each call. DriversDelete does not delete them separately.
  for (std::uint32_t unit = 0; unit < kRawScaleUnits; ++unit) {
    drv.blcDrv[unit] = drv.rawProcDrv->BLCGet(unit);
    drv.rawScaleDrv[unit] = drv.rawProcDrv->RawScaleGet(unit);
  }
  drv.wbgDrv = drv.rawProcDrv->WBGDrvGet();
  drv.lscDrv = drv.rawProcDrv->LSCDrvGet();
  if (!drv.msProcDrv) drv.msProcDrv = new CISPMSProcDrvTq11(name("MsProcDrv"), this, image);
  if (!drv.noiProcDrv) drv.noiProcDrv = new CISPNOIProcDrvTq11(name("NoiProcDrv"), this, image);
  if (!drv.clrProcDrv) drv.clrProcDrv = new CISPCLRProcDrvTq11(name("ClrProcDrv"), this, image);
  if (!drv.besProcDrv) drv.besProcDrv = new CISPBESProcDrvTq11(name("BESProcDrv"), this, image, nullptr);
  if (!drv.beifDrv) drv.beifDrv = new CISPBEIFDrvTq11(name("BEIFProcDrv"), this, image);
  for (std::size_t i = 0; i < kStatInstances; ++i) {
    CISPFEStatsDrv*& stats = drv.feStatsDrv[i];
    // The instances share a name and a register image. What tells them apart is the base that is
    // picked by index.
    if (!stats) stats = new CISPFEStatsDrvTq11(name("FEStatsProcDrv"), this, image, CISPFEStatsDrvTq11::kBases[i]);
    drv.feStatBlcDrv[i] = stats->BLCDrvGet();
    drv.feStatIblcDrv[i] = stats->IBLCDrvGet();
    drv.feStatAfIblcDrv[i] = stats->AFIBLCDrvGet();
    drv.feStatLscDrv[i] = stats->LSCDrvGet();
    drv.feStatPdpDrv[i] = stats->PDPDrvGet();
  }
  // The choice is made once, when the driver is built. Just the first of the two types works on
  // the FD register image; the other one is built without it.
  if (!drv.fdDrv)
    drv.fdDrv = CIspFDRegConfig::IsSupported() ? new CISPAHFD1p4Drv(name("FDDrv"), this, fdImage)
                                               : new CISPAHFDDrv(name("FDDrv"), this);
  // The parts are taken through the local pointer, which has the concrete type. They are set
  // together with their owner and cleared together with it, so they need no refresh while the
  // driver is kept.
  if (!drv.visStatsDrv) {
    auto* vision = new CISPVisionStatsDrvTq11(name("VisStatsDrv"), this, image);
    drv.visStatsDrv = vision;
    drv.visResDrv = vision->PipeResizer();
    drv.keyResDrv = vision->KeyResizer();
    drv.keyDetectionDrv = vision->Detector();
    drv.hueMapDrv = vision->HueMap();
  }
}

// The list names the drivers that CreateHWDriver makes with new. One that is added there has to be
// added here, too, or it leaks. Entries that are null do no harm.
void CAlgoControlTq11::DriversDelete(Channel& ch) {
  const Drivers& drv = ch.drv;
  for (CObject* driver :
       std::initializer_list<CObject*>{drv.rawProcDrv, drv.noiProcDrv, drv.clrProcDrv, drv.besProcDrv, drv.beifDrv,
                                       drv.feStatsDrv[0], drv.feStatsDrv[1], drv.fdDrv, drv.msProcDrv, drv.visStatsDrv})
    delete driver;
  // This also drops the pointers to parts of the deleted drivers, and lets CreateHWDriver build
  // again, since it looks for null.
  ch.drv = {};
}

void CAlgoControlTq11::ProcessingPipeInit(Channel& ch) {
  constexpr std::int8_t kChromaIn[] = {18, -2, 0}, kChromaOut[] = {16, 9, 0, -1, 0};
  if (CISPNOIProcDrv* drv = ch.drv.noiProcDrv) {
    drv->CTFConfig(ch.noise.tfConfig[0], ch.noise.tfConfig[1], ch.noise.tfFlags.configFlag, false, {});
    drv->CTFBypass(ch.noise.tfFlags.bypass);
    drv->CTFChromaCoeffInOutSet(kChromaIn, kChromaOut);
  }
  for (std::size_t instance = 0; instance < kStatInstances; ++instance) {
    StatInstance& stat = ch.stat[instance];
    if (CISPFEStatsDrv* drv = ch.drv.feStatsDrv[instance]) {
      drv->csc2CoefficientsGet(stat.csc2Config.data());
      drv->CCMCoefficientsGet(stat.cscConfig.data());
    }
    // These two defaults do not depend on the driver, so an instance without one gets them as
    // well.
    stat.afBayerYBase = StatFields::kDefaultAfBayerYBase;
    stat.afHorzFiltCoef = StatFields::kDefaultAfHorzFiltCoef;
  }
}

// Needs a CreateHWDriver with an engine client before it: the main register image is used without
// a check, while missing drivers are skipped.
void CAlgoControlTq11::ChannelInit(Channel& ch) {
  TablesLoad(*RegConfigsOf(ch).main);
  if (CISPBESProcDrv* drv = ch.drv.besProcDrv) {
    for (std::uint8_t scaler : {kMainScaler, kAuxScaler}) {
      drv->EnableScaler(true, scaler);
      drv->EnableScalerOutput(true, scaler);
    }
  }
  if (ch.drv.rawProcDrv) ch.drv.rawProcDrv->HRBlockInit();
  ch.noise.ctfUnpacked = true;
  ComputeRNFRadialGain(ch);
  DepthDecimationSet(ch);
  GainGridInit(ch.colour);
  ch.vision.keyPointThresholds = DefaultKeyPointThresholds();
  for (FlowLink& link : ch.link) {
    link.applied.passModeApplied = MULTI_PASS_NONE;
    link.applied.stepModeApplied = MULTI_STEP_NONE;
  }
  // One path with a tiled warp is enough to ask for the mesh. With neither, the flag is cleared
  // and does not keep an earlier value.
  ch.gdc.gdcMeshDirty = ch.gdc.tileGdc[GdcFields::kVideo] || ch.gdc.tileGdc[GdcFields::kStill];
  HdrScoreInit(ch);
  DistortionInit(ch);
}
