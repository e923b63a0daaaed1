#pragma once

#include "sensfirm/kernel/MVK_register.h"
#include "sensfirm/kernel/drivers/MVK_gpio.h"

// What the parts of the pin driver share.

inline constexpr char _MVK_GPIO_FILE[] = "dev_gpio_v2";

inline constexpr std::uint32_t _MVK_GPIO_LEVEL = 1;  // in a pin's register
inline constexpr std::uint32_t _MVK_GPIO_MODE = 7u << 1;
inline constexpr std::uint32_t _MVK_GPIO_INTERRUPT_OFF_MODE = 7;

constexpr std::uint64_t _mvk_gpio_offset(std::uint32_t pin) { return 4 * pin; }  // of its register
constexpr std::uint32_t _mvk_gpio_bank(std::uint32_t pin) { return pin >> 5; }
constexpr std::uint64_t _mvk_gpio_pending(std::uint32_t group, std::uint32_t bank) {  // cleared by writing 1
  return 0x800 + 64 * group + 4 * bank;
}

constexpr bool _mvk_gpio_has_interrupt(std::uint32_t kind) {
  return kind >= MVK_GPIO_HIGH_LEVEL && kind <= MVK_GPIO_BOTH_EDGES;
}

// Interrupts are masked around a change, which others make in interrupt handlers too.
void _mvk_gpio_change(const MVK_gpio_device* self, std::uint32_t pin, std::uint32_t mask, std::uint32_t value);

MVK_gpio_registration* _mvk_gpio_find(MVK_gpio_device* self, std::uint32_t pin);
void _mvk_gpio_forget_all(MVK_gpio_device* self);
void _mvk_gpio_forget(MVK_gpio_device* self, std::uint32_t pin);
MVK_status _mvk_gpio_register(MVK_gpio_device* self, std::uint32_t pin, std::uint32_t kind,
                              const MVK_gpio_interrupt& interrupt);
void _mvk_gpio_on_interrupt(void* group);
