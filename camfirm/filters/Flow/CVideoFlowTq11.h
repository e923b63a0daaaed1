#pragma once

#include <optional>

#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/filters/Flow/CFlowBase.h"

struct sChannelInfoTq11;
struct sIspPipelineInfoTq11;
struct sMetaData;

// The outputs that follow those of eFlowBaseOutput.
enum eVFlowTq11Output : std::uint64_t {
  VFLOWTq11_OUTPUT_PYR = 4,
  VFLOWTq11_OUTPUT_VIO = 5,
  VFLOWTq11_OUTPUT_BLURM = 6,
  VFLOWTq11_OUTPUTS
};

// The pools of each channel. One that is not bound counts as empty.
enum eVFlowTq11Pool : std::uint64_t {
  VFLOWTq11_BUFFER_POOL_BES0 = 0,
  VFLOWTq11_BUFFER_POOL_BES1 = 1,
  VFLOWTq11_BUFFER_POOL_BES_ALTERNATE = 2,
  VFLOWTq11_BUFFER_POOL_CLR = 3,
  VFLOWTq11_BUFFER_POOL_BAYER = 4,
  VFLOWTq11_BUFFER_POOL_CLR_ALTERNATE = 5,
  VFLOWTq11_BUFFER_POOL_ALG_DATA = 6,  // of sFlowAlgDataBundle
  VFLOWTq11_BUFFER_POOL_HITH = 8,
  VFLOWTq11_BUFFER_POOL_FPC = 9,
  VFLOWTq11_BUFFER_POOL_AFE = 10,
  VFLOWTq11_BUFFER_POOL_DPC = 11,
  VFLOWTq11_BUFFER_POOL_CTF = 12,
  VFLOWTq11_BUFFER_POOL_STATS = 13,
  VFLOWTq11_BUFFER_POOL_FD = 14,
  VFLOWTq11_BUFFER_POOL_VIS_RESPONSE = 15,
  VFLOWTq11_BUFFER_POOL_VIS_IMAGE = 16,
  VFLOWTq11_BUFFER_POOL_VIS_RAW_RESIZE = 17,
  VFLOWTq11_BUFFER_POOL_VIS_KEY_POINTS = 18,
  VFLOWTq11_BUFFER_POOL_RAW_PROC = 19,
  VFLOWTq11_BUFFER_POOL_RAW_PROC_LOCAL = 20,
  VFLOWTq11_BUFFER_POOL_RSM = 21,
  VFLOWTq11_BUFFER_POOL_MSMBNR = 22,
  VFLOWTq11_BUFFER_POOL_PYR_LUMA = 23,
  VFLOWTq11_BUFFER_POOL_PYR_CHROMA = 24,
  VFLOWTq11_BUFFER_POOL_RSCL = 25,
  VFLOWTq11_BUFFER_POOL_FPC_HOST = 26,
  VFLOWTq11_BUFFER_POOL_CLR_BE = 27,
  VFLOWTq11_BUFFER_POOLS
};

// The flow of generation 11. There are two: the first for preview and video, the second for stills. FlowOutputs.h
// describes what they send.
class CVideoFlowTq11 : public CFlowBase {
 public:
  CVideoFlowTq11(const char* name, CObject* parent, int priority, std::uint64_t channels, std::uint64_t outChannels);
  ~CVideoFlowTq11() override;
  using CObject::Info;
  int Info() const override;

  int FDProcBufferConfig(const sFlowBaseFDProcBufferInfo* info, std::uint64_t channel) override;
  int SetVisProcDmaDstConfig(const sFlowBaseVisProcDmaDstConfigInfo* info, std::uint64_t channel) override;
  int SetHueMapDmaDstConfig(const sFlowBaseHueMapDmaDstConfigInfo* info, std::uint64_t channel) override;
  void ChannelStopped(std::uint64_t channel) override;

  // For the flow's own task. It does not wait, and returns no buffer from a pool that is empty.
  CBufferRef BufferTake(std::uint64_t channel, eVFlowTq11Pool slot) const;

