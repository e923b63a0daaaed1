#pragma once

#include "sensfirm/kernel/MVK_device.h"
#include "sensfirm/kernel/MVK_timer.h"

// Control functions of the devices that keep another power domain awake. A second argument asks for the direct form,
// without reference count and lock, which a crash uses.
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

// Of MVK_FORCE_ASSERT_ASYNC. The callback runs once the domain is awake, maybe at once, maybe in interrupt context.
struct MVK_force_wakeup_request {
  void (*callback)(void* context);
  void* context;
  MVK_timer timer;  // the driver's, as the device is
  MVK_device* device;
};

extern MVK_device* MVK_force_wakeup_dram;
