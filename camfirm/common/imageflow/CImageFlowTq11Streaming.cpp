// Starts and stops a channel, with the memory that lasts as long as it streams.

#include <algorithm>
#include <cstring>

#include "camfirm/bases/CImageSensor.h"
#include "camfirm/bases/MultiCamSession.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/imageflow/BufferShapes.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/common/imageflow/FlowPins.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/AlgoControl/AlgoControlProxies.h"
#include "camfirm/filters/AlgoControl/CAlgoControlFEStat.h"
#include "camfirm/filters/Algorithm/3A/CAEVorte.h"
#include "camfirm/filters/Algorithm/3A/CAFVorte.h"
#include "camfirm/filters/Algorithm/3A/CAWBVorte.h"
#include "camfirm/filters/DPC/CDPCVorte.h"
#include "camfirm/filters/IC/CImageCaptureTq11DualFront.h"
#include "camfirm/filters/IC/CImageCaptureTq11DualPrime.h"
#include "camfirm/protocol/CameraChannels.h"
#include "camfirm/service/CProcWindowService.h"
#include "camfirm/service/CROIService.h"

namespace {

constexpr char kLogSource[] = "common/imageflow/CImageFlowTq11";

constexpr std::uint64_t kAlignment = 64;
constexpr float kFramesToStop = 4;

// FLOW_STREAMING_BACK_END overrides whatever the caller requests. In the other flow modes only
// STREAMING_OTF is replaced, and every other request passes through.
eStreamingMode CaptureMode(eImageFlowStreamingMode flowMode, eStreamingMode requested) {
  if (flowMode == FLOW_STREAMING_BACK_END) return STREAMING_SIF_DMA;
  return requested == STREAMING_OTF ? STREAMING_DMA_OTF : requested;
}

// Without a sensor the answer is 0, so the maximum in ChannelStop falls back to kStopTicks. A
// frame time of 20000 gives 20000 / 1000 * 4 = 80 ticks.
int FramesToStopTicks(const CImageSensor* sensor) {
  return sensor ? Saturate<int>(sensor->FrameTimeGet() / 1000 * kFramesToStop) : 0;
}

// The back end has two statistics streams. The channels of a pair use different ones.
std::uint32_t StatisticsStream(std::uint64_t channel) {
  // StatAlgoControlEnable forms the channel's unused stream as 1 - stream, which works only while
  // the answer is 0 or 1. Every channel not named here gets 1.
  return channel == kWideChannel || channel == CIMAGEFLOW_FCAM_IR ? 0 : 1;
}

// Both ChannelStart and GeneralProcessStart come here, so a channel that already runs must pass
// through untouched. The wide sensor's handle is fetched before the start, whichever channel is
// meant.
void AlgoControlStart(CAlgoControl& algoControl, const CImageCaptureTq11DualPrime& rearCameras, std::uint64_t channel) {
  if (algoControl.IsChannelStarted(channel)) return;
  rearCameras.GetSensorHandles(&algoControl.wideSensor, nullptr);
  algoControl.ChannelStart(channel);
}

}  // namespace

// The bank modes are set at once, but the stored mode takes effect later: ChannelResume derives
// the capture mode from it, and ChannelStart the source of the statistics. Only the last setting's
// result is returned, from the capture for FLOW_STREAMING_SINGLE and from the statistics for the
// other modes.
int CImageFlowTq11::StreamingModeSet(std::uint64_t channel, eImageFlowStreamingMode mode, bool dual,
                                     bool statsFromAlgoControl) {
  chDescr[channel].streamingMode = mode;
  chDescr[channel].statsFromAlgoControl = statsFromAlgoControl;

  const auto statisticsSet = [&](eBankOpMode banks) {
    const int result = FEStatGet(channel)->RegisterBankOpModeSet(banks);
    return dual ? FEStatGet(OtherChannel(channel))->RegisterBankOpModeSet(banks) : result;
  };
  if (mode == FLOW_STREAMING_SINGLE) {
    hQuorlith->RegisterBankOpModeSet(channel, BANK_OP_SINGLE);
    statisticsSet(BANK_OP_SINGLE);
    return ICGet(channel)->RegisterBankOpModeSet(channel, BANK_OP_SINGLE);
  }
  hQuorlith->RegisterBankOpModeSet(channel, BANK_OP_ALTERNATE);
  ICGet(channel)->RegisterBankOpModeSet(channel, BANK_OP_ALTERNATE);
  // FLOW_STREAMING_DUAL alternates the banks of the history and the capture but keeps single banks
  // for the statistics; the remaining modes alternate all three.
  return statisticsSet(mode == FLOW_STREAMING_DUAL ? BANK_OP_SINGLE : BANK_OP_ALTERNATE);
}

