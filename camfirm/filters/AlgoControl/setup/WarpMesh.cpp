// The mesh along which the main scaler warps the picture, and the geometry from which it is made.

#include "camfirm/filters/AlgoControl/setup/WarpMesh.h"
#include <tuple>
#include "camfirm/filters/AlgoControl/setup/BlockRules.h"

#include "camfirm/IspEngine/driver/CISPBESProcDrv.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/VIS/CVisCtrlDrv.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolStatic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/AlgoControlLog.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/Flow/CFlowBase.h"
#include "camfirm/service/CProcWindowService.h"
#include "camfirm/service/CServices.h"

using namespace algoctl;

namespace {

constexpr char kLogSource[] = "CAlgoControlTq11";

// Returns the mesh's length, which is 0 if it could not be made.
std::uint32_t MeshWrite(sAlgoControlChDescr& ch, GDCHeader& header, const GDCTable& table, CBuffer* mesh,
                        eGdcPassId pass) {
  // A missing buffer leaves this at 0, so callers need a single test for both kinds of failure.
  // The driver is given the buffer's capacity in 32-bit words, not bytes.
  std::uint32_t words = 0;
  if (mesh)
    ch.drv.besProcDrv->SetGDCCpuBuffer(&header, &table, &ch.gdc.gdcMetaInfo,
                                       reinterpret_cast<std::int32_t*>(mesh->address[0]),
                                       mesh->size[0] / sizeof(std::int32_t), &words, pass);
  return words;
}

// Live frames of a rear camera are stabilised, but no stills.
bool IsStabilised(const Frame& frame) {
  return frame.ch.out.besVisOn && CServices::GetCameraOrientationByChannelId(frame.ch.channel) == 0 &&
         !frame.IsStill() && !frame.meta.rawPixelInfo.FromHost();
}

void StripsTell(const sAlgoControlChDescr& ch) {
  const sGdcMetaInfo& geometry = ch.gdc.gdcMetaInfo;
  sFlowBaseStripConfigInfo strips = {.count = 2, .strip = {}};
  std::uint32_t outputOffset = 0;
  for (std::uint32_t i = 0; i < strips.count; ++i) {
    const sGdcMetaInfo::Pass& pass = geometry.pass[i];
    strips.strip[i] = {Saturate<std::uint32_t>(pass.x), Saturate<std::uint32_t>(pass.w), outputOffset, pass.outW,
                       geometry.split.overlap};
    // The second strip ends flush with the right edge of the output. With an output 4000 wide and
    // a second pass 2100 wide it starts at 1900, and the first strip keeps offset 0.
    outputOffset = geometry.outW - geometry.pass[1].outW;
  }
  ch.link[ch.FlowTypeFor(ch.frame.stillInProgress)].flow->SetStripConfig(&strips, ch.channel);
}

}  // namespace

// The crop is found backwards: the whole back-end input is mapped from the front end's coordinates
// to the sensor's. Binning is added afterwards because GdcGeometry does not take it.
sGdcMetaInfo algoctl::GdcGeometryOf(const Frame& frame, const sBTRect& region, sRectSize size, bool still) {
  const sMetaData& meta = frame.meta;
  const sBTRect full = {0, 0, frame.ch.sizes.beInWidth, frame.ch.sizes.beInHeight};
  sGdcMetaInfo geometry = GdcGeometry(Mapped(frame, full, PROC_DOMAIN_FES, PROC_DOMAIN_SENSOR, still), region,
                                      {full.width, full.height}, size, {meta.frameWidth, meta.frameHeight});
  geometry.binShiftX = meta.binningH;
  geometry.binShiftY = meta.binningV;
  return geometry;
}

bool algoctl::IsSameGeometry(const sGdcMetaInfo& a, const sGdcMetaInfo& b) {
  // Input size, sensor size and binning shifts are not part of the key, so a change in those alone
  // does not count as a new geometry.
  const auto key = [](const sGdcMetaInfo& g) {
    return std::tie(g.cropX, g.cropY, g.cropW, g.cropH, g.regionX, g.regionY, g.regionW, g.regionH, g.outW, g.outH);
  };
  return key(a) == key(b);
}

void algoctl::MainScalerSourceSet(CISPBESProcDrv& drv, CIspHWRegConfigTq11& image, InputSelect source,
                                  std::uint32_t warpBits) {
  // Both source bits are cleared before the caller's are set, so that no bit of the previous
  // source survives. The other bits of the control word are kept.
  drv.SetWarpConfig((drv.GetWarpConfig() & ~(kWarpFeedsScaler | kWarpOff)) | warpBits);
  InputSelectSet(image, IspSection::Bes, source);
}

