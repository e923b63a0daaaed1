// The life of a job: it is received, waits for buffers, runs on the engine as one to three sub-jobs, and is freed.

#include "camfirm/filters/Flow/CVideoFlowTq11.h"

#include "camfirm/IspEngine/CIspEngineServer.h"
#include "camfirm/IspEngine/Tq11/CIspEngineClientTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPLogicalDMAManagerTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPRegActionTq11.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"
#include "camfirm/filters/Flow/CDmaSetup.h"
#include "camfirm/filters/Flow/FlowDmaBits.h"
#include "camfirm/filters/Flow/VideoFlowRecords.h"

using namespace flow;
using Job = sIspPipelineInfoTq11;

namespace {

constexpr char kLogSource[] = "filters/Flow/CVideoFlowTq11";
constexpr std::uint64_t kStackBytes = 9216;
constexpr std::uint64_t kInputs = 3;

// These keep both register banks busy without running far ahead of the frames' buffers.
constexpr std::uint32_t kPendingMax = 3;       // sub-jobs of a channel
constexpr std::uint64_t kJobsInEngineMax = 4;  // of the whole flow

// The server keeps the order within each of its queues.
constexpr std::uint32_t kQueueRow = 0;
constexpr std::uint32_t kSingleColumn = 0;
constexpr std::uint32_t kLinkedColumn = 1;

Job* AsJob(sFlowFrameJob* frame) { return static_cast<Job*>(frame); }

template <typename Predicate>
Job* FindJob(const CTypedFifo<sFlowFrameJob>& queue, Predicate matches) {
  return AsJob(queue.Find([&](sFlowFrameJob& frame) { return matches(*AsJob(&frame)); }));
}

Job* FindRunning(const sChannelInfoTq11& channel, std::uint32_t tag) {
  return FindJob(channel.pplInfoQ,
                 [tag](Job& job) { return !job.allDone && tag >= job.subJobs[0].tag && tag <= job.LastSubJob().tag; });
}

// While it lives, the server sees the jobs that are started as one chain.
struct ChainLock {
  ChainLock() { CIspEngineServer::lockCmpnReq(); }
  ~ChainLock() { CIspEngineServer::unlockCmpnReq(); }
};

// A finished picture enters behind the blocks that a raw frame runs through.
eFlowBasePplMode JobKindOf(const sChannelInfoTq11& channel) {
  if (channel.pplMode != FLOWBASE_PPL_RAW2YUV && channel.pplMode != FLOWBASE_PPL_YUV2YUV) return channel.pplMode;
  return eDataSource{channel.dataSrc} == eDataSource::BesInput ? FLOWBASE_PPL_YUV2YUV : FLOWBASE_PPL_RAW2YUV;
}

// Adds the DMAs that follow from the job's input and outputs.
void DmaMasksDerive(Job& job) {
  constexpr std::uint32_t kClrOutputs = Bit(kClrOutput0) | Bit(kClrOutput1);
  constexpr std::uint32_t kBesInputs = Bit(kBesInput0) | Bit(kBesInput1);
  std::uint32_t& clr = job.dmaEn[FLOWBASE_DMA_CLR];
  std::uint32_t& bes = job.dmaEn[FLOWBASE_DMA_BES];
  const bool replay = job.pplMode == FLOWBASE_PPL_YUV_REPLAY;
  clr &= ~kClrOutputs;
  bes &= ~kBesInputs;
  if (job.pplMode == FLOWBASE_PPL_YUV2YUV) {
    bes |= HasTwoPlanes(job.inputConfig.dmaFmt) ? kBesInputs : Bit(kBesInput0);
  } else if (replay) {
    bes |= job.pyramidConfig.pyrEnable ? Bit(kBesPyramidInput0) | Bit(kBesPyramidInput1)
                                       : Bit(kBesReplay0) | Bit(kBesReplay1);
  } else if (job.tileGdc) {
    clr |= kClrOutputs;
    bes |= kBesInputs;
  }

  if (job.Writes(FLOWBASE_OUT_STRM_BES)) bes |= BesOutputBits({job.outStrm[FLOWBASE_OUT_STRM_BES], job.numBesStrm});
  if (job.Writes(FLOWBASE_OUT_STRM_BAYER)) job.dmaEn[FLOWBASE_DMA_BAYER] |= Bit(kBayerOutput);
  if (job.Writes(FLOWBASE_OUT_STRM_CLRPROC))
    clr |= Is420(job.outStrm[FLOWBASE_OUT_STRM_CLRPROC][0].dmaFmt) ? kClrOutputs : Bit(kClrOutput0);
  if (job.Writes(FLOWBASE_OUT_STRM_RSCL)) job.dmaEn[FLOWBASE_DMA_RSCL] |= Bit(kRsclOutput);
}

// A frame of a general-process session ends here, and with it the buffers that travel in its record.
void HostBuffersRelease(const Job& job) {
  auto* meta = BufferRecord<sMetaData>(job.input[FlowSlot::kMetaData]);
  if (meta && job.isOutput && job.info.kind == sFrameExtraInfo::kKindHostSettings) meta->generalProcess.Release();
}

// Samples of more than 8 bits take two bytes each unless they are packed.
std::uint32_t LineBytesOf(const sFlowBaseOutStrmConfig& stream) {
  const std::uint32_t bits = DMAPixelCountGet(stream.dmaFmt);
  const std::uint32_t samples = (stream.x + stream.width) * (HasChromaBesideLuma(stream.dmaFmt) ? 2 : 1);
  return QuotientUp(samples * (bits > 8 && stream.pType == FE_UNPACKED ? 16 : bits), 8u);
}

std::uint64_t LinesOf(const sFlowBaseOutStrmConfig& stream, std::uint64_t plane) {
  return (stream.y + stream.height) >> (plane && Is420(stream.dmaFmt));
}

// Whether an output fits into a buffer. The pool knows how much a compressed plane takes.
bool HasRoomFor(const sFlowBaseOutStrmConfig& stream, const CBuffer& buffer) {
  if (stream.width == 0 || stream.height == 0) return true;
  const std::uint32_t planes = HasTwoPlanes(stream.dmaFmt) ? 2 : 1;
  if (buffer.planes < planes) return false;
  const sCompressBufferConfig* layout = buffer.pool ? buffer.pool->Compression() : nullptr;
  for (std::uint32_t plane = 0; plane < planes; ++plane) {
    const std::uint64_t bytes = !stream.compressed ? buffer.stride[plane] * LinesOf(stream, plane)
                                : layout           ? layout[plane].dataOffset + layout[plane].dataSize
                                                   : 0;
    if (bytes > buffer.size[plane] || (!stream.compressed && buffer.stride[plane] < LineBytesOf(stream))) return false;
  }
  return true;
}

// The host describes its own frames, and can change the description after it was checked.
bool LiesInItsBuffer(const Job& job) {
  const sMetaData* meta = job.Meta();
  const CBuffer* image = job.input[FlowSlot::kImage];
  const bool isHosts = meta && (meta->rawPixelInfo.FromHost() || job.info.kind == sFrameExtraInfo::kKindHostSettings);
  const sFlowBaseInputConfig& config = job.inputConfig;
  if (!isHosts || !image || config.compressed) return true;
  return std::uint64_t{image->stride[0]} * (config.inY + config.height) <= image->size[0];
}

// The host may have named buffers for the frame's images, the first for the first scaler output and the second for the
// second. One that is too small stays unwritten, and so does one without an output.
CBufferRef HostOutputOf(const Job& job, std::uint32_t stream) {
  const sMetaData* meta = job.Meta();
  if (!meta) return {};
  CBuffer* image = nullptr;
  if (meta->rawPixelInfo.FromHost())
    image = stream == 0 ? job.input[FlowSlot::kReprocessOutput].Get() : nullptr;
  else if (job.info.kind == sFrameExtraInfo::kKindHostSettings)
    image = meta->generalProcess.outputs[sGeneralProcessBuffers::kImage0 + stream].buffer;
  const sFlowBaseOutStrmConfig& output = job.outStrm[FLOWBASE_OUT_STRM_BES][stream];
  return CBufferRef::Share(image && !output.compressed && HasRoomFor(output, *image) ? image : nullptr);
}

void DestinationsClear(const sChannelInfoTq11& channel, Job& job) {
  if (!job.RunsOnEngine()) return;
  channel.engineClient->DataDestinationConfig(job.channelSrc, eDataDestination::None, job.engineCtx);
  for (const SubJob& subJob : job.SubJobs())
    channel.engineClient->DataDestinationConfig(subJob.src, eDataDestination::None, job.engineCtx);
}

}  // namespace

