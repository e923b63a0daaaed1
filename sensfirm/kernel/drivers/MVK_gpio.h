#pragma once

#include "sensfirm/kernel/MVK_device.h"

struct MVK_gpio_interrupt;  // the driver's `intr_args`

inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t pin, std::uint32_t configuration, MVK_gpio_interrupt*)>
    MVK_GPIO_CONFIGURE{3};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t pin, std::uint32_t level)> MVK_GPIO_SET_LEVEL{4};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t pin, std::uint8_t* level)> MVK_GPIO_GET_LEVEL{5};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t pin, std::uint32_t off)> MVK_GPIO_INTERRUPT_OFF{6};
