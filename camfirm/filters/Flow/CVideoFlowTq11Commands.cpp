// What the commands do in this generation: a channel gets its engine and DMA managers, chooses its outputs, and gives
// up its jobs when it stops.

#include <algorithm>

#include "camfirm/IspEngine/Tq11/CIspEngineClientTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPLogicalDMAManagerTq11.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/filters/Flow/CVideoFlowTq11.h"
#include "camfirm/filters/Flow/FlowCommands.h"
#include "camfirm/filters/Flow/FlowDmaBits.h"
#include "camfirm/filters/Flow/VideoFlowRecords.h"

using namespace flow;

namespace {

constexpr char kLogSource[] = "filters/Flow/CVideoFlowTq11";

constexpr int kStopRounds = 150;
constexpr int kStopRoundMs = 20;

// Every block that a job may be routed to.
constexpr eDataDestination kBlocks[] = {
    eDataDestination::RawScale0,
    eDataDestination::RawScale1,
    eDataDestination::Bayer,
    eDataDestination::Rsm,
    eDataDestination::MultiScaleAnalysis,
    eDataDestination::MultiScaleSynthesis,
    eDataDestination::Noise,
    eDataDestination::Color,
    eDataDestination::Bes,
    eDataDestination::AuxScaler,
    eDataDestination::FaceDetection,
    eDataDestination::Stats0FrontEnd,
    eDataDestination::Stats1FrontEnd,
    eDataDestination::Stats0BackEnd,
    eDataDestination::Stats1BackEnd,
    eDataDestination::VisionPipe0,
    eDataDestination::VisionPipe1,
    eDataDestination::KeyDetection,
    eDataDestination::KeyDescriptor,
};

eDataSource SourceOf(const sFlowBaseSetupInfo& info, std::uint32_t channel) {
  if (info.inputConfig.dataSrc != kFlowNoDataSource) return eDataSource{info.inputConfig.dataSrc};
  switch (info.pplMode) {
    case FLOWBASE_PPL_RAW2YUV:
    case FLOWBASE_PPL_RAW2YUV_ALTERNATE:
      return RawInputSource(channel);
    case FLOWBASE_PPL_YUV2YUV:
    case FLOWBASE_PPL_BIT_EXACT_COPY:
      return eDataSource::BesInput;
    case FLOWBASE_PPL_NO_ENGINE:
      return RawInputSource(0);
    case FLOWBASE_PPL_SIF2BES_BIT_EXACT:
      return RawInputSource(1);
    default:
      return eDataSource::None;  // a replay names its source itself
  }
}

bool IsValid(const sFlowBaseSetupInfo& info, std::uint32_t channel) {
  return info.engineClient && info.pplMode <= FLOWBASE_PPL_SIF2BES_BIT_EXACT && info.mpMode < kMultiPassModes &&
         info.outSel < kFlowOutStrmSelects && info.outStrmCount <= sFlowBaseSetupInfo::kStreamsMax &&
         IsEngineSource(SourceOf(info, channel));
}

// A second stream, or a single one that asks for it, comes from the auxiliary scaler.
std::uint32_t WithScalers(const sChannelInfoTq11& channel, std::uint32_t dstEn) {
  if (!(dstEn & FLOWBASE_DST_BES)) return dstEn;
  if (channel.numBesStrm >= 2) return dstEn | FLOWBASE_DST_AUX;
  if (channel.outStrm[FLOWBASE_OUT_STRM_BES][0].scaler == 1) return (dstEn & ~FLOWBASE_DST_BES) | FLOWBASE_DST_AUX;
  return dstEn;
}

void Configure(sChannelInfoTq11& channel, const sFlowBaseSetupInfo& info) {
  constexpr std::uint16_t kAlternateQueuedFrames = 8;
  std::ranges::fill(channel.outSel, 0);
  std::ranges::fill(channel.dmaEn, 0);
  for (auto& streams : channel.outStrm) std::ranges::fill(streams, sFlowBaseOutStrmConfig{});
  channel.seqNum = channel.jobPendingCnt = 0;

  channel.pplMode = info.pplMode;
  channel.dataSrc = Number(SourceOf(info, channel.channel));
  channel.inputConfig = info.inputConfig;
  channel.frameArrivedSem = info.frameArrivedSem;
  channel.numBesStrm = info.outStrmCount;
  std::copy_n(info.outStrm, info.outStrmCount, channel.outStrm[info.outSel]);
  channel.dstEn = WithScalers(channel, info.dstEn);
  channel.mpMode = info.mpMode;
  channel.maxP[info.mpMode] = info.maxP;
  if (info.mpMode == MULTI_PASS_NONE && info.outStrmCount && info.pplMode != FLOWBASE_PPL_NO_ENGINE)
    channel.outSel[0] = Bit(info.outSel);

  if (info.pplMode == FLOWBASE_PPL_RAW2YUV || info.pplMode == FLOWBASE_PPL_RAW2YUV_ALTERNATE)
    channel.dmaEn[FLOWBASE_DMA_RAW_INPUT] = Bit(4 * channel.channel + 2);
  if (info.pplMode == FLOWBASE_PPL_RAW2YUV_ALTERNATE) channel.maxQueuedFrames = kAlternateQueuedFrames;
}

// A manager may come with DMAs that its previous user left enabled.
void ManagerClear(const sChannelInfoTq11& channel, CISPLogicalDMAManagerTq11& manager) {
  manager.DisableAllDMABySource(channel.inputConfig.dualRscl ? eDataSource::RawInputPair
                                                             : eDataSource{channel.dataSrc});
  manager.DisableAllDMABySource(eDataSource::PyramidInput);
  for (const eDataDestination block : kBlocks) manager.DisableAllDMAByDestination(block);
}

}  // namespace