CVideoFlowTq11::CVideoFlowTq11(const char* name, CObject* parent, int priority, std::uint64_t channels,
                               std::uint64_t outChannels)
    : CFlowBase(name, parent, priority, channels, outChannels, kInputs, VFLOWTq11_OUTPUTS, VFLOWTq11_BUFFER_POOLS),
      jobPool_(channels * kQueueDepth + kJobsInEngineMax) {
  for (std::uint64_t index = 0; index < channels; ++index) {
    auto* channel = new sChannelInfoTq11;
    channel->maxQueuedFrames = 5;
    channel->maxBacklog = 6;
    channel->propertyFlags[0] = true;
    InitChannelInfoBase(index, channel);
  }
  Spawn(kStackBytes, 1, &trigger_, true);
  Setup();
}

CVideoFlowTq11::~CVideoFlowTq11() {
  for (std::uint64_t index = 0; index < Channels().size(); ++index) {
    sChannelInfoTq11& channel = Channel(index);
    while (sFlowFrameJob* waiting = channel.inFrameQ.Get()) FreePplResource(AsJob(waiting), channel);
    EngineJobsFree(channel);
    EngineLeave(channel);
    UnInitChannelInfoBase(index);
    delete &channel;
  }
}

sChannelInfoTq11& CVideoFlowTq11::Channel(std::uint64_t index) const {
  return *static_cast<sChannelInfoTq11*>(Channels()[index]);
}

