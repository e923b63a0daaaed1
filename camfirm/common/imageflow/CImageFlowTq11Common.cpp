// What the channels share, and the filters that each has for itself.

#include <cstdio>

#include "camfirm/IspEngine/Tq11/CIspEngineClientTq11.h"
#include "camfirm/bases/DefectRecords.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/imageflow/BufferShapes.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/common/imageflow/FlowAssert.h"
#include "camfirm/common/imageflow/FlowNames.h"
#include "camfirm/common/imageflow/FlowPins.h"
#include "camfirm/common/misc/Boards.h"
#include "camfirm/common/util/CMemoryDump.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDiscrete.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolStatic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/AlgoControl/CAlgoControlFEStat.h"
#include "camfirm/filters/Algorithm/3A/CAEVorte.h"
#include "camfirm/filters/Algorithm/3A/CAFVorte.h"
#include "camfirm/filters/Algorithm/3A/CAWBVorte.h"
#include "camfirm/filters/Algorithm/3A/CDepthHistProc.h"
#include "camfirm/filters/DPC/CDPCVorteTq9.h"
#include "camfirm/filters/FESTAT/CFEStatTq11.h"
#include "camfirm/filters/Flow/FlowOutputs.h"
#include "camfirm/filters/MotionCapture/CMotionCaptureBase.h"
#include "camfirm/filters/VisionProc/CVisionResizeTq11.h"
#include "camfirm/service/sMotionDataMeta.h"

namespace {

// Creates what all channels share and the filters that each channel needs, in two layers. Setup
// makes descrCommon, the motion routing, the common pools and one statistics filter per channel;
// TearDown removes them. Init and DeInit work on one channel and create or delete its filters
// between those two calls. Init depends on Setup, since it passes the statistics filter on to the
// algorithm control. Repeated calls do no work: a non-null descrCommon guards the first pair, the
// channel's initialised flag the second.
constexpr char kLogSource[] = "common/imageflow/CImageFlowTq11";

// Priorities relative to the flow's.
constexpr int kStatisticsOffset = -15;
// Offsets are added to priority_, so these filters keep their distance from the flow when its own
// priority changes.
constexpr int kVisionResizeOffset = 1;
constexpr int kToneCurveOffset = 11;
constexpr int kDefectOffset = 14;
constexpr int kShadingOffset = 79;
// Absolute priorities.
constexpr int kToneMappingPriority = 120;
constexpr int kNoTaskPriority = 255;

// The length of each motion pipe and the capacity of the input pool. The output pool is derived
// from it and gets 3 * 3 + 1 = 10 buffers.
constexpr std::uint32_t kMotionDepth = 3;
// Each pair of cameras may be busy and leave samples in its pipes, while the lens controller needs the next ones.
constexpr std::uint32_t kMotionBuffers = 3 * kMotionDepth + 1;
constexpr std::uint32_t kEngineClientManagers = 6;
// The distance between two channels' entries in the dump: channel 2 starts at word 2 * 32 = 64.
constexpr std::uint64_t kDumpWordsPerChannel = 32;

// Describes one entry of buffPools. NewPool turns it into a pool, and CommonPoolsCreate uses the
// same numbers for the shape of the shared memory, so that both agree.
struct sCommonPoolSpec {
  // Own pools have their memory from construction. Later pools have a fixed capacity but no memory
  // until a CPoolArea is allocated for them. Discrete pools are filled buffer by buffer through
  // CPoolBuffers.
  enum eMemory : std::uint8_t { Own, Later, Discrete };

