// What the sensor firmware's kernel costs natively. Run build/native/benchmarks.mvk.

#include <chrono>
#include <cstdio>

#include "hardware/GenericTimer.h"
#include "hardware/Hw.h"
#include "sensfirm/kernel/MVK_arch.h"
#include "sensfirm/kernel/MVK_decrementer.h"
#include "sensfirm/kernel/MVK_queue.h"
#include "sensfirm/kernel/MVK_thread.h"
#include "sensfirm/kernel/MVK_timebase.h"
#include "sensfirm/kernel/drivers/MVK_interrupt_controller.h"
#include "standins/machine/NativeProcessor.h"
#include "standins/senshost/Host.h"

namespace {

constexpr int kRounds = 1'000'000;
constexpr std::uint32_t kPriority = 15;
constexpr std::uint32_t kMoreUrgent = 20;

_mvk_semaphore request;
_mvk_semaphore answer;
MVK_queue queue;

void answerSignals(void*) {
  for (;;) {
    MVK_semaphore_wait(&request);
    MVK_semaphore_signal(&answer);
  }
}

void answerElements(void*) {
  for (;;) {
    std::uint64_t element;
    MVK_queue_receive(&queue, &element);
    MVK_semaphore_signal(&answer);
  }
}

void signal() {
  MVK_semaphore_signal(&request);
  MVK_semaphore_wait(&answer);
}

void send() {
  const std::uint64_t element = 1;
  MVK_queue_send(&queue, &element);
  MVK_semaphore_wait(&answer);
}

void measure(const char* name, MVK_thread_entry partner, void (*round)(), int switches) {
  MVK_thread_create(name, partner, nullptr, nullptr, 1024, kMoreUrgent);
  const auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < kRounds; ++i) round();
  const std::chrono::duration<double, std::nano> time = std::chrono::steady_clock::now() - start;
  std::printf("%-20s %6.1f ns\n", name, time.count() / kRounds / switches);
}

bool done;

void boot() {
  MVK_arch_start();
  MVK_interrupt_controller = &_mvk_icu;
  MVK_timebase = &_mvk_counter;
  MVK_decrementer = &_mvk_cpu_timer;
  for (MVK_device* device : {MVK_interrupt_controller, MVK_timebase, MVK_decrementer})
    MVK_dev_control(device, MVK_DEV_INIT);
  MVK_interrupts_restore(true);
  MVK_thread_create(
      "main", [](void*) {}, nullptr, nullptr, 0, kPriority);
  MVK_semaphore_init(&request);
  MVK_semaphore_init(&answer);
  MVK_queue_create(&queue, 4, sizeof(std::uint64_t));
  measure("signal to wake-up", answerSignals, signal, 2);
  measure("queue round trip", answerElements, send, 1);
  done = true;
  for (;;) HwRead64(GenericTimer::kCounter);
}

}  // namespace

int main() {
  machine::Machine machine;
  senshost::Host host(machine);
  machine::NativeProcessor processor(boot);
  machine.attach(processor);
  machine.run(3600 * machine::Clock::kHz, [] { return done; });
}
