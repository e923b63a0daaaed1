#pragma once

#include "sensfirm/kernel/MVK_device.h"
#include "sensfirm/kernel/MVK_lock.h"
#include "sensfirm/kernel/MVK_timer.h"

// Control functions of the devices that keep another power domain awake.
enum MVK_force_wakeup_function : std::uint32_t {
  MVK_FORCE_ASSERT = 20,
  MVK_FORCE_RELEASE = 21,
  MVK_FORCE_WATCHDOG = 22,
  MVK_FORCE_IS_AWAKE = 24,
  MVK_FORCE_ASSERT_ASYNC = 25,  // the argument is an MVK_force_wakeup_request
  MVK_FORCE_ASSERT_SYNC = 27,
  MVK_FORCE_IS_ASSERTED = 30,
  MVK_FORCE_STATUS = 31,
};

// The second argument for a crash, which can't wait for a lock: what it asserts isn't counted, and what it releases
// never ends what others have asserted.
inline constexpr std::uint32_t MVK_FORCE_DIRECT = 1;

// Of MVK_FORCE_ASSERT_ASYNC. The callback runs once the domain is awake, maybe at once, maybe in interrupt context.
// Whoever releases the domain before that cancels the timer first.
struct MVK_force_wakeup_request {
  void (*callback)(void* context);
  void* context;
  MVK_timer timer;  // the driver's, as the device is
  MVK_device* device;
};

// Times in microseconds.
struct MVK_force_wakeup_configuration {
  std::uint32_t ctrl_mask = 0;  // the bits that keep the domain awake
  MVK_device status_handle{};   // the register that shows whether it is; without a window there is none
  std::uint32_t status_mask = 1;
  std::uint32_t status_awake = 1;  // the field's value then
  std::uint64_t poll_period = 0;
  std::uint64_t settle_time = 0;    // awake after this time, whatever the status shows; 0: the status tells
  bool awake_in_run_state = false;  // known to be awake while the system and the host are on
  bool memory_hooks = false;        // host memory is ordinary memory meanwhile
  std::uint64_t on_limit = 0;       // watchdogs: the longest assertion
  std::uint32_t duty_limit = 0;     // ... and the largest share of time, in percent
  std::uint64_t report_id = 0;
  const char* name = "dev";
};

struct MVK_force_wakeup_device : MVK_device {
  MVK_force_wakeup_configuration config;

  // The rest belongs to the driver.
  MVK_lock own_lock{};
  MVK_lock* lock = nullptr;  // its own, or that of the device named at initialisation
  bool ready = false;        // known to be awake
  bool holds_memory = false;
  std::uint32_t assert_count = 0;
  bool watchdog_on = false;
  MVK_timer settle_timer{};
  MVK_timer on_limit_timer{};
  std::uint64_t last_change = 0;
  std::uint64_t off_total = 0;
  std::uint64_t on_total = 0;
};

// They share a register: initialise them in this order, each with the one before as its parent.
extern MVK_force_wakeup_device _mvk_force_cpu;
extern MVK_force_wakeup_device _mvk_force_ap;
extern MVK_force_wakeup_device _mvk_force_dram;

extern MVK_device* MVK_force_wakeup_ap;  // the host's processor
extern MVK_device* MVK_force_wakeup_dram;
