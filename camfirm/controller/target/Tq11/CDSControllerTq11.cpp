#include "camfirm/controller/target/Tq11/CDSControllerTq11.h"

#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/common/misc/CSystemConfiguratorTq11.h"
#include "camfirm/common/misc/Platform.h"

namespace {

constexpr int kFlowPriority = 45;

std::uint32_t RegisterImages() {
  if (PlatformIsOneOf({44, 45, 180, 181, 182, 183, 196})) return 27;
  return PlatformIsOneOf({80, 81, 82, 83}) ? 33 : 30;
}

}  // namespace

CDSControllerTq11::CDSControllerTq11(const char* name, CObject* parent, int priority, bool sharedCached,
                                     CBufferPoolDynamicManager* poolManager, std::uint64_t channels, bool print,
                                     bool fixedClock)
    : CDSControllerTq8(name, parent, priority, sharedCached, poolManager, channels, print, fixedClock) {
  new CSystemConfiguratorTq11("SysConfigurator", this, true);
  TracePoint(KTRACE_EVENT_MSC_SYSCONFIG_CREATED);
  CommonInitialization();
  flow_ = new CImageFlowTq11("Flow", this, kFlowPriority, poolManager, channels);
  for (std::uint64_t channel = 0; channel < channels; ++channel) Channel(channel).capture = flow_->ICGet(channel);
  TracePoint(KTRACE_EVENT_DSC_CREATED);
}

CDSControllerTq11::~CDSControllerTq11() = default;

CDSControllerBase* CDSControllerTq11::ControllerCreate(const char* name, CObject* parent, int priority,
                                                       bool sharedCached, CBufferPoolDynamicManager* poolManager,
                                                       std::uint64_t channels, bool print, bool fixedClock) {
  return new CDSControllerTq11(name, parent, priority, sharedCached, poolManager, channels, print, fixedClock);
}

void CDSControllerTq11::ProcessBackEndInit() {
  CSystemConfigurator::instance->CreateISPEngine(RegisterImages());
  flow_->CreateProcessBackEnd();
  backEndExists_ = true;
}

void CDSControllerTq11::ProcessBackEndDeInit() {
  flow_->DeleteProcessBackEnd();
  CSystemConfigurator::instance->DeleteISPEngine();
  backEndExists_ = false;
}

int CDSControllerTq11::ChannelSetup(std::uint64_t channel) {
  flow_->Init(channel);
  flow_->WaitHardware(channel);
  flow_->BindICMotionCapture(channel);
  return CDSControllerTq8::ChannelSetup(channel);
}

int CDSControllerTq11::ChannelTearDown(std::uint64_t channel) {
  CDSControllerTq8::ChannelTearDown(channel);
  flow_->TeardownHardware(channel);
  flow_->DeInit(channel);
  Channel(channel).flow.resumed = false;
  return 0;
}