// Moves the measuring between the statistics filter and algorithm control: the proxy gets one of
// them and null for the other. The second stream is always switched off, so a channel on stream 0
// disables 1 - 0 = 1.
int CImageFlowTq11::StatAlgoControlEnable(std::uint64_t channel, bool enable) {
  const std::uint32_t stream = StatisticsStream(channel);
  AlgoControlFEStatGet(channel)->InitHandle(enable ? mpAlgoControl : nullptr, nullptr,
                                            enable ? nullptr : FEStatGet(channel), channel, stream);
  mpAlgoControl->StatEnable(channel, stream, enable);
  return mpAlgoControl->StatEnable(channel, 1 - stream, false);
}

// Filters start in the order of the list, so each caller fixes the order by how it writes the
// list. Null handles are skipped, so a list may name a filter for which FilterGet gives none.
void CImageFlowTq11::ChannelsStart(std::uint64_t channel, std::initializer_list<eFilterKind> filters) {
  for (const eFilterKind kind : filters) {
    const sFilter filter = FilterGet(channel, kind);
    if (filter.multi) filter.multi->ChannelStart(channel);
    if (filter.single) filter.single->Start();
    if (filter.sink) filter.sink->ChannelStart(channel);
  }
}

void CImageFlowTq11::ChannelsStop(std::uint64_t channel, std::initializer_list<eFilterKind> filters) {
  for (const eFilterKind kind : filters) {
    const sFilter filter = FilterGet(channel, kind);
    if (filter.multi) filter.multi->ChannelStop(channel, kStopTicks);
    if (filter.single) filter.single->Stop();
    if (filter.sink) filter.sink->ChannelStop(channel);
  }
}

// The readers of the sensor's frames start before it does. General processing may have started some of them, but not
// all, and an earlier stop may have ended some again. To start one that runs changes nothing.
int CImageFlowTq11::ChannelStart(std::uint64_t channel, eStreamingMode mode) {
  sChannel& entry = chDescr[channel];
  // All memory is obtained before any filter starts, so a failure has only memory to undo,
  // including what a partly successful allocation got.
  if (!StreamMemoryAllocate(channel)) {
    if (LogsErrors()) FFW_ERROR("%s: ch[%zu] has no memory for its statistics", Name(), channel);
    StreamMemoryFree(channel);
    return kFailed;
  }
  // Starting a channel that already streams must not count it twice, because ChannelStop takes off
  // only one.
  if (!entry.streaming) ++startedCnt;
  if (CROIService::instance) CROIService::instance->ResetROIByChannel(channel);
  ChannelsStart(channel, {FILTER_SINK});

  TracePoint(KTRACE_EVENT_CH_FESTAT_START);
  ImageCaptureNonImageEnable(channel);
  StatisticsStart(channel);
  TracePoint(KTRACE_EVENT_CH_FESTAT_STARTED);

  ChannelsStart(channel,
                {FILTER_VISRESIZE, FILTER_BLURM, FILTER_DPC, FILTER_TONECURVE, FILTER_QUORLITH, FILTER_PDEPROC,
                 FILTER_FDDCN, FILTER_ADDCN, FILTER_VIO, FILTER_USERAGENT, FILTER_BEFDPROC, FILTER_FOD, FILTER_KEY});

  TracePoint(KTRACE_EVENT_CH_AlgoCtrl_START);
  AlgoControlStart(*mpAlgoControl, *hICDualPrime, channel);
  ChannelsStart(channel, {FILTER_VIDEOFLOW, FILTER_STILLFLOW});
  TracePoint(KTRACE_EVENT_CH_AlogCtrl_STARTED);
  ChannelsStart(channel, {FILTER_LSC, FILTER_PDAF});

  TracePoint(KTRACE_EVENT_CH_IC_START);
  const int result = ChannelResume(channel, mode);
  // Chooses who measures before the capture starts; StatisticsMemoryGrow has sized the buffers for
  // either choice.
  StatAlgoControlEnable(channel, entry.streamingMode == FLOW_STREAMING_BACK_END || entry.statsFromAlgoControl);
  entry.hIC->StreamingStart(channel);
  entry.hIC->PostStreamingStart(channel);
  entry.streaming = true;
  TracePoint(KTRACE_EVENT_CH_STARTED);
  return result;
}

