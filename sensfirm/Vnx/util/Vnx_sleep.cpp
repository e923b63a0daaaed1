// Keeps the processor awake while a thread sleeps.

#include "sensfirm/Vnx/util/Vnx_time.h"
#include "sensfirm/kernel/MVK_power.h"
#include "sensfirm/kernel/MVK_thread.h"

void Vnx_sleep_us(std::int64_t microseconds) {
  MVK_power_keep_awake(true);
  MVK_thread_sleep(microseconds);
  MVK_power_keep_awake(false);
}

void Vnx_sleep_ms(std::int64_t milliseconds) { Vnx_sleep_us(milliseconds * 1000); }
