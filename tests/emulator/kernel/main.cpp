// Runs on the sensor firmware's kernel in place of the firmware.

#include <algorithm>
#include <iterator>

#include "hardware/Hw.h"
#include "sensfirm/kernel/MVK_arch.h"
#include "sensfirm/kernel/MVK_cache.h"
#include "sensfirm/kernel/MVK_decrementer.h"
#include "sensfirm/kernel/MVK_digest.h"
#include "sensfirm/kernel/MVK_exception.h"
#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_mc.h"
#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/MVK_power_record.h"
#include "sensfirm/kernel/MVK_semaphore.h"
#include "sensfirm/kernel/MVK_start.h"
#include "sensfirm/kernel/MVK_timebase.h"
#include "sensfirm/kernel/MVK_vm.h"
#include "sensfirm/kernel/drivers/MVK_interrupt_controller.h"
#include "tests/emulator/kernel/Orders.h"

namespace {

constexpr std::uint64_t kNowhere = 0x1f0'0008;  // not mapped

std::uint64_t registers;

void report(std::uint64_t value) { HwWrite64(registers + kernel::kReport, value); }

int initialised = 17;
int zeroed;
struct Constructed {
  Constructed() : value(initialised + 1) {}
  int value;
} constructed;

void boot() {
  report(initialised++);
  report(zeroed++);
  report(constructed.value);
  report(_mvk_counter_hz);
}

_mvk_semaphore urgent_work;
_mvk_semaphore other_work;

void interrupt(_mvk_semaphore* wakes) {
  MVK_interrupt_set_handler(
      kernel::kLine, [](void* semaphore) { MVK_semaphore_signal(static_cast<_mvk_semaphore*>(semaphore)); }, wakes);
  HwWrite32(registers + kernel::kInterrupt, 1);
}

void serve(void* semaphore) {
  const char name = semaphore == &urgent_work ? 'u' : 'o';
  for (double served = 0;; ++served) {
    MVK_semaphore_wait(static_cast<_mvk_semaphore*>(semaphore));
    report(name + static_cast<int>(served));
  }
}

// Interrupts come while every register that functions keep or may use is in use.
bool keeps_registers() {
  std::uint64_t sum = 0;
  double float_sum = 0;
  asm volatile(
      "mov x4, #4\n\tmov x9, #9\n\tmov x18, #18\n\tmov x27, #27\n\tmov x28, #1\n\t"
      "fmov d3, x4\n\tfmov d12, x9\n\tfmov d31, x27\n\t"
      "mov w10, #1\n\tstr w10, [%2]\n\t"
      "nop\n\tnop\n\t"
      "add x4, x4, x9\n\tadd x18, x18, x27\n\tadd %0, x4, x18\n\tadd %0, %0, x28\n\t"
      "fmov x4, d3\n\tfmov x9, d12\n\tadd x4, x4, x9\n\tfmov x9, d31\n\tadd x4, x4, x9\n\tscvtf %d1, x4"
      : "=&r"(sum), "=&w"(float_sum)
      : "r"(registers + kernel::kInterrupt)
      : "x4", "x9", "x10", "x18", "x27", "x28", "d3", "d12", "d31", "memory");
  return sum == 4 + 9 + 18 + 27 + 1 && float_sum == 4 + 9 + 27;
}

void run_threads() {
  constexpr std::size_t kStackBytes = 2048;
  MVK_thread_create("urgent", serve, &urgent_work, nullptr, kStackBytes, 30);
  MVK_thread_create("other", serve, &other_work, nullptr, kStackBytes, 5);
  MVK_thread_sleep(10);
  MVK_interrupt_enable(kernel::kLine);
  report('a');
  interrupt(&urgent_work);
  report('b');
  interrupt(&other_work);
  report('c');
  MVK_thread_sleep(10);
  report('d');
  interrupt(&urgent_work);
  report(keeps_registers());
}

std::uint64_t read_nowhere() {
  std::uint64_t value = 1;
  asm volatile("ldr %0, [%1]" : "+r"(value) : "r"(kNowhere));
  return value;
}

void run_hook() {
  static MVK_fault_hook hook{[](mvk_exception_frame* frame, std::uint32_t kind) -> std::uint32_t {
                               report(kind);
                               report(frame->far);
                               report(frame->far_physical);
                               return 0x10004;
                             },
                             nullptr};
  MVK_fault_hook_add(&hook);
  report(read_nowhere());
}

void suspend_once(double kept) {
  MVK_interrupts_disable();
  if (MVK_power_suspend()) {
    MVK_cache_clean_all();
    report('s');
    MVK_cpu_stop();
  }
  MVK_dev_control(MVK_interrupt_controller, MVK_DEV_RESUME);
  MVK_interrupts_restore(true);
  report(_mvk_power.suspend_count);
  report(_mvk_power.resume_count);
  report(static_cast<std::uint64_t>(kept));
  MVK_thread_sleep(10);
}

void run_suspend() {
  for (double turn = 1;; ++turn) suspend_once(turn);
}

void report_backtrace(const mvk_exception_frame* frame) {
  std::uint64_t words[16];
  const std::uint32_t count = MVK_backtrace(frame, words, std::size(words));
  std::for_each_n(words, count, report);
}

void run_lost() {
  mvk_exception_frame frame{};
  frame.elr = kNowhere;
  frame.x[29] = registers;
  report_backtrace(&frame);
}

void run_trace() {
  MVK_interrupt_set_handler(
      kernel::kLine, [](void*) { report_backtrace(nullptr); }, nullptr);
  MVK_interrupt_enable(kernel::kLine);
  HwWrite32(registers + kernel::kInterrupt, 1);
}

// While the host sleeps, as far as its memory is concerned.
void use_buffer() {
  void* address;
  MVK_mc_cookie cookie;
  MVK_mc_map(kernel::kHostBuffer, 4096, &address, &cookie, MVK_MC_CACHED | MVK_MC_TRANSIENT);
  const auto is_in_reach = [&] { return ~MVK_arch_virt_to_phys(reinterpret_cast<std::uintptr_t>(address)) != 0; };
  MVK_mc_transient_end();
  report(is_in_reach());
  MVK_mc_begin_access(cookie);
  report(is_in_reach());
  auto* bytes = static_cast<std::uint8_t*>(address);
  MVK_hasher hasher(MVK_sha256);
  hasher.add({bytes, 3});
  std::ranges::copy(hasher.finish(), bytes + 3);
  MVK_mc_end_access(cookie, true);
  report(is_in_reach());
  report(MVK_mc_release(cookie));
}

void report_halt_record() { report(reinterpret_cast<std::uintptr_t>(&_mvk_halt)); }

void run_fault() {
  report_halt_record();
  read_nowhere();
}

void run_nested_fault() {
  report_halt_record();
  static MVK_fault_hook hook{[](mvk_exception_frame*, std::uint32_t) -> std::uint32_t {
                               report(read_nowhere());
                               return 0x10004;
                             },
                             nullptr};
  MVK_fault_hook_add(&hook);
  read_nowhere();
}

void smash_stack() {
  report_halt_record();
  char text[8];
  asm volatile("stp xzr, xzr, [%0, #8]" : : "r"(text) : "memory");
}

constexpr void (*kOrders[])() = {boot,     run_threads, run_hook,  run_suspend,      run_trace,
                                 run_lost, use_buffer,  run_fault, run_nested_fault, smash_stack};

}  // namespace

void Vnx_main() {
  MVK_interrupt_controller = &_mvk_icu;
  MVK_timebase = &_mvk_counter;
  MVK_decrementer = &_mvk_cpu_timer;
  for (MVK_device* device : {MVK_interrupt_controller, MVK_timebase, MVK_decrementer})
    MVK_dev_control(device, MVK_DEV_INIT);
  registers = MVK_vm_map_io(kernel::kRegisters, kernel::kRegisterBytes);
  MVK_interrupts_restore(true);
  MVK_thread_create(
      "main", [](void*) {}, nullptr, nullptr, 0, 15);
  kOrders[HwRead32(registers + kernel::kOrder)]();
  for (;;) MVK_thread_sleep(1'000'000);
}