int CVideoFlowTq11::FDProcBufferConfig(const sFlowBaseFDProcBufferInfo* info, std::uint64_t channel) {
  return CChannelCmd::Send(*this, channel, FlowCmd::FDProcBuffer{*info});
}

int CVideoFlowTq11::SetVisProcDmaDstConfig(const sFlowBaseVisProcDmaDstConfigInfo* info, std::uint64_t channel) {
  return CChannelCmd::Send(*this, channel, FlowCmd::VisProcDmaDst{*info});
}

int CVideoFlowTq11::SetHueMapDmaDstConfig(const sFlowBaseHueMapDmaDstConfigInfo* info, std::uint64_t channel) {
  return CChannelCmd::Send(*this, channel, FlowCmd::HueMapDmaDst{*info});
}

void CVideoFlowTq11::ExtraCmdProcessor(std::int32_t code, const CChannelCmd& command) {
  sChannelInfoTq11& channel = Channel(command.Channel());
  if (code == FlowCmd::FDProcBuffer::kCode)
    channel.fdProcConfig = command.Get<FlowCmd::FDProcBuffer>().value;
  else if (code == FlowCmd::VisProcDmaDst::kCode)
    channel.visProcDmaDst = command.Get<FlowCmd::VisProcDmaDst>().value;
  else if (code == FlowCmd::HueMapDmaDst::kCode)
    channel.hueMapDmaDst = command.Get<FlowCmd::HueMapDmaDst>().value;
  else if (dbgLevels_[1] >= kDbgErrors)
    FLOW_ERROR("unsupported command=%ld\n", long{code});
}

int CVideoFlowTq11::CmdSetupFlow(std::uint64_t index, const sFlowBaseSetupInfo& info) {
  sChannelInfoTq11& channel = Channel(index);
  if (!Accepts(IsValid(info, index), "set-up", index)) return kFailed;
  CmdExitFlow(index);
  Configure(channel, info);

  channel.engineClient = info.engineClient;
  if (info.pplMode != FLOWBASE_PPL_NO_ENGINE)
    channel.jobEnds = channel.engineClient->JobEndsRegister(IspEngineCallback, static_cast<CFlowBase*>(this));
  for (sFlowDmaManager& record : channel.dmaMgrRec) {
    record.index = channel.engineClient->ManagerAcquire();
    record.manager = channel.engineClient->ManagerGet(record.index);
    if (!record.manager) {
      if (LogsErrors()) FLOW_ERROR("flow=%d, ch=%ld lacks DMA managers", flowIndex_, index);
      EngineLeave(channel);
      return kFailed;
    }
    ManagerClear(channel, *record.manager);
    channel.dmaMgrQ.Put(&record);
  }
  channel.Post(FLOWBASE_EVENT_SETUP);
  return 0;
}