// Only the capture goes to standby. The filters run on, the memory stays and the channel still
// counts as streaming, so ChannelResume has no more to do than set the mode.
int CImageFlowTq11::ChannelPause(std::uint64_t channel) {
  chDescrTq11[channel].rests = true;
  return ICGet(channel)->StreamingModeSet(channel, STREAMING_STANDBY, kApplyNow);
}

int CImageFlowTq11::ChannelResume(std::uint64_t channel, eStreamingMode mode) {
  const sChannel& entry = chDescr[channel];
  chDescrTq11[channel].rests = false;
  return entry.hIC->StreamingModeSet(channel, CaptureMode(entry.streamingMode, mode), kApplyNow);
}

// The chain ends at the first failure and keeps what it got so far; ChannelStart then calls
// StreamMemoryFree. With dual statistics the partner's buffers are needed too, even if that
// channel doesn't stream.
bool CImageFlowTq11::StreamMemoryAllocate(std::uint64_t channel) {
  const bool dual = chDescrTq11[channel].dualStatistics;
  return FPCBufferMalloc(channel) == 0 && AFEBufferMalloc(channel) == 0 && StatisticsMemoryGrow(channel) &&
         (!dual || StatisticsMemoryGrow(OtherChannel(channel))) && HITHBufferMalloc(channel) == 0;
}

// Runs after a stop and after a failed allocation, so each release has to cope with memory that
// was never obtained. The partner's statistics buffers go only if that channel doesn't stream on
// its own.
void CImageFlowTq11::StreamMemoryFree(std::uint64_t channel) {
  HITHBufferFree(channel);
  StatsBufferFree(channel);
  const std::uint64_t other = OtherChannel(channel);
  if (chDescrTq11[channel].dualStatistics && !chDescr[other].streaming) StatsBufferFree(other);
  FPCBufferFree(channel);
  AFEBufferFree(channel);
}

// Focus starts ahead of the statistics it reads. The partner's focus needs both flags: without
// dualStatistics, dualFocus has no effect here.
void CImageFlowTq11::StatisticsStart(std::uint64_t channel) {
  ChannelsStart(channel, {FILTER_AF, FILTER_FESTAT});
  if (!chDescrTq11[channel].dualStatistics) return;
  const std::uint64_t other = OtherChannel(channel);
  ChannelsStart(other, {FILTER_FESTAT});
  if (chDescrTq11[channel].dualFocus) hAFDualPrime->ChannelStart(other);
}