CBufferPool* CVideoFlowTq11::ChannelPool(std::uint64_t channel, eVFlowTq11Pool slot) const {
  return Pool(PoolIndexGet(channel, 0, slot));
}

CBufferRef CVideoFlowTq11::BufferTake(std::uint64_t channel, eVFlowTq11Pool slot) const {
  CBufferPool* pool = ChannelPool(channel, slot);
  return CBufferRef::Adopt(pool ? pool->Get(0) : nullptr);
}

void CVideoFlowTq11::ChannelStopped(std::uint64_t channel) {
  WaitingFramesDrop(Channel(channel));
  Channel(channel).smallBuffers = 0;
}

sFlowFrameJob* CVideoFlowTq11::GetPplInfo(const sFrameExtraInfo& info, std::uint64_t index) {
  sChannelInfoTq11& channel = Channel(index);
  Job& job = *jobPool_.Get();
  job.channel = index;
  job.info = info;
  job.engineCtx = channel.engineContext[info.pass];
  job.mpMode = channel.mpMode;
  job.msMode = channel.msMode;
  job.isLastStep = info.step + 1 == channel.maxS[job.msMode];
  job.isOutput = job.isLastStep && info.pass + 1 == channel.maxP[job.mpMode];
  job.frameNum = channel.seqNum;
  channel.seqNum += job.isOutput;

  static_cast<JobConfig&>(job) = channel;
  job.pplMode = JobKindOf(channel);
  job.channelSrc = eDataSource{channel.dataSrc};
  job.inputConfig = channel.inputConfig;
  job.msMbnrConfig = channel.msMbnrConfig;
  job.pyramidConfig = channel.pyramidConfig;
  job.vio = channel.vio;
  job.tileGdc = channel.tileGdc;
  job.dstEn = channel.dstEn;
  job.outSel = channel.outSel[info.pass];
  if (job.pplMode == FLOWBASE_PPL_YUV2YUV) job.outSel &= Bit(FLOWBASE_OUT_STRM_BES);  // the others come before it
  job.numBesStrm = channel.numBesStrm;
  DmaMasksDerive(job);

  if (!job.HasHueMapStep() || info.step == STEP_IMAGE) {
    job.ctf = channel.ctf;
    channel.ctf.start = false;
    std::swap(channel.ctf.input, channel.ctf.output);
  }
  if (info.channelsInSync >= 2 && syncOutEnabled_ && job.isOutput) {
    sFrameExtraInfo vision = info;
    vision.width = job.visProcDmaDst.image.size.width;
    vision.height = job.visProcDmaDst.image.size.height;
    GetSyncBuffer(job, vision);
  }
  return &job;
}

