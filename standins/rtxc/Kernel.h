#pragma once

#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "hardware/HwInterrupt.h"
#include "standins/rtxc/Port.h"
#include "standins/rtxc/Table.h"
#include "standins/rtxc/Task.h"

struct _clkblk {
  rtxc::Alarm alarm;
  Ticks period = 0;
  SemaphoreId semaphore = 0;
  bool taken = false;
};

namespace rtxc {

struct Semaphore {
  Task* waiter = nullptr;  // who waited last; it may have left since
  bool shared = false;     // others may wait too
  bool signalled = false;
};

struct Queue {
  std::byte* storage = nullptr;
  std::uint64_t width = 0;
  std::uint64_t depth = 0;
  std::uint64_t count = 0;
  std::uint64_t oldest = 0;
  long notEmpty = 0;  // semaphores
  long full = 0;
  TaskList readers;
  TaskList writers;
};

struct Mailbox {
  RTXCMSG* first = nullptr;
  SemaphoreId semaphore = 0;
  TaskList receivers;
};

struct Resource {
  Task* owner = nullptr;
  std::uint32_t locks = 0;
  bool inherits = false;
  TaskList waiters;
  Resource* nextHeld = nullptr;
};

// Interrupts are masked while one of these lives.
class Masked {
 public:
  Masked() : open_(HwMaskInterrupts()) {}
  ~Masked() {
    if (open_) HwOpenInterrupts();
  }
  Masked(const Masked&) = delete;
  Masked& operator=(const Masked&) = delete;

 private:
  bool open_;
};

inline constexpr long kTooLate = -1;  // result of a wait that its time-out ended
inline constexpr long kForEver = -1;  // ticks

// The state of the kernel and what its operations are made of. Everything here is called with interrupts masked. All of
// it begins as 0: when an image starts again, only such data is as new.
struct Kernel {
  Table<Task> tasks;
  Table<Semaphore> semaphores;
  Table<Queue> queues;
  Table<Mailbox> mailboxes;
  Table<Resource> resources;
  Table<_clkblk> timers;

  Task* current = nullptr;
  TaskList ready;  // the running task stays in it
  std::uint64_t turns = 0;
  long lastTask = 0;  // allocated

  OrderedList<Alarm> alarms;
  std::uint64_t ticks = 0;
  std::uint64_t ticksPerSecond = 0;

  Task& task(long number) { return number ? tasks[number] : *current; }

  // A wait: park, tell whatever will end it, sleep.
  void park(Task& task, TaskList* list, long time);
  long sleep();
  void wake(Task& task, long result);
  void endWait(Task& task);

  // Lets the most urgent ready task run; returns when the caller is that one. Inside an interrupt it does nothing.
  void schedule();

  void setAlarm(Alarm& alarm, std::uint64_t due);
  void signal(SemaphoreId semaphore);
  long waitAny(const long* list, long time);
  void enlist(Task& task, SemaphoreId number);  // as one that may wait
  Task* waiterOf(SemaphoreId number);           // the most urgent one, or null
  void withdraw(RTXCMSG& message);              // if nobody has received it
  void settlePriority(Task* task);
  void releaseResource(Resource& resource);
};

extern constinit Kernel kernel;
void forgetTables();

void runTask();  // where every task begins

}  // namespace rtxc
