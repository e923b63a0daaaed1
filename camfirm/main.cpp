// Creates the environment, and a task that creates the controller of host commands. All else follows from commands.

#include "camfirm/controller/target/CDualStreamController.h"
#include "camfirm/ffw64_rtxc/ffw/CRoot.h"
#include "camfirm/ffw64_rtxc/ffw/CTaskPool.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CPlatformEnvironment.h"

namespace {

constexpr std::uint64_t kBootArguments = 20;
constexpr int kStartPriority = 64;
constexpr std::uint64_t kStartStack = 1024;

constexpr int kControllerPriority = 56;
constexpr std::uint64_t kCameras = 4;
constexpr bool kSharedCached = false;
constexpr bool kFillEmptyDescriptors = false;
constexpr bool kFixedClock = false;

// Looks the name up twice, once for the channel's manager and once for its index, so
// CEnvironment::instance must be set by then.
CDualStreamController::HostChannel HostChannel(const char* name) {
  return {CEnvironment::instance->ChannelManagerGet(name), CEnvironment::instance->ChannelIndexGet(name)};
}

void target_task() {
  // The pointer is not kept here. Created with new, the object is not on this task's stack and
  // outlives the task, which ends itself once the constructor has returned.
  new CDualStreamController("ISP", CRoot::Instance(), kControllerPriority,
                            {.io = HostChannel("IO"),
                             .ioT2H = HostChannel("IO_T2H"),
                             .bufH2T = HostChannel("BUF_H2T"),
                             .bufT2H = HostChannel("BUF_T2H")},
                            kSharedCached, kFillEmptyDescriptors, kCameras, kFixedClock);
  CTaskPool::instance->Terminate(0);
}

int go_application() {
  CTaskPool::instance->Spawn("MAIN", kStartPriority, kStartStack, target_task, nullptr, true);
  return 0;
}

}  // namespace

// The start's own context becomes the idle loop.
int main() {
  // This comes first because the later steps go through CTaskPool::instance and
  // CEnvironment::instance.
  CPlatformEnvironment::Create(kBootArguments, nullptr, /*pageWiring=*/false, /*handshakeOption=*/false,
                               /*mmuLogger=*/false);
  go_application();
  // Idling starts after the spawn, since this context does no further setup; the return below is
  // reached only if Idle comes back.
  CEnvironment::instance->Idle();
  return 0;
}