  eCommonPool index;
  const char* assertion;
  const char* word;
  eMemory memory;
  std::uint8_t buffers;
  // Only Discrete pools read this; the static ones are built with a single block. For Discrete
  // pools, in turn, the size, alignment and stride below go unused.
  std::uint8_t blocks = 1;
  std::uint32_t bytes = 0;
  std::uint32_t alignment = 64;
  std::uint32_t stride = 0;
};

// Supplies two initialisers at once, the index and its assertion text, so the two can't drift
// apart.
#define COMMON_POOL(index) index, "buffPools[" #index "]"
// Where a stride is given, the size is a whole number of lines: 114688 / 448 = 256 for
// DownScaleRaw, 2945600 / 2240 = 1315 for IRPDE. Later entries without a size get their shape with
// the memory, as PDE does in AllocatePDEBuffers. The block counts of SBSLow and SBSHigh must match
// the planes that RequestMBNRBuffers appends, which are 2 for the low buffers and planes 1 to 4
// for the high ones.
constexpr sCommonPoolSpec kCommonPoolSpecs[] = {
    {COMMON_POOL(BUFFPOOL_THUMBNAIL), "FEPThumb", sCommonPoolSpec::Later, 48},
    {COMMON_POOL(BUFFPOOL_QL_META), "QLMeta", sCommonPoolSpec::Own, 12, 1, sizeof(sMetaData), 8},
    {COMMON_POOL(BUFFPOOL_HUEMAP), "HueMap", sCommonPoolSpec::Later, 48},
    {COMMON_POOL(BUFFPOOL_DPC_STAT), "VFlowDPCStat", sCommonPoolSpec::Own, 14, 1, sizeof(sDPCStatBuffer), 64},
    {COMMON_POOL(BUFFPOOL_RGBHIST), "rgbHist2Tone", sCommonPoolSpec::Own, 6, 1, 4096, 8},
    {COMMON_POOL(BUFFPOOL_STATIC_DPC), "staticDPC", sCommonPoolSpec::Own, 12, 1, 2400, 64},
    {COMMON_POOL(Tq11BUFFPOOL_VISSDET_KEY), "VFlowVisSDetKey", sCommonPoolSpec::Later, 12, 1, 16580, 64},
    {COMMON_POOL(Tq11BUFFPOOL_PDE), "VFlowPDE", sCommonPoolSpec::Later, 16},
    {COMMON_POOL(Tq11BUFFPOOL_PDE_INTERNAL), "PCEGMS", sCommonPoolSpec::Later, 1, 1, 64064, 64},
    {COMMON_POOL(Tq11BUFFPOOL_DOWNSCALE_RAW), "DownScaleRaw", sCommonPoolSpec::Later, 12, 1, 114688, 64, 448},
    {COMMON_POOL(Tq11BUFFPOOL_IR_PDE), "IRPDE", sCommonPoolSpec::Later, 3, 1, 2945600, 64, 2240},
    {COMMON_POOL(Tq11BUFFPOOL_HPP), "HPPGainGrid", sCommonPoolSpec::Own, 10, 1, 9600, 64, 1600},
    {COMMON_POOL(Tq11BUFFPOOL_ALGO_BUF), "algoBuf", sCommonPoolSpec::Own, 12, 1, sizeof(sFlowAlgDataBundle), 64},
    {COMMON_POOL(Tq11BUFFPOOL_SBS_LOW), "SBSLow", sCommonPoolSpec::Discrete, 3, 2},
    {COMMON_POOL(Tq11BUFFPOOL_SBS_HIGH), "SBSHigh", sCommonPoolSpec::Discrete, 3, 4},
    {COMMON_POOL(Tq11BUFFPOOL_CLRBE_TILE), "ClrBeTile", sCommonPoolSpec::Discrete, 3, 2},
    {COMMON_POOL(Tq11BUFFPOOL_AUXSCL_PYR_Y), "AuxsclPyrY", sCommonPoolSpec::Discrete, 5, 4},
    {COMMON_POOL(Tq11BUFFPOOL_AUXSCL_PYR_UV), "AuxsclPyrUV", sCommonPoolSpec::Discrete, 5, 4},
};
#undef COMMON_POOL

CBufferPool* NewPool(const sCommonPoolSpec& spec, CObject* flow) {
  const ChildName name(*flow, spec.word);
  const unsigned long size = spec.bytes, alignment = spec.alignment, stride = spec.stride;
  switch (spec.memory) {
    case sCommonPoolSpec::Own:
      return new CBufferPoolStatic(name, flow, spec.buffers, 1, &size, &alignment, &stride);
    case sCommonPoolSpec::Later:
      return new CBufferPoolStatic(name, flow, nullptr, 0, spec.buffers, 1, &size, &alignment, &stride);
    default:
      // No sizes yet: the shape comes with the buffers, when FamilyFill is called for a channel's
      // image size.
      return new CBufferPoolDiscrete(name, flow, spec.buffers, spec.blocks, nullptr, nullptr, nullptr);
  }
}

// Each buffer holds one sMotionDataMeta, in memory that the pool has from the start.
CBufferPool* NewMotionPool(const char* word, CObject* flow, std::uint32_t buffers) {
  const unsigned long size = sizeof(sMotionDataMeta), alignment = 8;
  return new CBufferPoolStatic(ChildName(*flow, std::uint64_t{0}, word), flow, buffers, 1, &size, &alignment, nullptr);
}

}  // namespace

