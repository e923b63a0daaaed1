// Creates and deletes the pipes and pools of a channel.

#include "camfirm/bases/KeypointRecords.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/common/imageflow/FlowAssert.h"
#include "camfirm/common/imageflow/FlowNames.h"
#include "camfirm/common/imageflow/FlowWiring.h"
#include "camfirm/common/misc/Platform.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDiscrete.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolStatic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/filters/IC/CImageCaptureTq11DualPrime.h"

namespace {

// Builds and takes down the pipes, pools and memory of one camera channel, and ties them to what
// the channels share. ChannelSetup allocates the channel's two tables, fills them from the
// constant tables below, enters the flow-wide pools and joins the three pools that live only while
// some channel is set up. ChannelTearDown goes through a fixed order: streaming stops, then the
// pipes go, then memory, pools and finally the tables. CImageFlowTq11::Setup has to run first,
// because it creates the common pools and the statistics filter whose configuration ChannelSetup
// reads.
constexpr char kLogSource[] = "common/imageflow/CImageFlowTq11";

constexpr std::uint64_t kBootArgFeatures = 16;
constexpr std::uint32_t kFeatureBlurMeasure = 0x10;
constexpr int kBlurMeasurePriority = 123;

// The slots that refer to flow-wide pools.
struct sCommonPoolUse {
  sFlowSlot slot;
  eCommonPool pool;
  // Enters the pool under FILTER_STILLFLOW as well, at the same index, if the flow has a still
  // flow.
  bool alsoStillFlow = false;
};
// These pools belong to buffPools and outlive the channel, so ChannelTearDown deletes none of
// them. Two slots can refer to one pool: Tq11BUFFPOOL_DOWNSCALE_RAW is entered for both
// FILTER_VIDEOFLOW and FILTER_VISRESIZE, which then work with the same buffers.
constexpr sCommonPoolUse kCommonPoolUses[] = {
    {{FILTER_QUORLITH, CQUORLITH_POOL_META}, BUFFPOOL_QL_META},
    {{FILTER_ALGOCONTROL, CALGOCONTROL_POOL_RGBHIST}, BUFFPOOL_RGBHIST},
    {{FILTER_ALGOCONTROL, CALGOCONTROL_POOL_STATIC_DPC}, BUFFPOOL_STATIC_DPC},
    {{FILTER_ALGOCONTROL, CALGOCONTROL_POOL_HPP}, Tq11BUFFPOOL_HPP},
    {{FILTER_VIDEOFLOW, VFLOWTq11_BUFFER_POOL_ALG_DATA}, Tq11BUFFPOOL_ALGO_BUF, true},
    {{FILTER_VIDEOFLOW, VFLOWTq11_BUFFER_POOL_DPC}, BUFFPOOL_DPC_STAT, true},
    {{FILTER_VIDEOFLOW, VFLOWTq11_BUFFER_POOL_VIS_IMAGE}, Tq11BUFFPOOL_PDE, true},
    {{FILTER_VIDEOFLOW, VFLOWTq11_BUFFER_POOL_VIS_RAW_RESIZE}, Tq11BUFFPOOL_DOWNSCALE_RAW},
    {{FILTER_VIDEOFLOW, VFLOWTq11_BUFFER_POOL_VIS_KEY_POINTS}, Tq11BUFFPOOL_VISSDET_KEY, true},
    {{FILTER_VIDEOFLOW, VFLOWTq11_BUFFER_POOL_RAW_PROC_LOCAL}, Tq11BUFFPOOL_IR_PDE, true},
    {{FILTER_VIDEOFLOW, VFLOWTq11_BUFFER_POOL_RSM}, Tq11BUFFPOOL_SBS_LOW, true},
    {{FILTER_VIDEOFLOW, VFLOWTq11_BUFFER_POOL_MSMBNR}, Tq11BUFFPOOL_SBS_HIGH, true},
    {{FILTER_VIDEOFLOW, VFLOWTq11_BUFFER_POOL_PYR_LUMA}, Tq11BUFFPOOL_AUXSCL_PYR_Y, true},
    {{FILTER_VIDEOFLOW, VFLOWTq11_BUFFER_POOL_PYR_CHROMA}, Tq11BUFFPOOL_AUXSCL_PYR_UV, true},
    {{FILTER_VIDEOFLOW, VFLOWTq11_BUFFER_POOL_CLR_BE}, Tq11BUFFPOOL_CLRBE_TILE, true},
    {{FILTER_PDEPROC, CPDEPROC_POOL_GMS_INTERNAL}, Tq11BUFFPOOL_PDE_INTERNAL},
    {{FILTER_VISRESIZE, CVisionResize::kPoolImage}, Tq11BUFFPOOL_DOWNSCALE_RAW},
};

using enum sPoolSpec::eName;
// The # operator takes its operands before macro expansion, so the assertion text keeps the slot's
// names as they are written in the table.
#define ASSERTED_POOL(kind, index) "chEntry->pool[" #kind "][" #index "] != 0"
// ChannelTearDown walks the same table to delete these pools. An entry with a size of 0 gets its
// buffers from a later request, as from AllocateBufForSifr for the thumbnails and hue maps. CTFRef
// must hold at least 2 buffers, since CTFBufferMalloc fills it to its capacity and returns the
// buffer at index 1.
constexpr sPoolSpec kChannelPools[] = {
    {"StillLocalRaw",
     {FILTER_IC, CIC_POOL_STILL_LOCAL_RAW},
     OwnerWord,
     FILTER_IC,
     6,
     0,
     64,
     nullptr,
     0,
     sPoolSpec::Discrete},
    {"FEPThumb", {FILTER_IC, CIC_POOL_THUMBNAIL}, OwnerWord, FILTER_IC, 16, 0, 64},
    {"HueMap", {FILTER_QUORLITH, CQUORLITH_POOL_HUE_MAP}, OwnerWord, FILTER_QUORLITH, 16, 0, 64},
    {"keyPool",
     {FILTER_KEY, CKEYPOINT_POOL_0},
     OwnerChannelWord,
     FILTER_KEY,
     kChannelDepth,
     sizeof(sKeypointThresholds),
     64,
     ASSERTED_POOL(FILTER_KEY, CKEYPOINT_POOL_0)},
    {"VFlowhithStat",
     {FILTER_VIDEOFLOW, VFLOWTq11_BUFFER_POOL_HITH},
     OwnerChannelWord,
     FILTER_VIDEOFLOW,
     10,
     0,
     64,
     ASSERTED_POOL(FILTER_VIDEOFLOW, VFLOWTq11_BUFFER_POOL_HITH)},
    {"CTFRef",
     {FILTER_VIDEOFLOW, VFLOWTq11_BUFFER_POOL_CTF},
     OwnerChannelWord,
     FILTER_VIDEOFLOW,
     2,
     0,
     64,
     ASSERTED_POOL(FILTER_VIDEOFLOW, VFLOWTq11_BUFFER_POOL_CTF),
     0,
     sPoolSpec::Discrete},
    {"SFlowhithStat",
     {FILTER_STILLFLOW, VFLOWTq11_BUFFER_POOL_HITH},
     OwnerChannelWord,
     FILTER_VIDEOFLOW,
     10,
     0,
     64,
     ASSERTED_POOL(FILTER_STILLFLOW, VFLOWTq11_BUFFER_POOL_HITH)},
    {"VUK",
     {FILTER_PDEPROC, CPDEPROC_POOL_VUK},
     OwnerChannelWord,
     FILTER_PDEPROC,
     kChannelDepth,
     32768,
     64,
     ASSERTED_POOL(FILTER_PDEPROC, CPDEPROC_POOL_VUK),
     256},
};
// Kept apart from kChannelPools because its alignment is known only at run time: ChannelSetup
// copies this entry and puts the statistics filter's alignment in place of the 0.
constexpr sPoolSpec kStatisticsPool = {"FEStatsAll",
                                       {FILTER_FESTAT, CFESTAT_POOL_STATS},
                                       OwnerChannelWord,
                                       FILTER_FESTAT,
                                       10,
                                       0,
                                       0,
                                       ASSERTED_POOL(FILTER_FESTAT, CFESTAT_POOL_STATS)};
#undef ASSERTED_POOL

// Gives the pool a capacity of one-block buffers, but no memory and a size of 0. The memory
// follows on demand, as when AllocateFDMapPool allocates an area for fdMapPool.
CBufferPool* NewEmptyPool(const char* name, CObject* parent, std::uint64_t buffers, unsigned long alignment) {
  const unsigned long size = 0;
  return new CBufferPoolStatic(name, parent, nullptr, 0, buffers, 1, &size, &alignment, nullptr);
}

}  // namespace