// The order is capture, control loops, processing, memory: frames cease first, and buffers go only
// after the filters that use them were stopped. The generalProcess flag is kept, because that work
// may outlast the stream.
int CImageFlowTq11::ChannelStop(std::uint64_t channel) {
  sChannel& entry = chDescr[channel];
  if (!entry.streaming && !entry.generalProcess) return 0;
  if (entry.streaming) {
    --startedCnt;
    // Allows at least kStopTicks, and more if four frames of the sensor take longer, as they may
    // at a low frame rate.
    entry.hIC->CaptureStop(channel, std::max(kStopTicks, FramesToStopTicks(entry.hIC->ImageSensorGet())));
  }
  mpAlgoControl->FDSuspend(true);
  ControlLoopsStop(channel);
  ProcessingStop(channel);

  StreamMemoryFree(channel);
  ImageCaptureNonImageDisable(channel);

  // Undoes a switch to algorithm control. The next start asks this proxy for the buffer size
  // before it chooses a source again.
  AlgoControlFEStatGet(channel)->InitHandle(mpAlgoControl, nullptr, FEStatGet(channel), channel, 0);
  mpAlgoControl->FDSuspend(false);
  entry.streaming = false;
  if (CProcWindowService::instance) CProcWindowService::instance->FlushData(static_cast<std::uint8_t>(channel));
  FamiliesLeave(std::uint64_t{1} << channel);
  ReleaseBufForSifr(channel);
  return 0;
}

// The loops stop before the statistics filters that feed them. LTM is torn down only after its
// channel was stopped.
void CImageFlowTq11::ControlLoopsStop(std::uint64_t channel) {
  ChannelsStop(channel, {FILTER_PDAF, FILTER_LSC, FILTER_AE, FILTER_AWB, FILTER_AF, FILTER_FOD, FILTER_TONECURVE,
                         FILTER_DPC, FILTER_LTM});
  LTMGet(channel)->DeInit();
  ChannelsStop(channel, {FILTER_FESTAT});
  if (chDescrTq11[channel].dualStatistics) {
    ChannelsStop(OtherChannel(channel), {FILTER_FESTAT});
    if (chDescrTq11[channel].dualFocus) hAFDualPrime->ChannelStop(OtherChannel(channel), kForEver);
  }
  ChannelsStop(channel, {FILTER_VISRESIZE, FILTER_BLURM});
}

// What general processing needs keeps running, and so does the keypoint filter. Depth processing isn't part of
// that: its engine would stay powered, and the session's end would take what the host has set for the next stream.
void CImageFlowTq11::ProcessingStop(std::uint64_t channel) {
  const bool generalProcess = chDescr[channel].generalProcess;
  hQuorlith->FlushCapturedFrames(channel);
  // A history that goes on can't be emptied by stopping it, so its sync frames are flushed and its
  // internal buffers released by command.
  if (generalProcess) {
    hQuorlith->FlushMasterSlaveSyncFrames(channel);
    hQuorlith->CmdReleaseInternalBuffers(channel);
  } else {
    ChannelsStop(channel, {FILTER_QUORLITH});
  }
  ChannelsStop(channel, {FILTER_ALGOCONTROL, FILTER_VIDEOFLOW, FILTER_STILLFLOW, FILTER_FDDCN, FILTER_ADDCN,
                         FILTER_BEFDPROC, FILTER_PDEPROC});
  if (!generalProcess) ChannelsStop(channel, {FILTER_VIO, FILTER_USERAGENT, FILTER_SINK});
}

// A stop ends algorithm control and the flows also if the channel goes on with general processing.
int CImageFlowTq11::GeneralProcessStart(std::uint64_t channel) {
  sChannel& entry = chDescr[channel];
  // A streaming channel already has these filters running, and so has general processing while
  // algorithm control is up. After a ChannelStop that control is down, so the second test fails
  // and the filters are started again.
  if (!entry.streaming && !(entry.generalProcess && mpAlgoControl->IsChannelStarted(channel))) {
    ChannelsStart(channel, {FILTER_SINK});
    AlgoControlStart(*mpAlgoControl, *hICDualPrime, channel);
    ChannelsStart(channel, {FILTER_VIDEOFLOW, FILTER_STILLFLOW, FILTER_KEY, FILTER_FDDCN, FILTER_ADDCN, FILTER_QUORLITH,
                            FILTER_USERAGENT});
  }
  entry.generalProcess = true;
  return 0;
}