CFlowBase::ePrepared CVideoFlowTq11::PrepareIspEngJob(std::uint64_t index) {
  sChannelInfoTq11& channel = Channel(index);
  if (!IsReadyToPrepare(channel)) return ePrepared::Idle;
  while (Job* job = AsJob(channel.inFrameQ.Peek())) {
    if (channel.jobPendingCnt >= kPendingMax || JobsInEngine() >= kJobsInEngineMax ||
        channel.dmaMgrQ.Count() < Job::kSubJobsMax)
      break;
    if (!HasWorkingBuffers(*job)) return ePrepared::Deferred;

    const bool lacksImageStep =
        job->IsPyramidStep() && !(channel.lastJob && channel.lastJob->frameNum == job->frameNum);
    const bool lacksRequest = job->RunsOnEngine() && job->engineCtx >= CIspEngineClientTq11::nbrOfReq;
    const std::optional<ePrepared> obstacle = lacksImageStep || lacksRequest || !LiesInItsBuffer(*job)
                                                  ? ePrepared::Dropped
                                                  : OutputBuffersTake(channel, *job);
    if (obstacle) {
      static_cast<OutputBuffers&>(*job) = {};
      obstacle == ePrepared::Dropped ? DropOldestFrame(channel) : StillSyncGiveUp(*job);
      return *obstacle;
    }
    channel.inFrameQ.Get();
    JobSubmit(channel, *job);
  }
  return ePrepared::Idle;
}

// A job in the engine will give such a buffer back, so only a shortage without one is reported.
bool CVideoFlowTq11::HasWorkingBuffers(const Job& job) const {
  const auto isEmpty = [&](eVFlowTq11Pool slot) {
    const CBufferPool* pool = ChannelPool(job.channel, slot);
    return !pool || pool->BufferInPoolGet() == 0;
  };
  const bool reports = LogsErrors() && JobsInEngine() == 0;
  if (job.IsMultiScale() && isEmpty(VFLOWTq11_BUFFER_POOL_MSMBNR)) {
    if (reports) FLOW_ERROR("No MsMBNR buffer available");
    return false;
  }
  const bool readsBack = job.tileGdc && job.IsRawToYuv() && job.dstEn & FLOWBASE_DST_CLR;
  if (readsBack && !job.Writes(FLOWBASE_OUT_STRM_CLRPROC) && isEmpty(VFLOWTq11_BUFFER_POOL_CLR_BE)) {
    if (reports) FLOW_ERROR("No ClrBe buffer available");
    return false;
  }
  return true;
}