void algoctl::UpdateGDCMetaInfo(const Frame& frame, const sBTRect& region, sRectSize size) {
  sAlgoControlChDescr& ch = frame.ch;
  auto& gdc = ch.gdc;
  const bool still = ch.frame.stillInProgress;
  const sGdcMetaInfo geometry = GdcGeometryOf(frame, region, size, still);
  // A still goes on even with an unchanged geometry, and so does a frame whose mesh is still owed.
  // The flag stays set until a mesh or table has been made, so the strength is worked out again
  // until then.
  if (IsSameGeometry(geometry, gdc.gdcMetaInfo) && !still && !gdc.gdcMeshDirty) return;

  gdc.gdcMetaInfo = geometry;
  gdc.gdcMeshDirty = true;

  if (!gdc.tileGdcStrengthSet) ch.drv.besProcDrv->GetMaxGDCStrength(&gdc.gdcCfg, &geometry, &gdc.maxGdcStrength);
  // This comes after the driver's own limit and replaces it, also when the strength was set by
  // tile. Stills and preview have separate depth switches, just as they have separate entries in
  // gdcStrength.
  if (ch.channel == kSuperWideChannel && (still ? ch.vision.pdeEnStill : ch.vision.pdeEnPreview))
    gdc.maxGdcStrength = kGdcStrengthWithDepth;
  gdc.gdcStrength[still] = gdc.maxGdcStrength;
}

// A stabilising mesh serves one frame, and a static one until the geometry changes.
void CAlgoControlTq11::MeshUpdate(const Frame& frame) {
  Channel& ch = frame.ch;
  auto& gdc = ch.gdc;
  // A reference to the mesh's DMA flag, so each assignment below switches the DMA itself. The flag
  // is left as it was if there is neither a stabilising mesh nor GDC.
  bool& ready = ch.frame.dmaEnableCurrent[kDmaWarpMesh];
  if (IsStabilised(frame) && StabilisingMeshMake(frame)) {
    // The stabilising mesh has taken the place of the static one in gdcMeshBuf. Marking it dirty
    // makes the next frame without stabilisation build its static mesh again instead of reusing
    // this one.
    ready = gdc.gdcMeshDirty = true;
    return;
  }
  if (!ch.frame.gdcOn) return;
  if (gdc.distCorrOn && gdc.gdcMeshDirty) {
    ready = StaticMeshMake(ch);
  } else if (ch.out.besVisOn) {
    // Here the mesh is up to date or lens correction is off. An existing mesh is used again in the
    // first case, and the DMA stays off in the second.
    ready = gdc.distCorrOn && gdc.gdcMeshBuf;
  } else if (!std::exchange(gdc.gdcMeshDirty, false)) {
    // The exchange reads and clears the flag in one step. If it was set, lens correction must be
    // off, since the first branch takes the other case, and the table below is fetched once for
    // this change.
    ready = gdc.gdcMeshBuf.Get();
  } else {
    // This generation's driver writes nothing into the static table.
    CBufferPool* pool = PoolOf(ch, CALGOCONTROL_POOL_STATIC_GDC);
    // The old buffer is let go before a new one is asked for, so the channel does not hold two at
    // once. Without a pool the reference stays empty and the DMA off.
    gdc.gdcStaticBuf.Reset();
    if (pool) gdc.gdcStaticBuf = CBufferRef::Adopt(pool->Get(0));
    ready = gdc.gdcStaticBuf.Get();
  }
}

