// What the camera firmware's kernel costs natively. Run build/native/benchmarks.rtxc.

#include <chrono>
#include <cstdio>

#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "hardware/HwInterrupt.h"
#include "standins/machine/Machine.h"
#include "standins/rtxc/RtxcNative.h"

namespace {

constexpr int kRounds = 2'000'000;
constexpr long kRequest = 1, kAnswer = 2, kQueue = 1, kMailbox = 1;
constexpr int kPriority = 100;
constexpr int kMoreUrgent = 50;

void yieldForEver() {
  for (;;) KS_yield();
}

void answerSignals() {
  for (;;) {
    KS_wait(kRequest);
    KS_signal(kAnswer);
  }
}

void answerEntries() {
  for (;;) {
    long entry;
    KS_dequeuew(kQueue, &entry);
    KS_signal(kAnswer);
  }
}

void answerMessages() {
  for (;;) KS_ack(KS_receivew(kMailbox));
}

void signal() {
  KS_signal(kRequest);
  KS_wait(kAnswer);
}

void enqueue() {
  const long entry = 1;
  KS_enqueue(kQueue, &entry);
  KS_wait(kAnswer);
}

void send() {
  RTXCMSG message{};
  KS_sendw(kMailbox, &message, 1, kAnswer);
}

struct Measurement {
  const char* name;
  void (*partner)();
  int priority;
  void (*round)();
  int switches;  // in a round
};

constexpr Measurement kMeasurements[] = {
    {"context switch", yieldForEver, kPriority, KS_yield, 2},
    {"signal to wake-up", answerSignals, kMoreUrgent, signal, 2},
    {"queue round trip", answerEntries, kMoreUrgent, enqueue, 1},
    {"mailbox round trip", answerMessages, kMoreUrgent, send, 1},
};

double nanoseconds(const Measurement& measurement) {
  const long partner = KS_alloc_task();
  KS_deftask(partner, measurement.priority, nullptr, 0, measurement.partner);
  KS_execute(partner);
  const auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < kRounds; ++i) measurement.round();
  const std::chrono::duration<double, std::nano> time = std::chrono::steady_clock::now() - start;
  KS_suspend(partner);
  KS_terminate(partner);
  return time.count() / kRounds / measurement.switches;
}

}  // namespace

int main() {
  machine::Machine machine;
  rtxc_mailbox_create(1);
  rtxc_queue_create(1);
  rtxc_semaphore_create(2);
  rtxc_task_create(5);
  rtxcinit();
  rtxc::continueAsTask(kPriority);
  HwOpenInterrupts();
  long storage[4];
  KS_defqueue(kQueue, sizeof(long), 4, storage);
  for (const Measurement& measurement : kMeasurements)
    std::printf("%-20s %6.1f ns\n", measurement.name, nanoseconds(measurement));
  rtxc::forget();
}