// Returns what is to become of the job if a buffer is lacking.
std::optional<CFlowBase::ePrepared> CVideoFlowTq11::OutputBuffersTake(sChannelInfoTq11& channel, Job& job) const {
  const bool hasRoom = channel.queuedFrames < channel.maxQueuedFrames;
  if (!ImageBuffersTake(channel, job)) {
    // Waiting must not starve capture of raw buffers, nor delay a stream that the host has lent nothing for.
    const CBuffer* source = job.input[FlowSlot::kImage];
    const bool starvesCapture = source && source->pool && source->pool->BufferInPoolGet() == 0;
    const bool neverRan = channel.jobDoneCnt == 0 && !job.IsAlternateFormat();
    return hasRoom && !neverRan && !starvesCapture ? ePrepared::Deferred : ePrepared::Dropped;
  }

  const auto lacks = [&](eFlowBaseOutStrmSelect select, CBufferRef& buffer, eVFlowTq11Pool slot) {
    if (job.Writes(select) && !buffer) buffer = BufferTake(job.channel, slot);
    return job.Writes(select) && !buffer;
  };
  if (lacks(FLOWBASE_OUT_STRM_BAYER, job.bayerBuf, VFLOWTq11_BUFFER_POOL_BAYER))
    return hasRoom ? ePrepared::Deferred : ePrepared::Dropped;
  if (lacks(FLOWBASE_OUT_STRM_RSCL, job.rsclBuf, VFLOWTq11_BUFFER_POOL_RSCL) ||
      (lacks(FLOWBASE_OUT_STRM_RSCL_PRESCALE, job.sel3Buf, VFLOWTq11_BUFFER_POOL_RAW_PROC) &&
       lacks(FLOWBASE_OUT_STRM_RSCL_PRESCALE, job.sel3Buf, VFLOWTq11_BUFFER_POOL_RAW_PROC_LOCAL))) {
    if (hasRoom) return ePrepared::Deferred;
    if (dropReportLevel_ >= kDbgWarnings)
      FFW_WARNING("ch=%d can't get RSCLProc output buf, dropped frame=%d (%d) %d", job.channel, job.frameNum,
                  channel.frameDropped, channel.jobPendingCnt);
    return ePrepared::Dropped;
  }
  return std::nullopt;
}

// Takes the frame, preview and ClrProc buffers. Returns false if a pool is empty. An output for which the host has lent
// only buffers that are too small is left out, so that the others go on. A picture that the host hands in has the
// buffers that the host names for it, and none of the preview's.
bool CVideoFlowTq11::ImageBuffersTake(sChannelInfoTq11& channel, Job& job) const {
  const sMetaData* meta = job.Meta();
  const bool alternate = job.pplMode == FLOWBASE_PPL_RAW2YUV_ALTERNATE || job.IsAlternateFormat();
  const auto isSkipped = [&](std::uint32_t decimatedMode) {
    return meta && meta->outputMode == decimatedMode &&
           !ShouldOutputPreivewStrm(job.channel, meta->frameNumber, meta->decimationStep);
  };
  const auto poolOfStream = [&](std::uint32_t stream) {
    return job.outStrm[FLOWBASE_OUT_STRM_BES][stream].strmId ? VFLOWTq11_BUFFER_POOL_BES1 : VFLOWTq11_BUFFER_POOL_BES0;
  };
  // The host may have lent buffers before it asked for larger images. It gets them back.
  bool isComplete = true;
  const auto take = [&](CBufferRef& buffer, eVFlowTq11Pool slot, const sFlowBaseOutStrmConfig& stream) {
    if (job.info.kind == sFrameExtraInfo::kKindHostSettings) return true;
    const CBufferPool* pool = ChannelPool(job.channel, slot);
    const std::uint32_t bit = 1u << slot;
    for (std::uint64_t left = pool ? pool->BufferInPoolGet() : 0; left > 0; --left) {
      buffer = BufferTake(job.channel, slot);
      for (std::uint64_t plane = 0; buffer && plane < buffer->planes; ++plane)
        buffer->LinesUpdate(plane, LineBytesOf(stream), LinesOf(stream, plane));
      if (buffer && HasRoomFor(stream, *buffer)) {
        channel.smallBuffers &= ~bit;
        return true;
      }
      if (buffer && !(std::exchange(channel.smallBuffers, channel.smallBuffers | bit) & bit))
        FFW_WARNING("ch=%d: the buffers of pool %d are too small for %dx%d", static_cast<int>(job.channel),
                    static_cast<int>(slot), stream.width, stream.height);
    }
    buffer.Reset();
    const bool isLeftOut = channel.smallBuffers & bit;
    isComplete &= !isLeftOut;
    return isLeftOut;
  };

  if (job.Writes(FLOWBASE_OUT_STRM_BES) && job.numBesStrm > 0) {
    job.frameBuf = HostOutputOf(job, 0);
    if (!job.frameBuf && !take(job.frameBuf, alternate ? VFLOWTq11_BUFFER_POOL_BES_ALTERNATE : poolOfStream(0),
                               job.outStrm[FLOWBASE_OUT_STRM_BES][0]))
      return false;
    if (job.numBesStrm > 1 && !isSkipped(sMetaData::kOutputAuxDecimated)) {
      job.previewBuf = HostOutputOf(job, 1);
      if (!job.previewBuf && !take(job.previewBuf, poolOfStream(1), job.outStrm[FLOWBASE_OUT_STRM_BES][1]))
        return false;
    }
  }
  if (job.Writes(FLOWBASE_OUT_STRM_CLRPROC) && !isSkipped(sMetaData::kOutputBoth)) {
    sFlowBaseOutStrmConfig cropped = job.outStrm[FLOWBASE_OUT_STRM_CLRPROC][0];
    cropped.x = cropped.y = 0;  // Its position is in the colour block's image, and not in the buffer.
    if (!take(job.clrBuf, alternate ? VFLOWTq11_BUFFER_POOL_CLR_ALTERNATE : VFLOWTq11_BUFFER_POOL_CLR, cropped))
      return false;
  }
  return isComplete || job.frameBuf || job.previewBuf || job.clrBuf;
}

