#pragma once

#include "camfirm/filters/Flow/CFlowBase.h"

struct sChannelInfoTq11;
struct sIspPipelineInfoTq11;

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

  // UNBUILT: everything below. A frame job is released at once.
  void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t infoLength,
                       void* info) override {
    CIOObject::BufferProcessor(pin, count, buffers, infoLength, info);
  }

 protected:
  sFlowFrameJob* GetPplInfo(const sFrameExtraInfo&, std::uint64_t) override { return nullptr; }
  ePrepared PrepareIspEngJob(std::uint64_t) override { return ePrepared::Idle; }
  void ProcessIspEngJobDone(std::uint32_t) override {}
  void DropFrame(sFlowFrameJob&) override {}
  void DumpHWRegisters(std::uint64_t, std::uint32_t, std::uint32_t, std::uint16_t, bool) override {}
  void DumpHWLutTables(std::uint64_t, std::uint32_t, std::uint32_t, std::uint32_t) override {}
  int CmdSetupFlow(std::uint64_t, const sFlowBaseSetupInfo&) override { return 0; }
  void CmdExitFlow(std::uint64_t) override {}
  void CmdStartFlow(std::uint64_t, const sFlowBaseStartInfo&) override {}
  void CmdStopFlow(std::uint64_t) override {}
  void CmdUpdateAlgData(std::uint64_t, const sFlowBaseAlgDataInfo&) override {}
  void CmdEnableDma(std::uint64_t, const FlowCmd::DmaEnable&) override {}
  void CmdStatsBufferConfig(std::uint64_t, const FlowCmd::StatsBuffer&) override {}
  void CmdConfigOutStrm(std::uint64_t, const FlowCmd::OutStreams&) override {}
  void CmdConfigOutStreamSelect(std::uint64_t, const FlowCmd::OutStreamSelect&) override {}
  void CmdStartCTF(std::uint64_t, const FlowCmd::CTFStart&) override {}
  void CmdStopCTF(std::uint64_t) override {}
};