// Expects a channel that isn't set up, as it allocates new tables without a look at old ones.
// Results are gathered with |=, so a pool that fails doesn't keep the next ones from being
// created, and the return value is nonzero if any of them failed. Nothing is undone then: the
// channel is already counted in channelSetupCnt, and only ChannelTearDown balances that.
int CImageFlowTq11::ChannelSetup(std::uint64_t channel, std::uint32_t depth) {
  sChannel* chEntry = &chDescr[channel];
  chEntry->pipe = static_cast<sPipeTable*>(_ffwCalloc(1, sizeof(sPipeTable)));
  FFW_ASSERT(chEntry->pipe != 0);
  chEntry->pool = static_cast<sPoolTable*>(_ffwCalloc(1, sizeof(sPoolTable)));
  FFW_ASSERT(chEntry->pool != 0);

  int result = ChannelSetupCommon(channel, depth, false);
  BlurMeasureCreate(channel);
  PipesCreate(channel, kTq11Pipes);
  for (const sPoolSpec& pool : kChannelPools)
    if (pool.slot.kind != FILTER_STILLFLOW || mpStillFlow) result |= PoolCreate(channel, pool);
  CommonPoolsEnter(channel);

  // The filter comes from Setup, not from Init, so its configuration can be read here whether or
  // not the channel is initialised.
  sCFEStatConfig statistics{};
  result |= chDescrTq11[channel].hFEStat->ConfigGet(&statistics);
  sPoolSpec statisticsPool = kStatisticsPool;
  statisticsPool.alignment = statistics.alignment;
  result |= PoolCreate(channel, statisticsPool);

  mpAlgoControl->distDrv = hICDualPrime->DistortionDriverGet();
  SharedPoolsJoin(channel);
  return result;
}

