/*
 * Moves tasks between waiting and ready. park() puts a task on a list, sleep() switches away, and
 * wake() leaves the result that sleep() then returns.
 */
#include "standins/rtxc/Kernel.h"

#include <utility>

#include "hardware/Hw.h"

std::uint8_t isrcnt = 0;

namespace rtxc {

constinit Kernel kernel;

void Kernel::park(Task& task, TaskList* list, long time) {
  if (isrcnt) portFail("an interrupt handler waits");
  TaskList::remove(task);
  task.turn = ++turns;
  if (list) list->add(task);
  // A time of zero or less sets no alarm.
  if (time > 0) setAlarm(task.alarm, ticks + time);
}

long Kernel::sleep() {
  Task& task = *current;
  schedule();
  return task.result;
}

void Kernel::wake(Task& task, long result) {
  endWait(task);
  task.result = result;
  task.turn = ++turns;
  ready.add(task);
}

void Kernel::endWait(Task& task) {
  TaskList::remove(task);
  OrderedList<Alarm>::remove(task.alarm);
  task.semaphores = nullptr;
  // The field is cleared before the message is withdrawn, so the task no longer refers to it.
  if (RTXCMSG* message = std::exchange(task.message, nullptr)) withdraw(*message);
  if (Resource* resource = std::exchange(task.wanted, nullptr)) settlePriority(resource->owner);
}

void Kernel::schedule() {
  if (isrcnt) return;
  while (!ready.first()) {
    HwWaitForInterrupt();
    // Opening the interrupts briefly lets a handler run, which may make a task ready.
    HwOpenInterrupts();
    HwMaskInterrupts();
  }
  Task& next = *ready.first();
  if (&next == current) return;
  // `current` must change before the switch, as runTask() finds its task there.
  portSwitch(*std::exchange(current, &next), next);
}

void Kernel::setAlarm(Alarm& alarm, std::uint64_t due) {
  // Taken out first, since changing `due` in place would break the list's order.
  OrderedList<Alarm>::remove(alarm);
  alarm.due = due;
  alarms.add(alarm);
}

void runTask() {
  HwOpenInterrupts();
  kernel.current->entry();
  KS_suspend(0);
}

}  // namespace rtxc
