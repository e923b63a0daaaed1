/*
 * Builds a whole image flow on a test board and takes it apart again. create() powers the board,
 * then makes the buffer pools, the engine, the services and the flow inside one task. The
 * destructor deletes them in the reverse order, because each was made on top of the earlier ones.
 * Between the two, a test brings channels up and down, with setUpChannel() and tearDownChannel()
 * as a pair.
 */
#pragma once

#include <map>
#include <string>

#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/common/imageflow/FlowWiring.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDynamicManagerSynch.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolStatic.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/protocol/PoolKind.h"
#include "camfirm/service/CServices.h"
#include "camfirm/service/CTuningParamService.h"
#include "tests/camfirm/BoardTest.h"
#include "tests/camfirm/ExtraHeap.h"

// The flow with its back end, on the real engine and services. Every camera has the placeholder sensor. The flow's
// operations wait for other tasks, so tests call them through inTask().
class ImageFlowTest : public BoardTest {
 protected:
  void create() {
    powerOn();
    inTask([this] {
      CEnvironment& env = *environment;
      pools = new CBufferPoolDynamicManagerSynch("PoolMan", nullptr, 40, env.ChannelManagerGet("BUF_H2T"),
                                                 env.ChannelIndexGet("BUF_H2T"), env.ChannelManagerGet("BUF_T2H"),
                                                 env.ChannelIndexGet("BUF_T2H"), 4 * kPoolStride, false);
      configurator->CreateISPEngine(30);
      services = new CServices("Services", nullptr);
      CTuningParamService::instance->DefaultTuningParamRegister(CSensorTuningParam::Create("Tuning", services));
      flow = new CImageFlowTq11("Flow", nullptr, 45, pools, 4);
      for (std::uint64_t channel = 0; channel < 4; ++channel) flow->ICGet(channel)->SensorInstall(channel, 0xbeef);
      flow->CreateProcessBackEnd();
      flow->Setup();
      flow->SetupAE();
      flow->SetupAWB();
      flow->Start();
    });
  }

  ~ImageFlowTest() override {
    // A test that never called create() has no flow, and so nothing to delete.
    if (!flow) return;
    inTask([this] {
      delete flow;
      delete services;
      configurator->DeleteISPEngine();
      delete pools;
    });
  }

  // As the controller does.
  void setUpChannel(std::uint64_t channel, const std::map<std::uint32_t, CBufferPool*>& hostPools = {}) {
    // The hardware is started first and waited for only after Init(). Host pools go in between
    // ChannelSetup() and Bind(). The checks don't stop the function, so a failed setup still goes
    // on to Bind().
    flow->SetupHardware(channel);
    flow->Init(channel);
    flow->WaitHardware(channel);
    flow->BindICMotionCapture(channel);
    EXPECT_EQ(flow->ChannelSetup(channel, 3), 0);
    for (const auto& [id, pool] : hostPools) flow->BindDynamicBufferPool(channel, id, pool);
    EXPECT_EQ(flow->Bind(channel), 0);
  }
  void tearDownChannel(std::uint64_t channel) {
    flow->Unbind(channel);
    flow->ChannelTearDown(channel);
    // Not a strict mirror of the setup: the hardware goes down before DeInit(), although it also
    // came up before Init().
    flow->TeardownHardware(channel);
    flow->DeInit(channel);
  }

  static std::uint64_t sharedBlocks() { return CSharedMemory::instance->Outstanding(); }

  CBufferPoolDynamicManagerSynch* pools = nullptr;
  CServices* services = nullptr;
  CImageFlowTq11* flow = nullptr;
};

// Opens what a filter's pins are bound to.
struct Pins : CIOObject {
  // The member pointer is named through Pins, which grants access to a protected member, but its
  // type belongs to CIOObject. It therefore works on any filter, and no Pins object is needed.
  static CPipe* input(const CIOObject* filter, std::uint64_t index) { return (filter->*&Pins::Input)(index); }
  static CPipe* output(const CIOObject* filter, std::uint64_t index) { return (filter->*&Pins::Output)(index); }
  static CBufferPool* pool(const CIOObject* filter, std::uint64_t index) { return (filter->*&Pins::Pool)(index); }
  static bool started(const CIOObject* filter) { return !(filter->*&Pins::IsStopped)(); }
  static bool started(const CIOObject* filter, std::uint64_t channel) {
    return started(filter) && (filter->*&Pins::IsChannelStarted)(channel);
  }
};
