// An image that measures the camera firmware's kernel. See kernels.cpp.

#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "benchmarks/InstructionCounts.h"
#include "hardware/Hw.h"
#include "hardware/HwInterrupt.h"

namespace {

constexpr long kRequest = 1, kRequests = 1, kAnswers = 2;
constexpr int kPriority = 100;
constexpr int kMoreUrgent = 50;

struct Stack {
  alignas(16) char bytes[4096];
};
Stack mainStack, signalStack, queueStack;

void begin() { HwWrite64(benchmark::kRegisters + benchmark::kBegin, 0); }
void end(const char* name) {
  HwWrite64(benchmark::kRegisters + benchmark::kEnd, reinterpret_cast<std::uintptr_t>(name));
}

void awaitSignals() {
  for (;;) {
    KS_wait(kRequest);
    end("signal to wake-up");
  }
}

void answerEntries() {
  for (;;) {
    long entry;
    KS_dequeuew(kRequests, &entry);
    KS_enqueue(kAnswers, &entry);
  }
}

void start(void (*task)(), int priority, Stack& stack) {
  const long number = KS_alloc_task();
  KS_deftask(number, priority, stack.bytes, sizeof stack.bytes, task);
  KS_execute(number);
}

void measure() {
  begin();
  end("");

  start(awaitSignals, kMoreUrgent, signalStack);
  begin();
  KS_signal(kRequest);

  long requests[4], answers[4];
  KS_defqueue(kRequests, sizeof(long), 4, requests);
  KS_defqueue(kAnswers, sizeof(long), 4, answers);
  start(answerEntries, kMoreUrgent, queueStack);
  begin();
  long entry = 1;
  KS_enqueue(kRequests, &entry);
  KS_dequeuew(kAnswers, &entry);
  end("queue round trip");

  HwWrite64(benchmark::kRegisters + benchmark::kDone, 1);
  for (;;) HwWaitForInterrupt();
}

}  // namespace

extern "C" void imageMain() {
  rtxc_queue_create(2);
  rtxc_semaphore_create(1);
  rtxc_task_create(5);
  rtxcinit();
  HwOpenInterrupts();
  start(measure, kPriority, mainStack);
  for (;;) HwWaitForInterrupt();
}

extern "C" std::uint64_t* irqc(std::uint64_t* frame) { return KS_ISRexit(frame); }
