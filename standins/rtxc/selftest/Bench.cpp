/*
 * Runs one self-test as a kernel task and lends it time until it's done. `runSelfTest` resets the
 * shared state, starts `runTest` through `bench::start` and then ticks until `runTest` has stored
 * the result and cleared `running`. After that it ends the test's task and its helpers, newest
 * first, so their stacks can serve the next test.
 */
#include "standins/rtxc/selftest/Bench.h"

#include <cstddef>
#include <cstring>

#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "standins/rtxc/selftest/SelfTest.h"

namespace rtxc {
namespace {

// The test's own task takes one of these, its helpers the others.
constexpr int kTasks = 8;
constexpr std::size_t kStackBytes = 8192;
constexpr std::size_t kNotes = 64;

alignas(16) constinit std::byte stacks[kTasks][kStackBytes];
constinit long tasks[kTasks];
constinit int started = 0;
constinit char notes[kNotes];
constinit std::size_t noteCount = 0;
using RaiseInterrupt = void (*)(void (*handler)());
constinit RaiseInterrupt raiseInterrupt = nullptr;

constinit const SelfTest* running = nullptr;
constinit const char* failure = nullptr;

void runTest() {
  failure = running->run();
  running = nullptr;
}

}  // namespace

namespace bench {

constinit long ticks = 0;

long newSemaphore() {
  // Not reset between tests, so no test meets a signal or waiter left by another.
  static long last = 0;
  return ++last;
}

long newQueue() {
  static long last = 0;
  return ++last;
}

long newMailbox() {
  static long last = 0;
  return ++last;
}

long newResource() {
  static long last = 0;
  KS_defres(++last, 1);
  return last;
}

long start(int priority, void (*entry)()) {
  const long task = KS_alloc_task();
  KS_deftask(task, priority, stacks[started], kStackBytes, entry);
  // Counted before `KS_execute`, because a more urgent task runs before that call returns. If it
  // started a helper itself, the helper would otherwise get the stack its starter is running on.
  tasks[started++] = task;
  KS_execute(task);
  return task;
}

void interrupt(void (*handler)()) { raiseInterrupt(handler); }

void note(char event) {
  if (noteCount < kNotes) notes[noteCount++] = event;
}

bool noted(const char* events) {
  const bool same = std::strlen(events) == noteCount && std::memcmp(events, notes, noteCount) == 0;
  noteCount = 0;
  return same;
}

}  // namespace bench

const char* runSelfTest(const SelfTest& test, RaiseInterrupt interrupt) {
  raiseInterrupt = interrupt;
  running = &test;
  started = 0;
  noteCount = 0;
  bench::ticks = 0;
  bench::start(bench::kPriority, runTest);
  while (running) {
    ++bench::ticks;
    KS_ISRtick();
  }
  while (started > 0) {
    KS_suspend(tasks[--started]);
    KS_terminate(tasks[started]);
  }
  return failure;
}

}  // namespace rtxc
