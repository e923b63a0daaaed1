#include "camfirm/controller/target/CDualStreamController.h"

#include "camfirm/controller/target/CDualStreamControllerStrings.h"
#include "camfirm/controller/target/Tq11/CDSControllerTq11.h"

namespace {

constexpr std::uint64_t kStack = 14336;

}  // namespace

CDualStreamController::CDualStreamController(const char* name, CObject* parent, int priority, const HostChannels& host,
                                             bool sharedCached, bool fillEmptyDescriptors, std::uint64_t channels,
                                             bool fixedClock)
    : CDualStreamControllerBase(name, parent, priority, kStack, host, sharedCached, fillEmptyDescriptors, channels,
                                fixedClock) {
  Setup();
}

CDualStreamController::~CDualStreamController() { TearDown(); }

const char* CDualStreamController::CmdStringGet(std::uint32_t code) { return CommandString(*this, code); }

CDSControllerBase* CDualStreamController::ControllerCreate(const char* name, int priority,
                                                           CBufferPoolDynamicManager* poolManager, bool sharedCached,
                                                           std::uint64_t channels) {
  return CDSControllerTq11::ControllerCreate(name, this, priority, sharedCached, poolManager, channels, print_,
                                             fixedClock_);
}

void CDualStreamController::ControllerDelete(CDSControllerBase* controller) { delete controller; }
