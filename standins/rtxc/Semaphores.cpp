// A semaphore keeps one signal at most. A task can wait for several semaphores at once, and takes the first signal.

#include <utility>

#include "standins/rtxc/Kernel.h"

namespace rtxc {

void Kernel::signal(long number) {
  if (Task* waiter = waiterOf(number))
    wake(*waiter, number);
  else
    semaphores[number].signalled = true;
}

long Kernel::waitAny(const long* list, long time) {
  for (const long* number = list; *number; ++number) {
    Semaphore& semaphore = semaphores[*number];
    if (semaphore.signalled) {
      semaphore.signalled = false;
      return *number;
    }
    if (semaphore.waiter != current) enlist(*current, *number);
  }
  if (time == 0) return kTooLate;
  park(*current, nullptr, time);
  current->semaphores = list;
  return sleep();
}

// A task stays enlisted when its wait ends, since most wait for the same semaphores again.
void Kernel::enlist(Task& task, SemaphoreId number) {
  Semaphore& semaphore = semaphores[number];
  if (semaphore.waiter && semaphore.waiter != &task && semaphore.waiter->awaits(number))
    semaphore.shared = true;
  else
    semaphore.waiter = &task;
}

// Nearly every semaphore has one waiter at most, so that a list for each of them would not pay.
Task* Kernel::waiterOf(SemaphoreId number) {
  Semaphore& semaphore = semaphores[number];
  if (std::exchange(semaphore.shared, false)) {
    semaphore.waiter = nullptr;
    for (Task& task : tasks) {
      if (!task.awaits(number)) continue;
      semaphore.shared = semaphore.waiter != nullptr;
      if (!semaphore.waiter || task.precedes(*semaphore.waiter)) semaphore.waiter = &task;
    }
  }
  return semaphore.waiter && semaphore.waiter->awaits(number) ? semaphore.waiter : nullptr;
}

}  // namespace rtxc

using namespace rtxc;

void KS_signal(SemaphoreId semaphore) {
  Masked masked;
  kernel.signal(semaphore);
  kernel.schedule();
}

void KS_ISRsignal(SemaphoreId semaphore) { KS_signal(semaphore); }

void KS_pend(SemaphoreId semaphore) {
  Masked masked;
  kernel.semaphores[semaphore].signalled = false;
}

void KS_pendm(const SemaphoreId* semaphores) {
  for (; *semaphores; ++semaphores) KS_pend(*semaphores);
}

void KS_wait(SemaphoreId semaphore) { KS_waitt(semaphore, kForEver); }

KSRC KS_waitt(SemaphoreId semaphore, Ticks ticks) {
  const long list[] = {semaphore, 0};
  Masked masked;
  return kernel.waitAny(list, ticks) == kTooLate ? RC_TIMEOUT : RC_GOOD;
}

SemaphoreId KS_waitm(const SemaphoreId* semaphores) { return KS_waitmt(semaphores, kForEver); }

SemaphoreId KS_waitmt(const SemaphoreId* semaphores, Ticks ticks) {
  Masked masked;
  const SemaphoreId fired = kernel.waitAny(semaphores, ticks);
  return fired == kTooLate ? 0 : fired;
}

long KS_inqsema(long number) {
  Masked masked;
  if (kernel.semaphores[number].signalled) return 0;
  const Task* task = kernel.waiterOf(number);
  const TaskId waiter = task ? kernel.tasks.number(*task) : 0;
  return waiter ? waiter : -1;  // the boot context has no number of its own
}
