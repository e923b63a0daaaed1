#pragma once

#include <cstdint>

#include "camfirm/controller/target/Tq8/CDSControllerTq8.h"

class CAICamProcKelbo1;
class CBufferPoolStatic;
class CDcnAttnTq11;
class CFDDcnProcTq11;
class CFlowBase;
class CIspEngineAgentTq11;
class CPDEProc;
class CVideoBufferPoolDynamicDummy;
class CVioProcTq11;
struct sHostMbnr;

// The controller of generation 11, "MSC". It also creates and deletes the processing back end.
class CDSControllerTq11 : public CDSControllerTq8 {
 public:
  CDSControllerTq11(const char* name, CObject* parent, int priority, bool sharedCached,
                    CBufferPoolDynamicManager* poolManager, std::uint64_t channels, bool print, bool fixedClock);
  ~CDSControllerTq11() override;
  static CDSControllerBase* ControllerCreate(const char* name, CObject* parent, int priority, bool sharedCached,
                                             CBufferPoolDynamicManager* poolManager, std::uint64_t channels, bool print,
                                             bool fixedClock);

  void ProcessBackEndInit() override;
  void ProcessBackEndDeInit() override;
  int ChannelSetup(std::uint64_t channel) override;
  int ChannelTearDown(std::uint64_t channel) override;
  int ChannelConfigSelect(std::uint64_t channel, std::uint32_t configuration, std::uint32_t contextSwitch,
                          eContextSwitchConfiguration context) override;
  int PerformDiagnosis(sDSCChannelInfo& info, std::uint32_t mode, std::uint32_t argument) override;
  // Fails for an unknown type, a file that is too short or not in shared memory, and a depth file before START.
  int ProcessDataFile(sDSCChannelInfo& info, const sCIspCmdChDataFileLoad& load) override;

  void DetermineFlowType(sDSCChannelInfo& info) override;
  int ProcWindowRegionSet(std::uint64_t channel, std::uint32_t mode) override;
  int RawReprocessConfigurationUpdate(sDSCChannelInfo& info, const HostMetaData& metadata, bool force) override;

  int PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value) override;
  int PropertyRead(std::uint64_t channel, std::uint32_t id, std::uint32_t* value) override;
  int FEStatPipeInit(std::uint64_t channel, std::uint32_t mode, CFEStat* statistics) override;
  void SetMultiCamBit(std::uint32_t channel, std::uint32_t channelMask, bool set) override;

  void PipelineFrequencyRequest(sDSCChannelInfo& info) override;
  void SensorInterfacesConfig(sDSCChannelInfo& info) override;
  void PreCameraStartConfig(sDSCChannelInfo& info) override;
  void PostCameraStopConfig(sDSCChannelInfo& info) override;
  void UpdateDecimationConfig(std::uint64_t channel) override;

 protected:
  int CommandRun(CmdContext& command) override;
#define COMMAND_TOPIC(topic) COMMAND_TOPIC_DECLARE(topic)
#include "camfirm/controller/target/Tq11/commands/Topics.inc"
#undef COMMAND_TOPIC

  bool backEndExists_ = false;    // the rest exists only while it does
  bool tilesCompressed_ = false;  // the pictures of the host's tiles, as it has described them last
  CBufferPoolStatic* processDescriptors_ = nullptr;
  CBufferPoolStatic* processInfo_ = nullptr;
  CVideoBufferPoolDynamicDummy* videoDummyPool_ = nullptr;
  CFlowBase* videoFlow_ = nullptr;
  CIspEngineAgentTq11* userAgent_ = nullptr;
  CFDDcnProcTq11* faceNetwork_ = nullptr;
  CDcnAttnTq11* attentionNetwork_ = nullptr;
  CAICamProcKelbo1* diduv_ = nullptr;
  CVioProcTq11* odometry_ = nullptr;
  CPDEProc* depth_ = nullptr;

  std::uint32_t debugWord_ = 0;  // set by the host, for a debugger to see

 private:
  bool GroupPropertyWrite(const sDSCChannelInfo& info, std::uint32_t id,
                          std::uint32_t value);  // true: it is dealt with
  void BackEndFiltersTake();
  void DutyCycleSelect(std::uint16_t frameRate);
  void PausedStreamKeep(const sDSCChannelInfo& info);
  void PausedSettingsRestore(sDSCChannelInfo& info) override;
  void PausedStreamRestore(sDSCChannelInfo& info) override;
  int MBNRRestore(const sDSCChannelInfo& info, sHostMbnr recorded, std::uint32_t useCase);
};