// The frame history goes on. If it stopped, it would forget the depth and the group that the host has set for the next
// stream.
int CImageFlowTq11::GeneralProcessStop(std::uint64_t channel) {
  sChannel& entry = chDescr[channel];
  // While the channel streams only the flag changes; with it cleared, the later ChannelStop also
  // ends the filters it would have spared.
  if (entry.generalProcess && !entry.streaming) ChannelsStop(channel, {FILTER_USERAGENT, FILTER_KEY, FILTER_SINK});
  entry.generalProcess = false;
  return 0;
}

// Stops what general processing leaves running when it ends.
void CImageFlowTq11::BackEndChannelStop(std::uint64_t channel) {
  // The flows start right after algorithm control, so its state tells whether they run too.
  if (mpAlgoControl && mpAlgoControl->IsChannelStarted(channel))
    ChannelsStop(channel, {FILTER_ALGOCONTROL, FILTER_VIDEOFLOW, FILTER_STILLFLOW, FILTER_FDDCN, FILTER_ADDCN});
}

int CImageFlowTq11::MultiCamSesionStatusGet(sCIspCmdMultiCamSessionStatus* status) {
  *status = {};
  // Both captures get the same struct, so the clearing must stay ahead of the first call. Only the
  // second call's result is returned.
  hICDualPrime->CmdSessionStatusGet(status);
  return hICDualFront->CmdSessionStatusGet(status);
}

std::uint64_t CImageFlowTq11::PreviewOutputStrideGet(std::uint64_t channel, ePreviewScaler scaler) const {
  static constexpr std::uint8_t kPools[] = {VFLOWTq11_BUFFER_POOL_BES0, VFLOWTq11_BUFFER_POOL_BES1,
                                            VFLOWTq11_BUFFER_POOL_CLR};
  // The scaler is the index into kPools: 1 picks BES1, while 3 or more finds no pool and gives
  // stride 0.
  const CBufferPool* pool = scaler < std::size(kPools) ? PoolGet(channel, {FILTER_VIDEOFLOW, kPools[scaler]}) : nullptr;
  return pool ? pool->BlockStride(0) : 0;
}

std::uint64_t CImageFlowTq11::AuxSclPYRYOutputStrideGet(std::uint32_t level) const {
  const CBufferPool* pool = buffPools[Tq11BUFFPOOL_AUXSCL_PYR_Y];
  return pool && level < pool->Blocks() ? pool->BlockStride(level) : 0;
}

bool CImageFlowTq11::ChannelStreams(std::uint64_t channel) const { return chDescr[channel].streaming; }

// Leaves out the channel itself because it still counts as streaming while its own stop frees the
// memory.
bool CImageFlowTq11::OtherChannelStreams(std::uint64_t channel) const {
  for (std::uint64_t other = 0; other < channels_; ++other)
    if (other != channel && chDescr[other].streaming) return true;
  return false;
}

// One of the two kinds of focus-pixel data.
struct CImageFlowTq11::sFocusPixelMemory {
  std::uint32_t sCICConfigurationGet::*bytes;
  std::uint32_t tag;
};

// The first channel that has focus pixels allocates the memory, large enough for any camera's first configuration.
int CImageFlowTq11::FocusPixelMemoryAllocate(std::uint64_t channel, const sFocusPixelMemory& kind, CPoolArea& memory,
                                             CBufferPool* pool) {
  const auto bytesOf = [&](std::uint64_t camera, std::uint32_t configuration) {
    sCICConfigurationGet answer;
    ICGet(camera)->ConfigurationGet(camera, configuration, &answer, CONTEXT_NONE);
    return answer.*kind.bytes;
  };
  if (memory.Exists()) return 0;
  std::uint32_t current = 0;
  ICGet(channel)->ConfigurationCurrentGet(channel, &current);
  // A channel without focus pixels succeeds with no memory and leaves the allocation to a later
  // one.
  if (bytesOf(channel, current) == 0) return 0;

  std::uint32_t bytes = 0;
  // Sized by configuration 0 of every camera, not by the current one, because channels that start
  // later share this memory. Sizes of 4096, 0 and 8192 give 8192.
  for (std::uint64_t camera = 0; camera < channels_; ++camera) bytes = std::max(bytes, bytesOf(camera, 0));
  return memory.Allocate(pool, kFocusPixelBuffers, sBufferShape::Single(bytes, kAlignment), {kind.tag}) ? 0 : kFailed;
}