void CVideoFlowTq11::JobSubmit(sChannelInfoTq11& channel, Job& job) {
  job.subJobs[job.numJobs++] = {
      .dmaMgr = channel.dmaMgrQ.Get(),
      .src = job.inputConfig.dualRscl ? eDataSource::RawInputPair : job.channelSrc,
      .tag = JobTag(flowIndex_, job.channel, job.frameNum, job.info.pass, job.info.step),
  };
  channel.pplInfoQ.Put(&job);
  if (!job.RunsOnEngine()) {
    job.started = true;
    ++channel.jobPendingCnt;
    return SendIspEngJobDoneAck(job.subJobs[0].tag);
  }

  DestinationsClear(channel, job);
  CDmaSetup(*this, flowIndex_, channel, job).Prepare();
  const bool waits = job.WaitsForEmptyQueue() && (channel.jobPendingCnt != 0 || !channel.ispJobQ.IsEmpty());
  const bool linked = job.numJobs > 1;
  std::optional<ChainLock> lock;
  if (linked && !waits) lock.emplace();
  for (const SubJob& subJob : job.SubJobs()) {
    const sFlowJobDescriptor descriptor = {
        .job = &job,
        .engineCtx = job.engineCtx,
        .managerIndex = subJob.dmaMgr->index,
        .tag = subJob.tag,
        .dataSrc = Number(subJob.src),
        .reportedSrc = linked ? sFlowJobDescriptor::kLinkedSource : Number(subJob.src),
        .lastOfFrame = &subJob == &job.LastSubJob(),
        .waitPrev = subJob.waitPrev,
    };
    if (waits || subJob.waitPrev)
      channel.ispJobQ.Put(&(*descriptorPool_.Get() = descriptor));
    else
      SubJobStart(channel, descriptor, linked);
  }
}

// A sub-job that the server refuses is acknowledged here, so that its frame is dropped in its turn.
void CVideoFlowTq11::SubJobStart(sChannelInfoTq11& channel, const sFlowJobDescriptor& subJob, bool linked) {
  Job& job = *AsJob(subJob.job);
  job.started = true;
  ++channel.jobPendingCnt;
  if (channel.engineClient->SourceGo(eDataSource{subJob.dataSrc}, subJob.engineCtx, subJob.managerIndex, subJob.tag,
                                     kQueueRow, linked ? kLinkedColumn : kSingleColumn, false) == 0)
    return;
  job.failed = true;
  SendIspEngJobDoneAck(subJob.tag);
}