int CImageFlowTq11::Setup() {
  TracePoint(KTRACE_EVENT_IMAGEFLOW_SETUPSTART);
  // The flow is already set up, so everything below exists and must not be created twice.
  if (descrCommon) return 0;
  descrCommon = new sCommon;
  FFW_ASSERT(descrCommon != 0);
  // Needs descrCommon, which holds the motion pools and pipes.
  MotionRoutingCreate();
  CommonPoolsCreate();
  TracePoint(KTRACE_EVENT_COMMON_BUF_POOL_CREATED);

  // These filters are made here because ChannelSetup reads their configuration and Init passes
  // them to CAlgoControlFEStat. They stay through DeInit and go only in TearDown.
  for (std::uint64_t ch = 0; ch < channels_; ++ch) {
    chDescrTq11[ch].hFEStat =
        new CFEStatTq11(ChildName(*this, "FEStat", ch), this, priority_ + kStatisticsOffset, kQueueDepth, ch);
    FFW_ASSERT(chDescrTq11[ch].hFEStat != 0);
  }
  TracePoint(KTRACE_EVENT_FESTAT_CREATED);
  return 0;
}

// Channels should be torn down and deinitialised before this, since both their common pool slots
// and their CAlgoControlFEStat refer to objects deleted here.
int CImageFlowTq11::TearDown() {
  if (!descrCommon) return 0;
  for (std::uint64_t channel = 0; channel < channels_; ++channel) Delete(chDescrTq11[channel].hFEStat);
  CommonPoolsDelete();
  MotionRoutingDelete();
  hLensController->TearDown();
  // Sets the member to null before the deletion starts. Other methods test it: FamiliesLeave
  // returns at once, and MotionCaputreInputInfoGet turns to the base class.
  delete std::exchange(descrCommon, nullptr);
  return 0;
}

// Samples enter through the input pool and pipe, which MotionCaputreInputInfoGet hands out. The
// motion filter reads that pipe, draws its output buffers from motionCapturePool and passes them
// on through one pipe per output pin.
void CImageFlowTq11::MotionRoutingCreate() {
  descrCommon->motionCapturePool = NewMotionPool("MotionOut", this, kMotionBuffers);
  FlowAssert(descrCommon->motionCapturePool, "descrCommon->motionCapturePool[CMOTIONCAPTURE_POOL_FRAME] != 0");
  descrCommon->motionCaptureInPool = NewMotionPool("MotionIn", this, kMotionDepth);
  FFW_ASSERT(descrCommon->motionCaptureInPool != 0);
  descrCommon->motionCaptureInPipe = new CPipe(ChildName(*this, "MotionIn"), this, kMotionDepth);
  FFW_ASSERT(descrCommon->motionCaptureInPipe != 0);
  hMotionCapture->BindInput(0, descrCommon->motionCaptureInPipe);
  hMotionCapture->BindBufferPool(CMOTIONCAPTURE_POOL_FRAME, descrCommon->motionCapturePool);

  // The pins fall into two groups. Those below kChannels are named MotionOut, the rest
  // Motion2LensController, and the remainder starts the numbering of the second group at 0 again,
  // so pin kChannels becomes Motion2LensController0.
  for (std::uint64_t pin = 0; pin < kMotionOutputs; ++pin) {
    char word[kNameBytes];
    std::snprintf(word, sizeof word, pin < kChannels ? "MotionOut%zu" : "Motion2LensController%zu", pin % kChannels);
    descrCommon->motionCaptureOutuPipe[pin] = new CPipe(ChildName(*this, word), this, kMotionDepth);
    FFW_ASSERT(descrCommon->motionCaptureOutuPipe[pin] != 0);
    hMotionCapture->BindOutput(pin, descrCommon->motionCaptureOutuPipe[pin]);
  }
}

