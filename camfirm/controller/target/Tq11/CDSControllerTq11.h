#pragma once

#include <cstdint>

#include "camfirm/controller/target/Tq8/CDSControllerTq8.h"

class CAICamProc;
class CBufferPoolStatic;
class CDcnAttnTq11;
class CFDDcnProc;
class CIspEngineAgent;
class CPDEProc;
class CVideoBufferPoolDynamicDummy;
class CVideoFlowTq11;
class CVioProcTq11;

// The controller of generation 11, "MSC". It also creates and deletes the processing back end.
class CDSControllerTq11 : public CDSControllerTq8 {
 public:
  CDSControllerTq11(const char* name, CObject* parent, int priority, bool sharedCached,
                    CBufferPoolDynamicManager* poolManager, std::uint64_t channels, bool print, bool fixedClock);
  ~CDSControllerTq11() override;
  static CDSControllerBase* ControllerCreate(const char* name, CObject* parent, int priority, bool sharedCached,
                                             CBufferPoolDynamicManager* poolManager, std::uint64_t channels, bool print,
                                             bool fixedClock);

  int ProcessDataFile(sDSCChannelInfo& info, CHostCommand& command) override;
  int RawReprocessConfigurationUpdate(sDSCChannelInfo& info, sCIspMetaDataShared* metadata, bool force) override;
  void DetermineFlowType(sDSCChannelInfo& info) override;
  void PipelineFrequencyRequest(sDSCChannelInfo& info) override;
  void SensorInterfacesConfig(sDSCChannelInfo& info) override;
  void PostCameraStopConfig(sDSCChannelInfo& info) override;
  void ProcessBackEndInit() override;
  void ProcessBackEndDeInit() override;
  int PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value) override;
  int PropertyRead(std::uint64_t channel, std::uint32_t id, std::uint32_t* value) override;
  int ChannelCommand(uCIspCmd* record, std::uint32_t length, std::uint32_t* replyLength, std::uint32_t* auxiliary,
                     bool embedded) override;
  int ChannelConfigSelect(std::uint64_t channel, std::uint32_t configuration, std::uint32_t contextSwitch,
                          eContextSwitchConfiguration context) override;
  int ChannelSetup(std::uint64_t channel) override;
  int ChannelTearDown(std::uint64_t channel) override;
  int PerformDiagnosis(sDSCChannelInfo& info, std::uint32_t mode, std::uint32_t argument) override;
  void SetMultiCamBit(std::uint32_t channel, std::uint32_t channelMask, bool set) override;
  int ProcWindowRegionSet(std::uint64_t channel, std::uint32_t mode) override;
  void UpdateLTMParam(std::uint64_t channel, const sBTRect& area) override;
  int FEStatPipeInit(std::uint64_t channel, std::uint32_t mode, CFEStat* statistics) override;

 protected:
  CmdResult Group01(CmdContext& command);
  CmdResult Group02(CmdContext& command);
  CmdResult Group0d(CmdContext& command);
  CmdResult Group10(CmdContext& command);
  CmdResult Group20(CmdContext& command);
  CmdResult Group30(CmdContext& command);
  CmdResult Group31(CmdContext& command);
  CmdResult Group50(CmdContext& command);
  CmdResult Group60(CmdContext& command);

  bool backEndExists_ = false;  // the rest exists only while it does
  CBufferPoolStatic* processDescriptors_ = nullptr;
  CBufferPoolStatic* processInfo_ = nullptr;
  CVideoBufferPoolDynamicDummy* videoDummyPool_ = nullptr;
  CVideoFlowTq11* videoFlow_ = nullptr;
  CVideoFlowTq11* stillFlow_ = nullptr;
  CIspEngineAgent* userAgent_ = nullptr;
  CFDDcnProc* faceNetwork_ = nullptr;
  CDcnAttnTq11* attentionNetwork_ = nullptr;
  CAICamProc* diduv_ = nullptr;
  CVioProcTq11* odometry_ = nullptr;
  CPDEProc* depth_ = nullptr;
};
