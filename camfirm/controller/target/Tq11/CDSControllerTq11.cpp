#include "camfirm/controller/target/Tq11/CDSControllerTq11.h"

#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/common/misc/CSystemConfiguratorTq11.h"

CDSControllerTq11::CDSControllerTq11(const char* name, CObject* parent, int priority, bool sharedCached,
                                     CBufferPoolDynamicManager* poolManager, std::uint64_t channels, bool print,
                                     bool fixedClock)
    : CDSControllerTq8(name, parent, priority, sharedCached, poolManager, channels, print, fixedClock) {
  new CSystemConfiguratorTq11("SysConfigurator", this, true);
  TracePoint(KTRACE_EVENT_MSC_SYSCONFIG_CREATED);
  CommonInitialization();
  flow_ = new CImageFlowTq11("Flow", this, channels);
  for (std::uint64_t channel = 0; channel < channels; ++channel) Channel(channel).capture = flow_->ICGet(channel);
  TracePoint(KTRACE_EVENT_DSC_CREATED);
}

CDSControllerTq11::~CDSControllerTq11() = default;

CDSControllerBase* CDSControllerTq11::ControllerCreate(const char* name, CObject* parent, int priority,
                                                       bool sharedCached, CBufferPoolDynamicManager* poolManager,
                                                       std::uint64_t channels, bool print, bool fixedClock) {
  return new CDSControllerTq11(name, parent, priority, sharedCached, poolManager, channels, print, fixedClock);
}

void CDSControllerTq11::ProcessBackEndInit() { backEndExists_ = true; }

void CDSControllerTq11::ProcessBackEndDeInit() { backEndExists_ = false; }

int CDSControllerTq11::ChannelTearDown(std::uint64_t channel) {
  CDSControllerTq8::ChannelTearDown(channel);
  Channel(channel).flow.resumed = false;
  return 0;
}
