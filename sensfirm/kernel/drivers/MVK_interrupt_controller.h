#pragma once

#include "sensfirm/kernel/MVK_device.h"
#include "sensfirm/kernel/MVK_interrupt.h"

inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t fast)> MVK_ICU_DISPATCH{3};
inline constexpr MVK_slot<MVK_interrupt_id(MVK_device*)> MVK_ICU_CURRENT{4};  // all ones when none
inline constexpr MVK_slot<MVK_status(MVK_device*, MVK_interrupt_id, std::uint32_t enable)> MVK_ICU_ENABLE{5};
inline constexpr MVK_slot<MVK_status(MVK_device*, MVK_interrupt_id)> MVK_ICU_TRIGGER{6};
inline constexpr MVK_slot<MVK_status(MVK_device*, MVK_interrupt_id, MVK_interrupt_handler, void* context)>
    MVK_ICU_SET_HANDLER{7};
inline constexpr MVK_slot<MVK_status(MVK_device*, MVK_interrupt_id, std::uint32_t options)> MVK_ICU_SET_OPTIONS{9};
inline constexpr std::uint32_t MVK_ICU_SOFTWARE_TRIGGERED = 0x200;
inline constexpr MVK_slot<std::uint32_t(MVK_device*, MVK_interrupt_id)> MVK_ICU_IS_CURRENT{17};