// Takes both the feature bit and a sensor with focus. Only the one bit counts: a feature word of
// 0x30 passes the mask, 0x0F doesn't.
void CImageFlowTq11::BlurMeasureCreate(std::uint64_t channel) {
  if (!(BootArgOrZero(kBootArgFeatures) & kFeatureBlurMeasure) || !chDescr[channel].sensor.hasFocus) return;
  CLogger::Print("CH%zu: ENABLING BLURM FILTER!\n", channel);
  sChannelTq11* chEntryVorte = &chDescrTq11[channel];
  chEntryVorte->hBlurM = new CBlurM(ChildName(*this, "BlurM", channel), this, kBlurMeasurePriority, channel);
  FFW_ASSERT(chEntryVorte->hBlurM != 0);
}

// Stores pointers to pools that Setup has created; the channel gains no ownership.
void CImageFlowTq11::CommonPoolsEnter(std::uint64_t channel) {
  for (const sCommonPoolUse& use : kCommonPoolUses) {
    PoolEnter(channel, use.slot, buffPools[use.pool]);
    if (use.alsoStillFlow && mpStillFlow) PoolEnter(channel, {FILTER_STILLFLOW, use.slot.index}, buffPools[use.pool]);
  }
}

// The first channel to be set up creates these pools, and the last one to be torn down deletes them.
void CImageFlowTq11::SharedPoolsJoin(std::uint64_t channel) {
  // Held until the slots are entered, so that a second channel can't see a count above 0 while the
  // first is still creating the pools.
  const CResourceLock lock(mutex);
  if (channelSetupCnt++ == 0) {
    icFPCBufferPool = NewEmptyPool("FPCCommonPool", this, kFocusPixelBuffers, rawAlignment);
    FFW_ASSERT(icFPCBufferPool != 0);
    icAFEBufferPool = NewEmptyPool("AFECommonPool", this, kFocusPixelBuffers, rawAlignment);
    FFW_ASSERT(icAFEBufferPool != 0);
    // Named after whichever channel came first, though all channels that are set up share it.
    fdMapPool = NewEmptyPool(ChildName(*this, "FDMapPool", channel), this, kFDMaps, fdAlignment);
    FlowAssert(fdMapPool, "chEntry->pool[FILTER_VIDEOFLOW][VFLOWTq11_BUFFER_POOL_FDMAP] != 0");
  }
  PoolEnter(channel, {FILTER_VIDEOFLOW, VFLOWTq11_BUFFER_POOL_FPC}, icFPCBufferPool);
  PoolEnter(channel, {FILTER_VIDEOFLOW, VFLOWTq11_BUFFER_POOL_AFE}, icAFEBufferPool);
  PoolEnter(channel, {FILTER_VIDEOFLOW, VFLOWTq11_BUFFER_POOL_FD}, fdMapPool);
}