// A channel that still runs is stopped first: its jobs use the managers.
void CVideoFlowTq11::CmdExitFlow(std::uint64_t index) {
  sChannelInfoTq11& channel = Channel(index);
  if (!channel.engineClient) return;
  if (channel.State() == FLOWBASE_STATE_RUNNING) CmdStopFlow(index);
  EngineLeave(channel);
  std::ranges::fill(channel.dmaEn, 0);
  channel.Post(FLOWBASE_EVENT_EXIT);
}

void CVideoFlowTq11::EngineLeave(sChannelInfoTq11& channel) {
  CIspEngineClientTq11* client = std::exchange(channel.engineClient, nullptr);
  if (!client) return;
  if (channel.jobEnds) client->JobEndsUnregister(*std::exchange(channel.jobEnds, std::nullopt));
  while (sFlowDmaManager* record = channel.dmaMgrQ.Get()) {
    record->manager->DmasDelete();
    client->ManagerRelease(record->index);
    *record = {};
  }
}

// Frames that came while the channel did not run belong to requests that algorithm control has given up.
void CVideoFlowTq11::CmdStartFlow(std::uint64_t index, const sFlowBaseStartInfo& info) {
  sChannelInfoTq11& channel = Channel(index);
  if (channel.State() != FLOWBASE_STATE_RUNNING) {
    WaitingFramesDrop(channel);
    channel.queuedFrames = 0;
  }
  CmdUpdateAlgData(index, info);
  runningMask_ |= Bit(index);
  channel.Post(FLOWBASE_EVENT_START);
}

void CVideoFlowTq11::CmdUpdateAlgData(std::uint64_t index, const sFlowBaseAlgDataInfo& info) {
  if (!Accepts(info.pass < kFlowPassesMax, "pass", index)) return;
  Channel(index).ContextSet(info.pass, info.context);
  Channel(index).algTables.Update(info.tables);
}

void CVideoFlowTq11::CmdStopFlow(std::uint64_t index) {
  sChannelInfoTq11& channel = Channel(index);
  std::ranges::fill(channel.engineContext, kFlowNoContext);
  channel.algTables = {};
  for (StatsConfig& stats : channel.statsConfig) stats = {};
  channel.ctf.input.Reset();
  channel.ctf.output.Reset();

  if (channel.jobPendingCnt) EngineDrain(channel);
  EngineJobsFree(channel);
  WaitingFramesDrop(channel);
  channel.heldPassBuf.Reset();

  runningMask_ &= ~Bit(index);
  channel.pyramidConfig = {};  // Odometry's scale stays as the host has set it, also after a pause.
  channel.Post(FLOWBASE_EVENT_STOP);
  SignalIfFramesWait();
}

// The task cannot return to its message loop during a command, so it fetches the acknowledgements itself.
void CVideoFlowTq11::EngineDrain(sChannelInfoTq11& channel) {
  channel.Post(FLOWBASE_EVENT_STOP_PENDING);
  WaitingJobsCancel(channel);
  CPipe* acknowledgements = Input(inputPins_.Index(channel.channel, 0, FLOWBASE_INPUT_JOB_ACK));
  for (int round = 0; round < kStopRounds && channel.jobPendingCnt; ++round) {
    KS_delay(0, kStopRoundMs);
    for (ffwMsg message; acknowledgements && acknowledgements->Pend(&message, 0) == 0;)
      CmdProcessor(message.command.code, message.length - sizeof message.command.code, 0, message.command.data);
  }
  if (channel.jobPendingCnt == 0) return;
  if (dbgLevels_[1] >= kDbgErrors) FLOW_ERROR("No response from ispEngine for ch=%ld!!!\n", long{channel.channel});
  if (channel.engineClient) channel.engineClient->JobsAbandon();  // Their buffers are about to be returned.
  channel.Post(FLOWBASE_EVENT_STOP_TIMEOUT);
}

void CVideoFlowTq11::CmdEnableDma(std::uint64_t index, const FlowCmd::DmaEnable& dma) {
  if (!Accepts(dma.group < kFlowDmaGroups && dma.bit < 32, "DMA", index)) return;
  std::uint32_t& mask = Channel(index).dmaEn[dma.group];
  mask = dma.enable ? mask | Bit(dma.bit) : mask & ~Bit(dma.bit);
}

