/*
 * Switches between tasks by exchanging saved exception frames: a task's context is the address of
 * its frame. portSwitch() raises an exception with the place for the old frame in x0 and the new
 * frame in x1; RTXCHandler() stores the one and returns the other. KS_ISRexit() makes the same
 * exchange at the end of an interrupt if another task has become the most urgent. portCreate()
 * writes a first frame by hand, so a new task is resumed like any other.
 */
#include <algorithm>
#include <utility>

#include "hardware/Hw.h"
#include "standins/rtxc/Kernel.h"

extern "C" void rtxcResume();

namespace rtxc {
namespace {

// Words of an exception's frame; see Frame.inc.
enum : int { kLink = 0, kSp = 3, kElr = 6, kSpsr = 7, kX0 = 8, kX1 = 9, kFrameWords = 832 / 8 };

constexpr std::uint64_t kStackAlignment = 16;
// Two frames of 104 words, 1664 bytes: the one that starts the task, and as much again.
constexpr std::uint64_t kSmallestStack = 2 * kFrameWords * sizeof(std::uint64_t);
constexpr std::uint64_t kOwnStackPointer = 0x5;  // SPSR: exception level 1, with its own stack pointer

std::uint64_t maskedExceptions() {
  std::uint64_t flags;
  asm volatile("mrs %0, daif" : "=r"(flags));
  return flags;
}

}  // namespace

void portStart(Task&) {}

// As if the task had been interrupted before its first instruction.
void portCreate(Task& task) {
  if (task.stackBytes < kSmallestStack) portFail("a task's stack is too small");
  // Rounded down, as the processor wants the stack pointer aligned: an end of 0x1008 becomes
  // 0x1000.
  const auto end = reinterpret_cast<std::uint64_t>(task.stack + task.stackBytes) & ~(kStackAlignment - 1);
  auto* frame = reinterpret_cast<std::uint64_t*>(end) - kFrameWords;
  std::fill_n(frame, kFrameWords, 0);
  frame[kLink] = reinterpret_cast<std::uint64_t>(&rtxcResume);
  frame[kSp] = reinterpret_cast<std::uint64_t>(frame);
  frame[kElr] = reinterpret_cast<std::uint64_t>(&runTask);
  // The task begins with the same exceptions masked as its creator has now.
  frame[kSpsr] = maskedExceptions() | kOwnStackPointer;
  task.context = frame;
}

void portDelete(Task&) {}

void portSwitch(Task& from, Task& to) {
  // The registers are fixed because RTXCHandler() reads both values from their places in the
  // frame. The memory clobber is needed since other tasks run before the svc returns.
  register void** saved asm("x0") = &from.context;
  register void* next asm("x1") = to.context;
  asm volatile("svc #0x10" : : "r"(saved), "r"(next) : "memory");
}

void portFail(const char*) {
  HwMaskInterrupts();
  for (;;) HwWaitForInterrupt();
}

}  // namespace rtxc

using rtxc::kernel;

std::uint64_t* RTXCHandler(std::uint64_t* frame) {
  *reinterpret_cast<std::uint64_t**>(frame[rtxc::kX0]) = frame;
  return reinterpret_cast<std::uint64_t*>(frame[rtxc::kX1]);
}

std::uint64_t* KS_ISRexit(std::uint64_t* frame) {
  rtxc::Task* next = kernel.ready.first();
  // With isrcnt above 1 this interrupt came inside another, whose handler must finish before tasks
  // can change.
  if (isrcnt > 1 || !next || next == kernel.current) return frame;
  std::exchange(kernel.current, next)->context = frame;
  return static_cast<std::uint64_t*>(next->context);
}
