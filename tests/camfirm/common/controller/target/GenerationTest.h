#pragma once

#include <utility>
#include <vector>

#include "camfirm/bases/CICBase.h"
#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/common/controller/target/CHostCommand.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/filters/Algorithm/3A/CAEVorte.h"
#include "camfirm/filters/Algorithm/3A/CAWBVorte.h"
#include "tests/camfirm/common/controller/target/PoolManagerTest.h"

// A capture filter whose module and configurations the test makes up.
struct TestCapture : CICBase {
  using CICBase::CICBase;

  int HwInfoGet(std::uint64_t, sCICHwInfo* answer, bool) override {
    *answer = hardware;
    return 0;
  }
  int ConfigurationGet(std::uint64_t, std::uint32_t, sCICConfigurationGet* answer,
                       eContextSwitchConfiguration) override {
    *answer = configuration;
    return 0;
  }
  int QudraFullResCaptureEnable(std::uint64_t, eCICQudraFullCaptureMode mode) override {
    quadraMode = mode;
    return 0;
  }
  int PropertyWrite(std::uint64_t, std::uint32_t id, std::uint32_t value) override {
    properties.emplace_back(id, value);
    return 0;
  }

  sCICHwInfo hardware;
  sCICConfigurationGet configuration;
  std::uint32_t quadraMode = 0;
  std::vector<std::pair<std::uint32_t, std::uint32_t>> properties;
};

// An exposure filter that remembers the frames it was given.
struct TestExposure : CAEVorte {
  using CAEVorte::CAEVorte;

  int VirtualFrameSizeSet(std::uint64_t, std::uint32_t, std::uint32_t min, std::uint32_t max, std::uint32_t,
                          bool) override {
    minFrameSize = min;
    maxFrameSize = max;
    return 0;
  }

  std::uint32_t minFrameSize = 0;
  std::uint32_t maxFrameSize = 0;
};

// The base with all of it open, and the least of a generation.
struct TestGeneration : CDSControllerBase {
  TestGeneration(CObject* parent, CBufferPoolDynamicManager* pools)
      : CDSControllerBase("MSC", parent, true, pools, 4, false, false) {
    CommonInitialization();
    flow_ = new CImageFlowTq11("Flow", this, channels_);
    exposure = new TestExposure("AE", this);
    for (std::uint64_t channel = 0; channel < channels_; ++channel) {
      sDSCChannelInfo& info = Channel(channel);
      info.capture = capture[channel] = new TestCapture("IC", this);
      info.ae = exposure;
      info.af = flow_->AFGet(channel);
      info.awb = flow_->AWBGet(channel);
      info.toneCurve = flow_->ToneCurveGet(channel);
    }
  }

  int OutputConfigSet(sDSCChannelInfo&) override { return 0; }
  int RawReprocessConfigurationUpdate(sDSCChannelInfo&, sCIspMetaDataShared*, bool) override { return 0; }
  int OutputColorRangeConfig(sDSCChannelInfo&, eCIspVOutputColorRangeModes, eBackEndOutput) override { return 0; }
  int RawReprocessEnable(std::uint64_t, bool) override { return 0; }
  int CropRegionSet(sDSCChannelInfo&) override { return 0; }
  int StaticDPCSetup(sDSCChannelInfo&) override { return 0; }
  int DefaultConfigurationSetup(sDSCChannelInfo&) override { return 0; }
  int RestoreSettingsFromSetfile(sDSCChannelInfo&) override { return 0; }
  int FlowConfigurationApply(sDSCChannelInfo&) override { return 0; }
  int ChannelReset(std::uint64_t, std::uint32_t) override { return 0; }
  void Reset() override {}
  void Resume() override {}
  int Start() override { return 0; }
  int Stop() override { return 0; }
  int ChannelSetup(std::uint64_t) override { return 0; }
  int ChannelTearDown(std::uint64_t) override { return 0; }
  int ChannelStart(std::uint64_t) override { return 0; }
  int ChannelStop(std::uint64_t, bool) override { return 0; }
  void DMAInfo() const override {}
  int ChannelCommand(uCIspCmd* record, std::uint32_t length, std::uint32_t* replyLength, std::uint32_t* auxiliary,
                     bool) override {
    const CHostCommand command(record, length, replyLength, auxiliary);
    commands.push_back({command.Code(), command.Channel(), length});
    return command.Code() == refused ? kCommandFailed : 0;
  }

  using CDSControllerBase::AEMinMaxFrameRateSet;
  using CDSControllerBase::BufferOutputConfigure;
  using CDSControllerBase::BufferRecycleStart;
  using CDSControllerBase::BufferReturn;
  using CDSControllerBase::Channel;
  using CDSControllerBase::ChannelCommonInit;
  using CDSControllerBase::ChannelResetBase;
  using CDSControllerBase::ChannelSetupBase;
  using CDSControllerBase::ChannelTearDownBase;
  using CDSControllerBase::ComputeMaxZoomFactor;
  using CDSControllerBase::FDDisable;
  using CDSControllerBase::FDEnable;
  using CDSControllerBase::FDStart;
  using CDSControllerBase::FDStop;
  using CDSControllerBase::flow_;
  using CDSControllerBase::RawReprocessMetadataProcess;
  using CDSControllerBase::SetFileLoad;
  using CDSControllerBase::StatPixelOutputBufferConfigure;
  using CDSControllerBase::switches_;

  struct Command {
    std::uint16_t code;
    std::uint16_t channel;
    std::uint32_t length;
    bool operator==(const Command&) const = default;
  };
  TestCapture* capture[4];
  TestExposure* exposure;
  std::vector<Command> commands;
  std::uint16_t refused = 0;
};

class GenerationTest : public PoolManagerTest {
 protected:
  GenerationTest() {
    firmware([this] { generation = new TestGeneration(nullptr, pools); });
  }
  ~GenerationTest() override {
    firmware([this] { delete generation; });
  }

  sDSCChannelInfo& channel(std::uint64_t number) { return generation->Channel(number); }

  TestGeneration* generation = nullptr;
};
