// An image that measures the sensor firmware's kernel. See kernels.cpp.

#include <initializer_list>

#include "benchmarks/InstructionCounts.h"
#include "hardware/Hw.h"
#include "sensfirm/kernel/MVK_decrementer.h"
#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_queue.h"
#include "sensfirm/kernel/MVK_start.h"
#include "sensfirm/kernel/MVK_thread.h"
#include "sensfirm/kernel/MVK_timebase.h"
#include "sensfirm/kernel/MVK_vm.h"
#include "sensfirm/kernel/drivers/MVK_interrupt_controller.h"

namespace {

constexpr std::uint32_t kPriority = 15;
constexpr std::uint32_t kMoreUrgent = 20;
constexpr std::size_t kStackBytes = 1024;

std::uint64_t registers;
_mvk_semaphore request;
MVK_queue requests;
MVK_queue answers;

void begin() { HwWrite64(registers + benchmark::kBegin, 0); }
void end(const char* name) { HwWrite64(registers + benchmark::kEnd, reinterpret_cast<std::uintptr_t>(name)); }

void await_signals(void*) {
  for (;;) {
    MVK_semaphore_wait(&request);
    end("signal to wake-up");
  }
}

void answer_elements(void*) {
  for (;;) {
    std::uint64_t element;
    MVK_queue_receive(&requests, &element);
    MVK_queue_send(&answers, &element);
  }
}

void measure() {
  begin();
  end("");

  MVK_semaphore_init(&request);
  MVK_thread_create("signals", await_signals, nullptr, nullptr, kStackBytes, kMoreUrgent);
  begin();
  MVK_semaphore_signal(&request);

  MVK_queue_create(&requests, 4, sizeof(std::uint64_t));
  MVK_queue_create(&answers, 4, sizeof(std::uint64_t));
  MVK_thread_create("elements", answer_elements, nullptr, nullptr, kStackBytes, kMoreUrgent);
  begin();
  std::uint64_t element = 1;
  MVK_queue_send(&requests, &element);
  MVK_queue_receive(&answers, &element);
  end("queue round trip");
}

}  // namespace

void Vnx_main() {
  MVK_interrupt_controller = &_mvk_icu;
  MVK_timebase = &_mvk_counter;
  MVK_decrementer = &_mvk_cpu_timer;
  for (MVK_device* device : {MVK_interrupt_controller, MVK_timebase, MVK_decrementer})
    MVK_dev_control(device, MVK_DEV_INIT);
  registers = MVK_vm_map_io(benchmark::kRegisters, benchmark::kRegisterBytes);
  MVK_interrupts_restore(true);
  MVK_thread_create(
      "main", [](void*) {}, nullptr, nullptr, 0, kPriority);
  measure();
  HwWrite64(registers + benchmark::kDone, 1);
  for (;;) MVK_thread_sleep(1'000'000);
}