 protected:
  sFlowFrameJob* GetPplInfo(const sFrameExtraInfo& info, std::uint64_t channel) override;
  ePrepared PrepareIspEngJob(std::uint64_t channel) override;
  void ProcessIspEngJobDone(std::uint32_t tag, bool aborted) override;
  void DropFrame(sFlowFrameJob& frame) override;
  void DumpHWRegisters(std::uint64_t channel, std::uint32_t offset, std::uint32_t count, std::uint16_t context,
                       bool direct) override;
  void DumpHWLutTables(std::uint64_t, std::uint32_t, std::uint32_t, std::uint32_t) override {}
  void ExtraCmdProcessor(std::int32_t code, const CChannelCmd& command) override;

  int CmdSetupFlow(std::uint64_t channel, const sFlowBaseSetupInfo& info) override;
  void CmdExitFlow(std::uint64_t channel) override;
  void CmdStartFlow(std::uint64_t channel, const sFlowBaseStartInfo& info) override;
  void CmdStopFlow(std::uint64_t channel) override;
  void CmdUpdateAlgData(std::uint64_t channel, const sFlowBaseAlgDataInfo& info) override;
  void CmdEnableDma(std::uint64_t channel, const FlowCmd::DmaEnable& dma) override;
  void CmdStatsBufferConfig(std::uint64_t channel, const FlowCmd::StatsBuffer& stats) override;
  void CmdConfigOutStrm(std::uint64_t channel, const FlowCmd::OutStreams& streams) override;
  void CmdConfigOutStreamSelect(std::uint64_t channel, const FlowCmd::OutStreamSelect& output) override;
  void CmdStartCTF(std::uint64_t channel, const FlowCmd::CTFStart& start) override;
  void CmdStopCTF(std::uint64_t channel) override;
  void CmdEnableOptionalPipeDst(std::uint64_t channel, std::uint32_t dstEn) override;
  void CmdEnableBEIF(std::uint64_t channel, bool enable) override;
  void CmdSetVIODownScaleFactor(std::uint64_t channel, std::uint16_t scale) override;

 private:
  using Job = sIspPipelineInfoTq11;

  sChannelInfoTq11& Channel(std::uint64_t index) const;
  CBufferPool* ChannelPool(std::uint64_t channel, eVFlowTq11Pool slot) const;

  // Preparing and starting.
  bool HasWorkingBuffers(const Job& job) const;
  std::optional<ePrepared> OutputBuffersTake(sChannelInfoTq11& channel, Job& job) const;
  bool ImageBuffersTake(sChannelInfoTq11& channel, Job& job) const;
  void JobSubmit(sChannelInfoTq11& channel, Job& job);
  void SubJobStart(sChannelInfoTq11& channel, const sFlowJobDescriptor& subJob, bool linked);
  void ChainStart(sChannelInfoTq11& channel, bool endsWithFrame);
  void WaitingJobStart(sChannelInfoTq11& channel);

  // Completion.
  void SubJobDone(sChannelInfoTq11& channel, Job& job);
  void JobFinish(sChannelInfoTq11& channel, Job& job);
  Job* HeldJobOf(const sChannelInfoTq11& channel, const Job& job) const;
  void JobRetire(sChannelInfoTq11& channel, Job& job);
  void OutputFrame(sChannelInfoTq11& channel, const Job& job);
  void PyramidOutput(const sChannelInfoTq11& channel, const Job& job, const sMetaData& meta);
  void RescaleOutput(const sChannelInfoTq11& channel, const Job& job, const sMetaData& meta);
  void OutputAlgData(Job& job);
  void AlgDataPost(const Job& job, bool dropped);

  // Freeing and stopping.
  void FreePplResource(Job* job, sChannelInfoTq11& channel);
  void HeldJobsFree(sChannelInfoTq11& channel, std::uint32_t frameNum);
  void WaitingFramesDrop(sChannelInfoTq11& channel);
  void WaitingJobsCancel(sChannelInfoTq11& channel);
  void EngineDrain(sChannelInfoTq11& channel);
  void EngineJobsFree(sChannelInfoTq11& channel);
  void EngineLeave(sChannelInfoTq11& channel);

  CTypedPool<Job> jobPool_;
};
