#include <utility>

#include "standins/rtxc/Kernel.h"

namespace rtxc {

void Kernel::signal(long number) {
  Semaphore& semaphore = semaphores[number];
  if (semaphore.first)
    wake(*semaphore.first, number);
  else
    semaphore.signalled = true;
}

long Kernel::waitAny(const long* list, long time) {
  for (const long* number = list; *number; ++number) {
    Semaphore& semaphore = semaphores[*number];
    if (!semaphore.signalled) continue;
    semaphore.signalled = false;
    return *number;
  }
  if (time == 0) return kTooLate;
  park(*current, nullptr, time);
  waitFor(*current, list);
  return sleep();
}

void Kernel::waitFor(Task& task, const long* list) {
  task.semaphores = list;
  for (const long* number = list; *number; ++number) semaphores[*number].add(task);
}

void Kernel::leaveSemaphores(Task& task) {
  const long* list = std::exchange(task.semaphores, nullptr);
  if (!list) return;
  for (const long* number = list; *number; ++number) {
    Semaphore& semaphore = semaphores[*number];
    if (semaphore.first != &task) continue;
    semaphore.first = nullptr;
    if (std::exchange(semaphore.shared, false)) findWaiters(*number);
  }
}

// Nearly every semaphore has one waiter at most, so that a list for each of them would not pay.
void Kernel::findWaiters(SemaphoreId semaphore) {
  for (Task& task : tasks)
    for (const long* number = task.semaphores; number && *number; ++number)
      if (*number == semaphore) semaphores[semaphore].add(task);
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
  const Semaphore& semaphore = kernel.semaphores[number];
  if (semaphore.signalled) return 0;
  const TaskId waiter = semaphore.first ? kernel.tasks.number(*semaphore.first) : 0;
  return waiter ? waiter : -1;  // the boot context has no number of its own
}