// The pipes go first, since a pool waits for the buffers that lie in them.
void CImageFlowTq11::MotionRoutingDelete() {
  // Each filter lets go of its pool and pipes before these are deleted, or it would keep pointers
  // to freed objects.
  hMotionCapture->BindBufferPool(CMOTIONCAPTURE_POOL_FRAME, nullptr);
  hMotionCapture->BindInput(0, nullptr);
  // The capture filters can hold motion pipes as inputs, so they are unbound along with the motion
  // filter.
  for (std::uint64_t channel = 0; channel < channels_; ++channel)
    ICGet(channel)->BindInput(channel, 0, CIC_INPUT_MOTION, nullptr);
  for (std::uint64_t pin = 0; pin < kMotionOutputs; ++pin) {
    hMotionCapture->BindOutput(pin, nullptr);
    delete descrCommon->motionCaptureOutuPipe[pin];
  }
  // These pointers are not cleared, so nothing may read them between here and the deletion of
  // descrCommon in TearDown.
  delete descrCommon->motionCaptureInPipe;
  delete descrCommon->motionCapturePool;
  delete descrCommon->motionCaptureInPool;
}

// The flow keeps ownership of both, and they are valid until TearDown. Before Setup, or if either
// argument is null, the base class answers instead.
void CImageFlowTq11::MotionCaputreInputInfoGet(CBufferPool** pool, CPipe** pipe) {
  if (!descrCommon || !pool || !pipe) return CImageFlow::MotionCaputreInputInfoGet(pool, pipe);
  *pool = descrCommon->motionCaptureInPool;
  *pipe = descrCommon->motionCaptureInPipe;
}

// Creates each pool that doesn't exist yet and, for those listed in kShared, allocates the shared
// memory at once. The other Later pools, FEPThumb, HueMap and VFlowPDE, stay without memory until
// they are asked for.
void CImageFlowTq11::CommonPoolsCreate() {
  // The pools that lie in shared memory from the start.
  static constexpr struct {
    eCommonPool pool;
    // A pointer to member, since the table is constant while descrCommon is created at run time.
    CPoolArea sCommon::*area;
    sMemorySource source;
    const char* assertion;
  } kShared[] = {
      {Tq11BUFFPOOL_VISSDET_KEY,
       &sCommon::visSDetKeyBuffer,
       {SharedMemoryTag("VKEY")},
       "descrCommon->visSDetKeyBuffer"},
      {Tq11BUFFPOOL_PDE_INTERNAL,
       &sCommon::pdeGmsInternalBuffer,
       {SharedMemoryTag("GMSB")},
       "descrCommon->pdeGmsInternalBuffer"},
      {Tq11BUFFPOOL_DOWNSCALE_RAW,
       &sCommon::downScaleRawBuffer,
       {SharedMemoryTag("VRAW"), CACHE_MODE_PACKED},
       "descrCommon->downScaleRawBuffer"},
      {Tq11BUFFPOOL_IR_PDE, &sCommon::irBuffer, {SharedMemoryTag("IR")}, "descrCommon->irBuffer"},
  };
  const bool hasIRPool = ThisBoard().hasInfraredPool;
  for (const sCommonPoolSpec& spec : kCommonPoolSpecs) {
    CBufferPool*& pool = buffPools[spec.index];
    // On a board without the infrared pool its entry is left out, together with the area irBuffer.
    if (pool || (spec.index == Tq11BUFFPOOL_IR_PDE && !hasIRPool)) continue;
    pool = NewPool(spec, this);
    FlowAssert(pool, spec.assertion);
    for (const auto& shared : kShared) {
      if (shared.pool != spec.index) continue;
      const sBufferShape shape = sBufferShape::Single(spec.bytes, spec.alignment, spec.stride);
      // The count equals the pool's capacity, so DownScaleRaw gets memory for 12 buffers of 114688
      // bytes.
      FlowAssert((descrCommon->*shared.area).Allocate(pool, spec.buffers, shape, shared.source), shared.assertion);
    }
  }
}

