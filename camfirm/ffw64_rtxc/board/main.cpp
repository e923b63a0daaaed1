/*
 * Creates the platform environment, spawns the MAIN task and then enters the idle loop, in that
 * order, as the task pool and the environment are reached through their global instances.
 */
#include "camfirm/ffw64_rtxc/ffw/CTaskPool.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CPlatformEnvironment.h"

namespace {

constexpr std::uint64_t kBootArguments = 20;
constexpr int kStartPriority = 64;
constexpr std::uint64_t kStartStack = 1024;

// MAIN has no work of its own.
void target_task() { CTaskPool::instance->Terminate(0); }

int go_application() {
  CTaskPool::instance->Spawn("MAIN", kStartPriority, kStartStack, target_task, nullptr, true);
  return 0;
}

}  // namespace

// The start's own context becomes the idle loop.
int main() {
  CPlatformEnvironment::Create(kBootArguments, nullptr, false, false, false);
  go_application();
  CEnvironment::instance->Idle();
  return 0;
}