// Starts the oldest waiting sub-job, and links those to it that need not wait for it.
void CVideoFlowTq11::ChainStart(sChannelInfoTq11& channel, bool endsWithFrame) {
  const ChainLock lock;
  for (bool more = !channel.ispJobQ.IsEmpty(); more;) {
    sFlowJobDescriptor* subJob = channel.ispJobQ.Get();
    SubJobStart(channel, *subJob, true);
    const sFlowJobDescriptor* next = channel.ispJobQ.Peek();
    more = next && !next->waitPrev && !(endsWithFrame && subJob->lastOfFrame);
    descriptorPool_.Return(subJob);
  }
}

void CVideoFlowTq11::WaitingJobStart(sChannelInfoTq11& channel) {
  const sFlowJobDescriptor* next = channel.ispJobQ.Peek();
  if (!next || channel.State() != FLOWBASE_STATE_RUNNING) return;
  if (next->reportedSrc != sFlowJobDescriptor::kLinkedSource) {
    SubJobStart(channel, *next, false);
    descriptorPool_.Return(channel.ispJobQ.Get());
  } else if (!next->waitPrev) {
    ChainStart(channel, true);
  }
}

// An acknowledgement that comes after its job was given up is ignored.
void CVideoFlowTq11::ProcessIspEngJobDone(std::uint32_t tag, bool aborted) {
  sChannelInfoTq11& channel = Channel(ChannelOfTag(tag));
  Job* job = FindRunning(channel, tag);
  if (!job) return;
  job->failed |= aborted;
  job->allDone = ++job->doneCnt == job->numJobs;
  if (!job->allDone) SubJobDone(channel, *job);
  while (!channel.pplInfoQ.IsEmpty() && AsJob(channel.pplInfoQ.Peek())->allDone)
    JobFinish(channel, *AsJob(channel.pplInfoQ.Get()));

  if (channel.State() == FLOWBASE_STATE_STOPPING && channel.jobPendingCnt == 0) {
    EngineJobsFree(channel);
    channel.Post(FLOWBASE_EVENT_JOBS_DRAINED);
  }
  SignalIfFramesWait();
}

// A job's last sub-job stays pending until the job leaves in its turn.
void CVideoFlowTq11::SubJobDone(sChannelInfoTq11& channel, Job& job) {
  const bool lastIsDue = job.doneCnt + 1 == job.numJobs && job.LastSubJob().waitPrev;
  ++channel.jobDoneCnt;
  if (lastIsDue && channel.State() == FLOWBASE_STATE_STOPPING) {
    job.allDone = job.failed = true;
    return;
  }
  --channel.jobPendingCnt;
  if (lastIsDue) ChainStart(channel, false);
}

void CVideoFlowTq11::JobFinish(sChannelInfoTq11& channel, Job& job) {
  DestinationsClear(channel, job);
  WaitingJobStart(channel);
  --channel.jobPendingCnt;
  ++channel.jobDoneCnt;
  if (job.failed) return DropFrame(job);

  if (job.isOutput) {
    const bool sendsHeld = job.IsPyramidStep() || (job.mpMode == MULTI_PASS_HELD_OUTPUT && job.info.pass != 0);
    Job* images = sendsHeld ? HeldJobOf(channel, job) : &job;
    --channel.queuedFrames;
    if (images) {
      // The engine may have worked on the held images until now, so their record couldn't be filled before.
      if (images != &job) job.SyncRecordFill(*images, images->frameBuf);
      OutputFrame(channel, *images);
    } else {
      ++channel.frameDropped;
    }
    currentChannel_ = channel.channel;
  }
  if (channel.State() != FLOWBASE_STATE_STOPPING) OutputAlgData(job);
  JobRetire(channel, job);
}

// Returns the finished job that wrote the images which leave with this one.
Job* CVideoFlowTq11::HeldJobOf(const sChannelInfoTq11& channel, const Job& job) const {
  return FindJob(channel.pplInfoQ2, [&](const Job& held) {
    return held.frameNum == job.frameNum && (job.mpMode == MULTI_PASS_HELD_OUTPUT || held.info.pass == job.info.pass);
  });
}

