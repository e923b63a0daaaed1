#include <cstdio>
#include <cstdlib>

#include "hardware/Hw.h"
#include "standins/machine/Fibre.h"
#include "standins/rtxc/Kernel.h"
#include "standins/rtxc/RtxcNative.h"

// The firmware's dispatcher of interrupts. A weak name links nothing by itself: the file that defines it must be needed
// for something else.
extern "C" [[gnu::weak]] std::uint64_t* irqc(std::uint64_t* frame);

using machine::Fibre;

namespace rtxc {

std::uint64_t* (*interruptHandler)(std::uint64_t* frame) = irqc;

namespace {

constexpr int kFrameWords = 38;

Fibre* caller = nullptr;  // of rtxcinit(); every other fibre is the kernel's own

Fibre*& fibre(Task& task) { return reinterpret_cast<Fibre*&>(task.context); }

void takeInterrupt() {
  static std::uint64_t frame[kFrameWords];  // the interrupted context stays on its fibre
  if (!interruptHandler) portFail("an interrupt came and no irqc is linked");
  ++isrcnt;
  interruptHandler(frame);
  --isrcnt;
  if (kernel.ready.first()) kernel.schedule();
}

void idle() {
  for (;;) HwWaitForInterrupt();
}

}  // namespace

void portStart(Task& boot) {
  caller = &Fibre::current();
  fibre(boot) = caller;
  HwInterruptEntry = takeInterrupt;
}

void portCreate(Task& task) {
  fibre(task) = new Fibre([](void*) { runTask(); }, nullptr);
}

void portDelete(Task& task) {
  if (fibre(task) != caller) delete fibre(task);
  fibre(task) = nullptr;
}

void portSwitch(Task&, Task& to) { fibre(to)->enter(); }

void portFail(const char* reason) {
  std::fprintf(stderr, "kernel: %s\n", reason);
  std::abort();
}

void forget() {
  HwMaskInterrupts();
  HwInterruptEntry = nullptr;
  interruptHandler = irqc;
  isrcnt = 0;
  for (Task& task : kernel.tasks) portDelete(task);
  forgetTables();
}

void continueAsTask(int priority) {
  Masked masked;
  Task& boot = *kernel.current;
  const long number = KS_alloc_task();
  KS_deftask(number, priority, nullptr, 0, nullptr);
  Task& task = kernel.tasks[number];
  task.context = boot.context;
  task.state = TaskState::kReady;
  boot.entry = idle;
  portCreate(boot);
  kernel.current = &task;
  kernel.wake(task, 0);
}

}  // namespace rtxc

std::uint64_t* KS_ISRexit(std::uint64_t* frame) { return frame; }
