#pragma once

#include "sensfirm/kernel/MVK_device.h"
#include "sensfirm/kernel/MVK_semaphore.h"

extern MVK_device* MVK_gpio;

// What an interrupt of a pin does, in interrupt context: `sema` or `callback` or both.
struct MVK_gpio_interrupt {  // the driver's `intr_args`
  std::uintptr_t tag;        // the user's own
  _mvk_semaphore* sema;
  void (*callback)(void* context);
  void* context;
  std::uint64_t debounce_us;  // 0 none
};

inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t pin, std::uint32_t configuration, MVK_gpio_interrupt*)>
    MVK_GPIO_CONFIGURE{3};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t pin, std::uint32_t level)> MVK_GPIO_SET_LEVEL{4};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t pin, std::uint8_t* level)> MVK_GPIO_GET_LEVEL{5};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t pin, std::uint32_t off)> MVK_GPIO_INTERRUPT_OFF{6};