// Frees a finished job, or holds it for the step or pass that sends its images. A first pass that writes the Bayer
// image has no others.
void CVideoFlowTq11::JobRetire(sChannelInfoTq11& channel, Job& job) {
  const sMetaData* meta = job.Meta();
  const bool bayerOnly = !job.isOutput && job.info.pass == 0 && meta && meta->rawOutputOnFirstPass;
  if (bayerOnly && job.bayerBuf) channel.heldPassBuf = std::move(job.bayerBuf);
  const bool holdsPass = job.mpMode == MULTI_PASS_HELD_OUTPUT && !job.isOutput && !bayerOnly;
  if (job.isLastStep && !holdsPass) HeldJobsFree(channel, job.frameNum);

  // With a pyramid step it is the image step that has the pass's images.
  const bool hasImages = job.PrecedesPyramidStep() || (holdsPass && job.isLastStep && !job.IsPyramidStep());
  if (hasImages && !job.holdDropped)
    channel.pplInfoQ2.Put(&job);
  else
    FreePplResource(&job, channel);
}

void CVideoFlowTq11::HeldJobsFree(sChannelInfoTq11& channel, std::uint32_t frameNum) {
  while (Job* held = FindJob(channel.pplInfoQ2, [=](const Job& job) { return job.frameNum == frameNum; })) {
    channel.pplInfoQ2.Remove(held);
    FreePplResource(held, channel);
  }
}

void CVideoFlowTq11::DropFrame(sFlowFrameJob& frame) {
  Job& job = *AsJob(&frame);
  sChannelInfoTq11& channel = Channel(job.channel);
  AlgDataPost(job, true);
  channel.dropsInWindow += channel.seqNum > channel.dropGrace;
  channel.ctf.start = true;
  channel.queuedFrames -= job.isOutput;
  channel.frameDropped += job.isOutput;

  // Nothing will come for the frame's earlier jobs any more.
  if (job.isOutput || job.IsPyramidStep()) {
    for (std::uint64_t i = 0; i < channel.pplInfoQ.Count(); ++i)
      if (Job* earlier = AsJob(channel.pplInfoQ.Peek(i)); earlier->frameNum == job.frameNum)
        earlier->holdDropped = true;
    HeldJobsFree(channel, job.frameNum);
  }
  FreePplResource(&job, channel);
}

void CVideoFlowTq11::FreePplResource(Job* job, sChannelInfoTq11& channel) {
  SyncRecordFinish(*job, false);
  if (channel.lastJob == job) channel.lastJob = nullptr;
  HostBuffersRelease(*job);
  for (const SubJob& subJob : job->SubJobs()) {
    subJob.dmaMgr->manager->Actions().Discard();  // The engine server may have dropped the sub-job.
    subJob.dmaMgr->manager->DisableAllDMABySource(subJob.src);
    channel.dmaMgrQ.Put(subJob.dmaMgr);
  }
  jobPool_.Return(job);
}

void CVideoFlowTq11::WaitingFramesDrop(sChannelInfoTq11& channel) {
  while (sFlowFrameJob* frame = channel.inFrameQ.Get()) DropFrame(*frame);
}

// Jobs that have not started would hold back the completion of those behind them.
void CVideoFlowTq11::WaitingJobsCancel(sChannelInfoTq11& channel) {
  while (sFlowJobDescriptor* subJob = channel.ispJobQ.Get()) descriptorPool_.Return(subJob);
  while (Job* job = FindJob(channel.pplInfoQ, [](const Job& each) { return !each.started; })) {
    channel.pplInfoQ.Remove(job);
    DestinationsClear(channel, *job);
    FreePplResource(job, channel);
  }
}

void CVideoFlowTq11::EngineJobsFree(sChannelInfoTq11& channel) {
  WaitingJobsCancel(channel);
  while (Job* job = AsJob(channel.pplInfoQ.Get())) {
    DestinationsClear(channel, *job);
    FreePplResource(job, channel);
  }
  while (Job* job = AsJob(channel.pplInfoQ2.Get())) FreePplResource(job, channel);
  channel.jobPendingCnt = 0;
}