// The corrector writes the phase pixels of its whole input, whatever limits the extraction has.
int CImageFlowTq11::FPCBufferMalloc(std::uint64_t channel) {
  constexpr sFocusPixelMemory kFPC = {&sCICConfigurationGet::alternativeFpcBytes, SharedMemoryTag("FPC")};
  return FocusPixelMemoryAllocate(channel, kFPC, icFPCBufferMem, icFPCBufferPool);
}

int CImageFlowTq11::AFEBufferMalloc(std::uint64_t channel) {
  constexpr sFocusPixelMemory kAFE = {&sCICConfigurationGet::afeBytes, SharedMemoryTag("AFE")};
  return FocusPixelMemoryAllocate(channel, kAFE, icAFEBufferMem, icAFEBufferPool);
}

// The memory is shared, so it stays until no other channel streams.
int CImageFlowTq11::FPCBufferFree(std::uint64_t channel) {
  if (!OtherChannelStreams(channel)) icFPCBufferMem.Release();
  return 0;
}

int CImageFlowTq11::AFEBufferFree(std::uint64_t channel) {
  if (!OtherChannelStreams(channel)) icAFEBufferMem.Release();
  return 0;
}

int CImageFlowTq11::HITHBufferMalloc(std::uint64_t channel) {
  sChannelTq11& entry = chDescrTq11[channel];
  std::uint32_t bytes = 0;
  hNoiClrProc->HITHBufferSizeGet(channel, &bytes);
  const sBufferShape shape = sBufferShape::Single(bytes, kAlignment);
  CBufferPool* video = PoolGet(channel, {FILTER_VIDEOFLOW, VFLOWTq11_BUFFER_POOL_HITH});
  CBufferPool* still = PoolGet(channel, {FILTER_STILLFLOW, VFLOWTq11_BUFFER_POOL_HITH});
  const bool allocated = entry.hithOutputBuffer.Grow(video, video->Capacity(), shape, {sMemorySource::kHeap}) &&
                         entry.hithOutputBufferStill.Grow(still, video->Capacity(), shape, {sMemorySource::kHeap});
  return allocated ? 0 : kFailed;
}

int CImageFlowTq11::HITHBufferFree(std::uint64_t channel) {
  chDescrTq11[channel].hithOutputBuffer.Release();
  chDescrTq11[channel].hithOutputBufferStill.Release();
  return 0;
}

// Returns false if there is no memory. The partner of a channel with dual statistics may not be set up, and needs none.
bool CImageFlowTq11::StatisticsMemoryGrow(std::uint64_t channel) {
  CBufferPool* pool = PoolGet(channel, {FILTER_FESTAT, CFESTAT_POOL_STATS});
  if (!pool) return true;
  sCFEStatConfig config{}, ofBackEnd{};
  AlgoControlFEStatGet(channel)->ConfigGet(&config);
  // Since its last stop the statistics filter answers, even if the back end is going to measure.
  mpAlgoControl->StatConfigGet(channel, StatisticsStream(channel), &ofBackEnd);
  // The source is chosen only after the memory is obtained, so a buffer must hold either one's
  // result: 3000 and 5000 bytes give 5000.
  config.size = std::max(config.size, ofBackEnd.size);
  return chDescrTq11[channel].statsOutputBuffer.Grow(
      pool, pool->Capacity(), sBufferShape::Single(config.size, config.alignment), {SharedMemoryTag("STAT")});
}

// Here a missing pool is a failure, while StatisticsMemoryGrow accepts it.
int CImageFlowTq11::StatsBufferMalloc(std::uint64_t channel) {
  return PoolGet(channel, {FILTER_FESTAT, CFESTAT_POOL_STATS}) && StatisticsMemoryGrow(channel) ? 0 : kFailed;
}

int CImageFlowTq11::StatsBufferFree(std::uint64_t channel) {
  chDescrTq11[channel].statsOutputBuffer.Release();
  return 0;
}