// Memory goes first, areas and single buffers alike, because it was attached to the pools that the
// last loop deletes.
void CImageFlowTq11::CommonPoolsDelete() {
  sCommon& common = *descrCommon;
  for (CPoolArea* area : {&common.visSDetKeyBuffer, &common.pdeBuffer, &common.pdeGmsInternalBuffer,
                          &common.downScaleRawBuffer, &common.irBuffer, &common.thumbnailBuffer, &common.hueMapBuffer})
    area->Release();
  for (CPoolBuffers* buffers : {&common.mbnrLow, &common.mbnrHigh, &common.pyramidY, &common.pyramidUV, &common.tiles})
    buffers->Release();
  for (CBufferPool*& pool : buffPools) Delete(pool);
}

// Prepares one channel's filters. Setup must have run, as hFEStat is used below, and DeInit must
// follow before the filters can be created anew.
int CImageFlowTq11::Init(std::uint64_t ch) {
  if (chDescr[ch].initialised) {
    TracePoint(KTRACE_EVENT_IMAGEFLOW_INITED);
    return 0;
  }
  chDescrTq11[ch].dualStatistics = chDescrTq11[ch].dualFocus = false;
  chDescrTq11[ch].connection = FLOW_CONNECTION_NONE;

  const sCICSensorInfo& sensor = chDescr[ch].sensor;
  // The autofocus object is one for the flow and is only referred to here, so DeInit leaves it
  // alone.
  chDescr[ch].hAF = hAFDualPrime;
  // A sensor without focus needs no history and counts as 0, the same value that isIR below asks
  // for.
  const int focusHistory = sensor.hasFocus ? hAFDualPrime->AllocateAFHistoryBuffers(ch, 1, kApplyNow) : 0;

  chDescr[ch].hLSC = new CLSC2(ChildName(*this, "LSC2", ch), this, priority_ + kShadingOffset);
  FFW_ASSERT(chDescr[ch].hLSC != 0);
  chDescr[ch].hGammaCurve = new CToneCurve(ChildName(*this, "ToneCurve", ch), this, priority_ + kToneCurveOffset);
  FFW_ASSERT(chDescr[ch].hGammaCurve != 0);
  chDescr[ch].hDpc = new CDPCVorteTq9(ChildName(*this, "DPC", ch), this, priority_ + kDefectOffset, ch);
  FFW_ASSERT(chDescr[ch].hDpc != 0);
  chDescr[ch].hLTM = new CLTMTq11(ChildName(*this, "LTM", ch), this, kToneMappingPriority);
  FFW_ASSERT(chDescr[ch].hLTM != 0);

  // All three must hold: a result of 0 from the focus history, a sensor that is present, and the
  // infrared type. An infrared sensor whose history call returned something else is handled as an
  // ordinary one.
  const bool isIR = focusHistory == 0 && sensor.present && sensor.sensorType == kSensorTypeIR;
  chDescrTq11[ch].hVisionRes = new CVisionResizeTq11(ChildName(*this, "VisionRes", ch), this,
                                                     priority_ + kVisionResizeOffset, kChannels, ch, isIR);
  FFW_ASSERT(chDescrTq11[ch].hVisionRes != 0);
  TracePoint(KTRACE_EVENT_VISRES_CREATED);

  chDescrTq11[ch].hAlgoCtrlFEStat =
      new CAlgoControlFEStat(ChildName(*this, "AlgoCtrlFEStat", ch), this, kNoTaskPriority, 1, ch);
  FFW_ASSERT(chDescrTq11[ch].hAlgoCtrlFEStat != 0);
  TracePoint(KTRACE_EVENT_ALGOFESTAT_CREATED);
  chDescrTq11[ch].hAlgoCtrlFEStat->InitHandle(mpAlgoControl, nullptr, chDescrTq11[ch].hFEStat, ch, 0);

  {
    // SharedPoolsJoin and SharedPoolsLeave take the same mutex, so a client is never constructed
    // while the shared pools are being created or deleted.
    const CResourceLock lock(mutex);
    chDescrTq11[ch].pIspEngClient =
        new CIspEngineClientTq11(ChildName(*this, "IspEngClient", ch), this, kEngineClientManagers, true);
  }
  FFW_ASSERT(chDescrTq11[ch].pIspEngClient != 0);
  TracePoint(KTRACE_EVENT_ISPENGINECLIENT_CREATED);
  // Has to wait for the engine client, which is passed in. DeInit withdraws it again before the
  // client is deleted.
  mpAlgoControl->DownstreamInit(ch, mpVideoFlow, mpStillFlow, chDescrTq11[ch].pIspEngClient);
  mpAlgoControl->ToneMapperSet(ch, chDescr[ch].hLTM);
  TracePoint(KTRACE_EVENT_ALGO_DOWNSTREAMINIT);

  AddressesPublish(ch);
  // Set only after the filters exist and are connected, since DeInit relies on it to decide
  // whether there is anything to undo.
  chDescr[ch].initialised = true;
  TracePoint(KTRACE_EVENT_IMAGEFLOW_INITED);
  return 0;
}

