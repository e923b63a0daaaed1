// The life of tasks, their priorities and their pauses.

#include <algorithm>
#include <span>

#include "standins/rtxc/Kernel.h"

using namespace rtxc;

namespace {
// rtxc_task_stack_watermark() looks for the first byte that differs from this.
constexpr std::byte kUntouched{0xa5};  // what a stack is filled with
}

// Numbers go round, so that one who asks after an ended task doesn't soon meet another in its place.
TaskId KS_alloc_task() {
  Masked masked;
  const long count = static_cast<long>(kernel.tasks.count());
  for (long i = 0; i < count; ++i) {
    // Begins after the number given last and wraps: with 4 tasks, 4 is followed by 4 % 4 + 1 = 1.
    // Number 0, the boot context, is never given out. If no task is free the result is 0.
    kernel.lastTask = kernel.lastTask % count + 1;
    Task& task = kernel.tasks[kernel.lastTask];
    if (task.state != TaskState::kFree) continue;
    task.state = TaskState::kDormant;
    return kernel.lastTask;
  }
  return 0;
}

void KS_deftask(long number, int priority, void* stack, std::uint64_t size, void (*entry)()) {
  Task& task = kernel.tasks[number];
  // Kept below kLeastUrgent, so that every defined task precedes the boot context.
  task.ownPriority = task.priority = std::min(priority, Task::kLeastUrgent - 1);
  task.stack = static_cast<std::byte*>(stack);
  task.stackBytes = size;
  task.entry = entry;
  // Cleared here, so KS_deftask_arg() has to come after KS_deftask().
  task.argument = nullptr;
  // Overwrites the whole stack, so it must be done before KS_execute() has a context created on
  // it. A null stack goes with size 0, and nothing is filled.
  std::fill_n(task.stack, size, kUntouched);
}

void KS_deftask_arg(TaskId task, void* argument) { kernel.tasks[task].argument = argument; }

// Every context keeps the floating-point registers: compilers use them to copy memory, in handlers as well.
void KS_deffpu(long) {}

void KS_execute(long number) {
  Masked masked;
  Task& task = kernel.tasks[number];
  // Starts only a task that was allocated and hasn't been started; a second call does nothing.
  if (task.state != TaskState::kDormant) return;
  portCreate(task);
  task.state = TaskState::kReady;
  kernel.wake(task, 0);
  kernel.schedule();
}

void KS_suspend(long number) {
  Masked masked;
  Task& task = kernel.task(number);
  kernel.endWait(task);
  task.state = TaskState::kSuspended;
  kernel.schedule();
}

void KS_terminate(long number) {
  Masked masked;
  Task& task = kernel.tasks[number];
  // A task must be suspended before it can be ended; in any other state the call has no effect.
  if (task.state != TaskState::kSuspended) return;
  while (task.held) kernel.releaseResource(*task.held);
  // Comes after the release of what the task held, so that waiters get their resources and no
  // resource keeps an owner that is gone.
  portDelete(task);
  task.state = TaskState::kFree;
  kernel.schedule();
}

TaskId KS_inqtask() { return kernel.tasks.number(*kernel.current); }
void* KS_inqtask_arg(TaskId task) { return kernel.task(task).argument; }
int KS_inqpriority(TaskId task) { return kernel.task(task).ownPriority; }

void KS_defpriority(long number, int priority) {
  Masked masked;
  Task& task = kernel.task(number);
  task.ownPriority = std::min(priority, Task::kLeastUrgent - 1);
  // Works out the priority in effect: a task set to 30 while a waiter of priority 12 lends it its
  // own runs at 12.
  kernel.settlePriority(&task);
  kernel.schedule();
}

void KS_delay(long number, Ticks ticks) {
  Masked masked;
  Task& task = kernel.task(number);
  // Only a task in the ready list can be paused; one that already waits keeps its wait and its
  // time-out.
  if (ticks <= 0 || task.list != &kernel.ready) return;
  kernel.park(task, nullptr, ticks);
  kernel.schedule();
}

void KS_yield() {
  Masked masked;
  // Being made ready anew gives the caller a later turn, which puts it behind others of the same
  // priority.
  kernel.wake(*kernel.current, 0);
  kernel.schedule();
}

void* rtxc_task_tcb(TaskId task) { return &kernel.task(task); }

std::uint32_t rtxc_task_state(long number) {
  Masked masked;
  const Task& task = kernel.task(number);
  // Waiting isn't read from the state but worked out: the task counts as ready, yet isn't in the
  // ready list.
  const bool waits = task.state == TaskState::kReady && task.list != &kernel.ready;
  return static_cast<std::uint32_t>(waits ? TaskState::kWaiting : task.state);
}

std::uint64_t rtxc_task_stack_watermark(long number) {
  const Task& task = kernel.task(number);
  const std::span stack(task.stack, task.stackBytes);
  // Stacks grow downwards, so the untouched bytes are at the low end: if the first 3000 of 4096
  // still have the fill value, 1096 have been used.
  return stack.end() - std::ranges::find_if(stack, [](std::byte b) { return b != kUntouched; });
}
