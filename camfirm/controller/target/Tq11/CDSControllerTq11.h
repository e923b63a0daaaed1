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

  void ProcessBackEndInit() override;
  void ProcessBackEndDeInit() override;
  int ChannelSetup(std::uint64_t channel) override;
  int ChannelTearDown(std::uint64_t channel) override;

 protected:
  int CommandRun(CmdContext& command) override;
#define COMMAND_TOPIC(topic) COMMAND_TOPIC_DECLARE(topic)
#include "camfirm/controller/target/Tq11/commands/Topics.inc"
#undef COMMAND_TOPIC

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
