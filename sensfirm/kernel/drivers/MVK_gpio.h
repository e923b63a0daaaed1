#pragma once

#include "sensfirm/kernel/MVK_device.h"
#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_semaphore.h"
#include "sensfirm/kernel/MVK_timer.h"

extern MVK_device* MVK_gpio;

// What an interrupt of a pin does, in interrupt context: `sema` or `callback` or both.
struct MVK_gpio_interrupt {  // the driver's `intr_args`
  std::uintptr_t tag;        // the user's own
  _mvk_semaphore* sema;
  void (*callback)(void* context);
  void* context;
  std::uint64_t debounce_us;  // 0 none
};

// A pin's configuration: a kind in bits 0-7 and the flags below. The pull is in bits 9-11; 12-13, 16-19 and 20-21 are
// options of the pad, where 0 leaves it as it was.
enum MVK_gpio_kind : std::uint32_t {
  MVK_GPIO_INPUT = 0,
  MVK_GPIO_OUTPUT = 1,
  MVK_GPIO_HIGH_LEVEL = 2,  // this one and the next report once, until MVK_GPIO_INTERRUPT_OFF switches them on again
  MVK_GPIO_LOW_LEVEL = 3,
  MVK_GPIO_RISING_EDGE = 4,
  MVK_GPIO_FALLING_EDGE = 5,
  MVK_GPIO_BOTH_EDGES = 6,
  MVK_GPIO_FUNCTION = 7,  // a controller has the pin; 8 and 9 give it to others
  MVK_GPIO_OFF = 10,
  MVK_GPIO_OUTPUT_WITH_PAD = 11,
};
inline constexpr std::uint32_t MVK_GPIO_HIGH = 1u << 8;  // an output's first level
inline constexpr std::uint32_t MVK_GPIO_KEEP_PULL = 4u << 9;

// Kinds that report need an MVK_gpio_interrupt.
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t pin, std::uint32_t configuration, MVK_gpio_interrupt*)>
    MVK_GPIO_CONFIGURE{3};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t pin, std::uint32_t level)> MVK_GPIO_SET_LEVEL{4};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t pin, std::uint8_t* level)> MVK_GPIO_GET_LEVEL{5};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t pin, std::uint32_t off)> MVK_GPIO_INTERRUPT_OFF{6};

struct MVK_gpio_device;

// Pins have their interrupts in banks of 32, and each bank belongs to one group, which has a line.
struct MVK_gpio_group {
  MVK_gpio_device* device;
  std::uint32_t banks;  // a bit for each
};

struct MVK_gpio_registration {
  bool in_use;
  bool debouncing;
  std::uint16_t pin;
  std::uint8_t kind;
  std::uint8_t start_level;  // of the debouncing
  std::uint8_t last_level;
  MVK_gpio_interrupt interrupt;
  MVK_timer timer;  // ends the debouncing
};

struct MVK_gpio_device : MVK_device {
  static constexpr std::uint32_t kGroups = 7;
  static constexpr std::uint32_t kRegistrations = 10;

  std::uint32_t reserved_count;  // leading groups that are another processor's
  MVK_interrupt_id group_irq[kGroups];

  // The rest belongs to the driver.
  std::uint32_t reserved_groups;
  MVK_gpio_group groups[kGroups];
  MVK_gpio_registration registrations[kRegistrations];
};
extern MVK_gpio_device _mvk_gpio;
