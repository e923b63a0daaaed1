// Runs on the firmware's start-up code in place of the firmware.

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <new>

#include "camfirm/drivers/PDE/Svd.h"
#include "camfirm/ffw64_rtxc/board/Backtrace.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/board/Exceptions.h"
#include "camfirm/ffw64_rtxc/board/MemoryMap.h"
#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/board/StartUp.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "camfirm/filters/PDE/ReferenceFrame.h"
#include "hardware/Hw.h"
#include "standins/rtxc/selftest/SelfTest.h"
#include "tests/emulator/board/Orders.h"

namespace {

void report(std::uint64_t value) { HwWrite64(board::kReport, value); }

void boot() {
  report(bsp_restart_cntr);
  report(ffwFirstCheck());
  report(heap_space_free());
}

void allocate() {
  void* volatile memory[] = {std::malloc(1), ::operator new(1), ::operator new[](1)};
  report(heap_space_allocated());
  std::free(memory[0]);
  ::operator delete(memory[1]);
  ::operator delete[](memory[2]);
  report(heap_space_allocated());
}

void mapMemory() {
  BSP_mmu_init(false);
  auto* shared = reinterpret_cast<volatile std::uint64_t*>(kSharedBase);
  auto* cached = reinterpret_cast<std::uint64_t*>(BSP_SHARED_CACHED_VIRTUAL_VP(kSharedBase));
  *shared = 5;
  InvalidateDataCacheRange(cached, sizeof *cached);
  report(*cached);
  *cached = 6;
  WriteBackDataCacheRange(cached, sizeof *cached);
  report(*shared);
}

int reportException(int type, std::uint64_t* frame) {
  report(type);
  std::for_each_n(frame, ExceptionFrame::Words, report);
  std::uint32_t callers[1] = {};
  backtrace(callers, 1);
  report(callers[0]);
  return 0;
}

void fault() {
  report(reinterpret_cast<std::uintptr_t>(__builtin_return_address(0)));
  BSP_mmu_init(false);
  BSP_exception_register(reportException);
  asm volatile(
      "mov x0, #100\n\t"
      "mov x1, #0\n\t"
      "mov x2, #102\n\t"
      "mov x17, #117\n\t"
      "mov x28, #128\n\t"
      "mov x30, #130\n\t"
      "ldr x0, [x1, #8]"
      :
      :
      : "x0", "x1", "x2", "x17", "x28", "x30", "memory");
}

[[noreturn]] void powerOff() {
  report(bsp_restart_cntr);
  for (;;) HwWaitForInterrupt();
}

// `kept` lies in a floating-point register that functions keep for their callers; the cached view needs the MMU.
void sleepOnce(double kept, const std::uint64_t* cached) {
  suspended = 1;
  arm_do_whole_dcache(CleanInvalidateDataCache);
  ArmDisableDataCache();
  if (suspend()) powerOff();
  ArmEnableDataCache();
  report(suspended);
  report(static_cast<std::uint64_t>(kept));
  report(*cached);
}

void suspendForEver() {
  BSP_mmu_init(false);
  auto* cached = reinterpret_cast<std::uint64_t*>(BSP_SHARED_CACHED_VIRTUAL_VP(kSharedBase));
  *cached = 11;
  for (double turn = 1;; ++turn) sleepOnce(turn, cached);
}

void (*interruptHandler)();

void interrupt(void (*handler)()) {
  interruptHandler = handler;
  HwWrite32(board::kInterrupt, 1);
  if (ArmGetInterruptState()) return;
  ArmEnableInterrupts();
  ArmDisableInterrupts();
}

void runKernel() {
  rtxc_mailbox_create(128);
  rtxc_partition_create(0);
  rtxc_queue_create(1152);
  rtxc_resource_create(512);
  rtxc_semaphore_create(2048);
  rtxc_signal_create(1536);
  rtxc_task_create(128);
  rtxc_timer_create(32);
  rtxcinit();
  ArmEnableInterrupts();
  std::uint64_t failed = 0;
  for (const rtxc::SelfTest& test : rtxc::selfTests()) failed += runSelfTest(test, interrupt) != nullptr;
  report(failed);
}

void decode() {
  BSP_mmu_init(false);
  auto* block = reinterpret_cast<const std::uint8_t*>(BSP_SHARED_CACHED_VIRTUAL_VP(board::kBlock));
  auto* decoded = reinterpret_cast<std::uint8_t*>(BSP_SHARED_CACHED_VIRTUAL_VP(board::kDecoded));
  std::uint32_t bytes;
  std::memcpy(&bytes, block, sizeof bytes);
  report(lz4_decode(decoded, board::kDecodedMax, block + sizeof bytes, bytes));
  WriteBackDataCacheRange(decoded, board::kDecodedMax);
}

// Second differences, whose singular values are 2 - 2 cos(k pi / 6).
void decompose() {
  constexpr int n = 5;
  double original[n * n] = {}, a[n * n], u[n * n], s[n], w[n * n], error = 0;
  for (int i = 0; i < n * n; ++i) {
    const int distance = std::abs(i % n - i / n);
    a[i] = original[i] = distance == 0 ? 2 : distance == 1 ? -1 : 0;
  }
  svd_os(n, a, u, s, w);
  for (int i = 0; i < n * n; ++i) {
    double product = 0;
    for (int k = 0; k < n; ++k) product += u[i % n + k * n] * s[k] * w[k + i / n * n];
    error = std::max(error, std::fabs(product - original[i]));
  }
  for (const double value : s) report(std::bit_cast<std::uint64_t>(value));
  report(std::bit_cast<std::uint64_t>(error));
}

constexpr void (*kOrders[])() = {boot, allocate, mapMemory, fault, suspendForEver, runKernel, decode, decompose};

}  // namespace

extern "C" std::uint64_t* irqc(std::uint64_t* frame) {
  HwWrite32(board::kInterrupt, 0);
  interruptHandler();
  return KS_ISRexit(frame);
}

int main() {
  BSP_init();
  kOrders[HwRead32(board::kOrder)]();
  StopCore();
}