// Lets the host find the channel's control loops in a memory dump.
void CImageFlowTq11::AddressesPublish(std::uint64_t channel) const {
  // Without a memory dump there is nowhere to write, and the call has no effect.
  if (!CMemoryDump::instance) return;
  std::uint32_t* word = CMemoryDump::instance->Words() + channel * kDumpWordsPerChannel;
  // The order of the kinds is the layout that a reader of the dump sees: AE, AF, AWB and FESTAT
  // take words 0 to 3 of the channel's 32. Only the low 32 bits of an address are kept, so
  // 0x123456780 is stored as 0x23456780.
  for (const eFilterKind kind : {FILTER_AE, FILTER_AF, FILTER_AWB, FILTER_FESTAT})
    *word++ = static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(FilterGet(channel, kind).Object()));
}

// Reverses Init, and returns 0 without any work for a channel that isn't initialised. The
// algorithm control is disconnected first, as it holds pointers to the client and the tone mapper
// that are deleted next.
int CImageFlowTq11::DeInit(std::uint64_t channel) {
  sChannel& entry = chDescr[channel];
  if (!entry.initialised) return 0;
  mpAlgoControl->DownstreamInit(channel, nullptr, nullptr, nullptr);  // its drivers write into the client's image
  mpAlgoControl->ToneMapperSet(channel, nullptr);
  Delete(chDescrTq11[channel].pIspEngClient);
  Delete(chDescrTq11[channel].hVisionRes);
  // Goes before hFEStat, which it was given in Init and which lives on until TearDown.
  Delete(chDescrTq11[channel].hAlgoCtrlFEStat);
  Delete(entry.hLTM);
  Delete(entry.hDpc);
  Delete(entry.hGammaCurve);
  Delete(entry.hLSC);
  // Init doesn't create this one, but it ends with the channel's other filters.
  Delete(entry.hDepthHist);
  entry.initialised = false;
  return 0;
}