void CVideoFlowTq11::CmdStatsBufferConfig(std::uint64_t index, const FlowCmd::StatsBuffer& stats) {
  Channel(index).statsConfig[stats.instance != 0] = {stats.info, CBufferRef::Share(stats.info.shading.buffer)};
}

void CVideoFlowTq11::CmdConfigOutStreamSelect(std::uint64_t index, const FlowCmd::OutStreamSelect& output) {
  if (!Accepts(output.select < kFlowOutStrmSelects && output.pass < kFlowPassesMax, "output selection", index)) return;
  sChannelInfoTq11& channel = Channel(index);
  std::uint8_t& selected = channel.outSel[output.pass];
  selected = output.enable ? selected | Bit(output.select) : selected & ~Bit(output.select);
  if (!output.enable || output.select == FLOWBASE_OUT_STRM_RSCL) return;
  const std::uint32_t streams = output.select == FLOWBASE_OUT_STRM_BES ? channel.numBesStrm : 1;
  for (std::uint32_t i = 0; i < streams; ++i) channel.outStrm[output.select][i].toSink = output.toSink;
}

void CVideoFlowTq11::CmdConfigOutStrm(std::uint64_t index, const FlowCmd::OutStreams& streams) {
  constexpr std::uint32_t kOutputBits = (Bit(2 * kFlowOutStrmsMax) - 1) << kBesOutput0;
  if (!Accepts(streams.select < kFlowOutStrmSelects && streams.count <= kFlowOutStrmsMax, "output streams", index))
    return;
  sChannelInfoTq11& channel = Channel(index);
  std::copy_n(streams.configs, streams.count, channel.outStrm[streams.select]);
  if (streams.select != FLOWBASE_OUT_STRM_BES) return;
  channel.numBesStrm = streams.count;
  std::uint32_t& mask = channel.dmaEn[FLOWBASE_DMA_BES];
  mask = (mask & ~kOutputBits) | BesOutputBits({streams.configs, streams.count});
}

void CVideoFlowTq11::CmdStartCTF(std::uint64_t index, const FlowCmd::CTFStart& start) {
  sChannelInfoTq11& channel = Channel(index);
  Ctf& ctf = channel.ctf;
  ctf.enable = start.first;
  ctf.second = start.second;
  ctf.format = start.format;
  ctf.pack = start.pack;
  ctf.size = start.size;
  ctf.start = true;
  if (start.first) channel.dmaEn[FLOWBASE_DMA_NOI] |= Bit(kNoiRead0) | Bit(kNoiWrite0);
  if (start.second) channel.dmaEn[FLOWBASE_DMA_NOI] |= Bit(kNoiRead1) | Bit(kNoiWrite1);
  for (CBufferRef* reference : {&ctf.input, &ctf.output})
    if (!*reference) *reference = BufferTake(index, VFLOWTq11_BUFFER_POOL_CTF);
}

// The references stay until the channel stops.
void CVideoFlowTq11::CmdStopCTF(std::uint64_t index) {
  Channel(index).ctf.enable = false;
  Channel(index).dmaEn[FLOWBASE_DMA_NOI] &= ~(Bit(kNoiRead0) | Bit(kNoiRead1) | Bit(kNoiWrite0) | Bit(kNoiWrite1));
}

void CVideoFlowTq11::CmdEnableOptionalPipeDst(std::uint64_t index, std::uint32_t dstEn) {
  Channel(index).dstEn = WithScalers(Channel(index), dstEn);
}

void CVideoFlowTq11::CmdEnableBEIF(std::uint64_t index, bool enable) {
  std::uint32_t& dstEn = Channel(index).dstEn;
  dstEn = enable ? dstEn | FLOWBASE_DST_BEIF : dstEn & ~FLOWBASE_DST_BEIF;
}

void CVideoFlowTq11::CmdSetVIODownScaleFactor(std::uint64_t index, std::uint16_t scale) {
  sChannelInfoTq11& channel = Channel(index);
  const std::uint32_t factor = scale >> 10;
  channel.vioScale = scale;
  channel.vio.level = factor == 1 || factor == 2 ? 0 : factor == 4 ? 1 : factor == 8 ? 2 : 3;
  if (channel.pyramidConfig.pyrEnable)
    channel.vio.size = Halved(channel.pyramidConfig, factor == 1 ? 0 : channel.vio.level + 1);
}