// Leaves the channel's mesh alone if the driver has none for the frame.
bool CAlgoControlTq11::StabilisingMeshMake(const Frame& frame) {
  Channel& ch = frame.ch;
  auto& gdc = ch.gdc;
  const auto& out = ch.out;
  CISPBESProcDrv& scaler = *ch.drv.besProcDrv;
  // The buffer stays in a local until the driver has filled it. An early return then drops it, and
  // gdcMeshBuf and its sizes keep their values.
  CBufferRef mesh = CBufferRef::Adopt(warperM3Pool_->Get(0));
  if (!mesh) {
    ALGO_ERROR("can not get mesh buffer");
    return false;
  }

  // Header and table are filled only in this case. Otherwise the driver gets a null pointer in
  // place of the distortion, so the unfilled structures are not read.
  const bool correctsLens = ch.frame.gdcOn && gdc.distCorrOn;
  GDCHeader header;
  GDCTable table;
  if (correctsLens) {
    scaler.EnableGDC(true, kMainScaler);
    scaler.GetM3GDCParamters(&gdc.gdcCfg, &gdc.gdcMetaInfo, &header, &table, 1);
  }
  const sBTRect& region = out.besCropActive[kOutVideo];
  // The distance from the input's centre to the region's, negative to the left or above. A start
  // of 100 and a size of 1000 in 1400 give 600 - 700 = -100, which is why both halves become
  // signed before the subtraction.
  const auto offset = [](std::uint32_t start, std::uint32_t size, std::uint32_t whole) {
    return static_cast<std::int32_t>(start + size / 2) - static_cast<std::int32_t>(whole / 2);
  };
  const CVisCtrlDrv::_sVisProcessFrameInfo info = {
      .inWidth = ch.sizes.beInWidth,
      .inHeight = ch.sizes.beInHeight,
      .cropWidth = out.besOutWidth[kOutVideo],
      .cropHeight = out.besOutHeight[kOutVideo],
      .outWidth = static_cast<std::uint16_t>(region.width),
      .outHeight = static_cast<std::uint16_t>(region.height),
      .offsetX = offset(region.x, region.width, ch.sizes.beInWidth),
      .offsetY = offset(region.y, region.height, ch.sizes.beInHeight),
      .scalerOutput = kMainScaler,
      .extraLines = out.besOutExtraLines[kOutVideo],
      .outputFormat = out.besOutFormat[kOutVideo],
      .chromaOffset = {out.chromaSampleOffset[0][kOutVideo], out.chromaSampleOffset[1][kOutVideo]}};
  const CVisCtrlDrv::Distortion distortion = {&header, &table, &gdc.gdcMetaInfo};
  const CVisCtrlDrv::Mesh words = {reinterpret_cast<std::int32_t*>(mesh->address[0]),
                                   static_cast<std::uint32_t>(mesh->size[0] / sizeof(std::int32_t))};
  const std::uint32_t length =
      ch.visCtrlDrv->Process(frame.host, frame.meta, scaler, info, words, correctsLens ? &distortion : nullptr);
  if (length == 0) {
    // A length of 0 is an error only if stabilisation is both enabled and to be applied. With just
    // one of the bits set, the frame falls back to the other meshes without a message.
    constexpr std::uint32_t kWanted = kVisEnable | kVisApply;
    if ((out.besVisOn & kWanted) == kWanted) ALGO_ERROR("failed to generate buffer for M3");
    return false;
  }
  // With lens correction EnableGDC has already been called for the scaler. Without it the warp
  // stage is set up here, once it is certain that there is a mesh to read.
  if (!correctsLens)
    scaler.SetupWarpConfig({.verticalTaps = 7,
                            .lineMode = sBESProcWarpConfig::LineModeFor(frame.extra.width),
                            .noWarp = true,
                            .meshMode = 3,
                            .meshFlag = true},
                           kMainScaler);
  gdc.gdcMeshBuf = std::move(mesh);
  gdc.gdcMeshSize = length;
  // This mesh has one pass. The zero says so even if gdcMeshBuf2 still holds a buffer from an
  // earlier mesh of two passes.
  gdc.gdcMeshSize2 = 0;
  return true;
}

bool CAlgoControlTq11::StaticMeshMake(Channel& ch) {
  auto& gdc = ch.gdc;
  const auto exchange = [&](CBufferRef& mesh) {
    mesh.Reset();
    mesh = CBufferRef::Adopt(warperM3Pool_->Get(0));
  };
  exchange(gdc.gdcMeshBuf);
  if (!gdc.gdcMeshBuf) {
    ALGO_ERROR("can not get mesh buffer");
    return false;
  }

  // The flag is cleared only once a buffer is held, so a frame that found the pool empty leaves it
  // set and the next one tries again.
  gdc.gdcMeshDirty = false;
  const bool twoPasses = ch.frame.gdcTwoPass;
  GDCHeader header;
  GDCTable table;
  ch.drv.besProcDrv->EnableGDC(true, kMainScaler);
  ch.drv.besProcDrv->GetM3GDCParamters(&gdc.gdcCfg, &gdc.gdcMetaInfo, &header, &table, twoPasses ? 2 : 1);
  gdc.gdcMeshSize = MeshWrite(ch, header, table, gdc.gdcMeshBuf, GDC_PASS_0);
  gdc.gdcMeshSize2 = 0;
  if (twoPasses) {
    exchange(gdc.gdcMeshBuf2);
    // The header is shared by both passes, so its centre may change only after the first mesh is
    // written. The other fields stay the same.
    header.centreX = header.secondPassCentreX;
    gdc.gdcMeshSize2 = MeshWrite(ch, header, table, gdc.gdcMeshBuf2, GDC_PASS_1);
    StripsTell(ch);
  }
  // With two passes one mesh is of no use without the other, so if either fails both are dropped
  // and both sizes go back to 0.
  if (gdc.gdcMeshSize && (!twoPasses || gdc.gdcMeshSize2)) return true;

  ALGO_ERROR("failed to generate buffer for M3");
  gdc.gdcMeshBuf.Reset();
  gdc.gdcMeshBuf2.Reset();
  gdc.gdcMeshSize = gdc.gdcMeshSize2 = 0;
  return false;
}
