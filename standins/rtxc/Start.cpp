// Creates the kernel's tables in one block of memory, and makes the context that starts it task 0.

#include <cstddef>

#include "standins/rtxc/Kernel.h"

using namespace rtxc;

namespace {

constexpr std::uint64_t kUsualTicksPerSecond = 1000;
constexpr std::size_t kMemoryBytes = 384 * 1024;  // nearly twice what the platform's table sizes take
alignas(std::max_align_t) constinit std::byte memory[kMemoryBytes];
constinit std::size_t memoryTaken = 0;

void timeOut(void* task) { kernel.wake(*static_cast<Task*>(task), kTooLate); }

}  // namespace

void* rtxc::takeMemory(std::size_t bytes) {
  constexpr std::size_t kUnit = alignof(std::max_align_t);
  bytes = (bytes + kUnit - 1) / kUnit * kUnit;
  if (bytes > kMemoryBytes - memoryTaken) portFail("no room for the kernel's tables");
  void* taken = memory + memoryTaken;
  memoryTaken += bytes;
  return taken;
}

void rtxc::forgetTables() {
  kernel = Kernel{};
  memoryTaken = 0;
}

// No operation uses partitions, nor signals as objects of their own.
void rtxc_partition_create(std::uint64_t) {}
void rtxc_signal_create(std::uint64_t) {}

void rtxc_mailbox_create(std::uint64_t count) { kernel.mailboxes.create(count); }
void rtxc_queue_create(std::uint64_t count) { kernel.queues.create(count); }
void rtxc_resource_create(std::uint64_t count) { kernel.resources.create(count); }
void rtxc_semaphore_create(std::uint64_t count) { kernel.semaphores.create(count); }
void rtxc_timer_create(std::uint64_t count) { kernel.timers.create(count); }
void rtxc_task_create(std::uint64_t count) { kernel.tasks.create(count); }

void rtxcinit() {
  Masked masked;
  kernel.ticksPerSecond = kUsualTicksPerSecond;
  for (Task& task : kernel.tasks) {
    task.alarm.ring = timeOut;
    task.alarm.owner = &task;
  }
  Task& boot = kernel.tasks[0];
  boot.state = TaskState::kReady;
  kernel.ready.add(boot);
  kernel.current = &boot;
  portStart(boot);
}
