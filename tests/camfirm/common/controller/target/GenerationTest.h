/*
 * Builds a generation of the controller on the test framework, with filters that answer from
 * fields and remember what they were told. The fixture has the pools first, then creates the
 * generation, which makes its flow, the shared filters and one capture filter per channel and
 * enters them in the channel information. Code of the base then sends commands to those filters,
 * and a test reads the outcome from their fields. The methods a generation has to supply mostly
 * just return 0.
 */
#pragma once

#include <utility>
#include <vector>

#include "camfirm/bases/CaptureCommands.h"
#include "camfirm/bases/ExposureCommands.h"
#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/common/controller/target/CHostCommand.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/filters/Algorithm/3A/CAEVorte.h"
#include "camfirm/filters/Algorithm/3A/CAFVorte.h"
#include "camfirm/filters/Algorithm/3A/CAWBVorte.h"
#include "camfirm/filters/Algorithm/3A/CToneCurve.h"
#include "tests/camfirm/common/controller/target/PoolManagerTest.h"

// A capture filter whose module and configurations the test makes up.
struct TestCapture : CICBase {
  // Run is called during construction, where an override in a derived class wouldn't be reached;
  // final rules one out.
  TestCapture(CObject* parent, std::uint64_t channel) : CICBase("IC", parent, 29, channel, 1, kCICPools) { Run(); }
  int Run() final { return Spawn(4096, 0, nullptr, false); }

  // Answers go out through the pointer carried in the command, so a test must set the fields
  // before the code under test asks. Codes that aren't handled here return 0 as well.
  int CmdProcessor(std::int32_t code, std::uint64_t, std::uint64_t, void* data) override {
    const CChannelCmd command(data);
    if (code == ICCmd::HwInfoGet::kCode) *command.Get<ICCmd::HwInfoGet>().answer = hardware;
    if (code == ICCmd::ConfigurationGet::kCode) *command.Get<ICCmd::ConfigurationGet>().answer = configuration;
    if (code == ICCmd::QudraFullResCaptureEnable::kCode)
      quadraMode = command.Get<ICCmd::QudraFullResCaptureEnable>().value;
    if (code == ICCmd::PropertyWrite::kCode) {
      const auto property = command.Get<ICCmd::PropertyWrite>();
      properties.emplace_back(property.id, property.value);
    }
    return 0;
  }

  sCICHwInfo hardware;
  sCICConfigurationGet configuration;
  std::uint32_t quadraMode = 0;
  // Id and value of each property write, in order of arrival.
  std::vector<std::pair<std::uint32_t, std::uint32_t>> properties;
};

// An exposure filter that remembers the frames it was given.
struct TestExposure : CAEVorte {
  using CAEVorte::CAEVorte;

  int CmdProcessor(std::int32_t code, std::uint64_t, std::uint64_t, void* data) override {
    // Other commands are accepted with 0 and not passed on to CAEVorte.
    if (code != AECmd::VirtualFrameSizeSet::kCode) return 0;
    const auto frames = CChannelCmd(data).Get<AECmd::VirtualFrameSizeSet>();
    minFrameSize = frames.minFrameSize;
    maxFrameSize = frames.maxFrameSize;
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
    new CSystemConfigurator("SysConfigurator", this);
    // The flow is set up, its white balance included, before the loop below calls AWBGet.
    flow_ = new CImageFlowTq11("Flow", this, 45, pools, channels_);
    flow_->CreateProcessBackEnd();
    flow_->Setup();
    flow_->SetupAWB();
    auto* focus = new CAFVorte("AF", this, 48, 0, channels_);
    auto* toneCurve = new CToneCurve("ToneCurve", this, 56);
    exposure = new TestExposure("AE", this, 48, AE_USECASE_REAR_FOUR);
    // Exposure, focus and tone curve are one object for all channels, so a frame size set through
    // any channel ends up in the same exposure filter. Capture filters are separate, and their
    // array relies on channels_ being no more than 4.
    for (std::uint64_t channel = 0; channel < channels_; ++channel) {
      sDSCChannelInfo& info = Channel(channel);
      info.capture = capture[channel] = new TestCapture(this, channel);
      info.ae = exposure;
      info.af = focus;
      info.awb = flow_->AWBGet(channel);
      info.toneCurve = toneCurve;
    }
  }
  ~TestGeneration() override { delete flow_; }

  int OutputConfigSet(sDSCChannelInfo&) override { return 0; }
  int RawReprocessConfigurationUpdate(sDSCChannelInfo&, const HostMetaData&, bool) override { return 0; }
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
  // Notes the command before refusing it. A test that wants the base's own handling has to call
  // that by its qualified name.
  int ChannelCommand(const CHostCommand& command, bool) override {
    commands.push_back({command.Code(), command.Channel(), command.Length()});
    return command.Code() == refused ? kFailed : 0;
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

  // Keeps the header's values and not the command, which is a view of memory that may be written
  // again. Equality goes member by member, so whole lists can be compared.
  struct Command {
    std::uint16_t code;
    std::uint16_t channel;
    std::uint32_t length;
    bool operator==(const Command&) const = default;
  };
  TestCapture* capture[4];
  TestExposure* exposure;
  std::vector<Command> commands;
  // The one code that ChannelCommand answers with kFailed.
  std::uint16_t refused = 0;
};

class GenerationTest : public PoolManagerTest {
 protected:
  GenerationTest() {
    firmware([this] { generation = new TestGeneration(nullptr, pools); });
  }
  // Runs before the destructor of PoolManagerTest, so the generation is gone when the pools it was
  // given are deleted.
  ~GenerationTest() override {
    firmware([this] { delete generation; });
  }

  sDSCChannelInfo& channel(std::uint64_t number) { return generation->Channel(number); }

  TestGeneration* generation = nullptr;
};