void CImageFlowTq11::SharedPoolsLeave() {
  const CResourceLock lock(mutex);
  // Must match one SharedPoolsJoin. With two channels set up, the first to leave takes the count
  // from 2 to 1 and returns; the second takes it to 0 and deletes the pools.
  if (--channelSetupCnt != 0) return;
  // The areas are released while the pools that they serve still exist.
  for (CPoolArea* memory : {&pFDMapMem, &icAFEBufferMem, &icFPCBufferMem}) memory->Release();
  Delete(fdMapPool);
  Delete(icAFEBufferPool);
  Delete(icFPCBufferPool);
}

int CImageFlowTq11::ChannelTearDown(std::uint64_t channel) {
  sChannel& entry = chDescr[channel];
  // A null pipe table marks a channel that isn't set up, so a repeated call does nothing and
  // returns 0.
  if (!entry.pipe) return 0;
  ChannelStop(channel);
  if (entry.generalProcess) GeneralProcessStop(channel);
  ChannelsStop(channel, {FILTER_QUORLITH});
  FDDisable(channel, ~0u);

  // The pipes go first, since a pool waits for the buffers that lie in them.
  Delete(chDescrTq11[channel].hBlurM);
  PipesDelete(channel);
  ChannelMemoryRelease(channel);
  for (const sPoolSpec& pool : kChannelPools) PoolDelete(channel, pool.slot);
  PoolDelete(channel, kStatisticsPool.slot);
  SharedPoolsLeave();
  ChannelTearDownCommon(channel);

  // The tables go last, as the steps above find pipes and pools through them. Clearing both
  // pointers is what lets the check at the top recognise the channel as torn down.
  _ffwFree(entry.pipe);
  _ffwFree(entry.pool);
  entry.pipe = nullptr;
  entry.pool = nullptr;
  return 0;
}

// Includes what the channel has asked for without ever streaming, and what was in use when it stopped.
void CImageFlowTq11::ChannelMemoryRelease(std::uint64_t channel) {
  sChannelTq11& entry = chDescrTq11[channel];
  // This frees only what is idle, so Release follows for the channel's own raw buffers. The common
  // ones get no such second step, as other channels may still stream from them.
  ImageCaptureLocalRawOutDisable(channel);
  entry.icRawBufferOut.Release();
  entry.icStillRawBufferOut.Release();
  HITHBufferFree(channel);
  StatsBufferFree(channel);
  // With dual statistics the partner's buffers are freed here too, unless the partner itself is
  // streaming.
  if (entry.dualStatistics && !chDescr[OtherChannel(channel)].streaming) StatsBufferFree(OtherChannel(channel));
  ImageCaptureNonImageDisable(channel);
  FPCBufferFree(channel);
  AFEBufferFree(channel);
  CTFBufferFree(channel);
  entry.thumbnailBuffer.Release();
  entry.hueMapBuffer.Release();
  // Takes a mask, not an index: channel 2 becomes 1 << 2 = 4. A family whose user mask drops to 0
  // then gives up its idle buffers.
  FamiliesLeave(std::uint64_t{1} << channel);
}
