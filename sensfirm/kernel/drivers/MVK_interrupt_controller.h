#pragma once

#include "sensfirm/kernel/MVK_device.h"
#include "sensfirm/kernel/MVK_hash.h"
#include "sensfirm/kernel/MVK_interrupt.h"

inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t fast)> MVK_ICU_DISPATCH{3};
inline constexpr MVK_slot<MVK_interrupt_id(MVK_device*)> MVK_ICU_CURRENT{4};  // all ones when none
// MVK_ICU_WAS_ENABLED, MVK_ST_OK when it wasn't, or an error.
inline constexpr MVK_slot<MVK_status(MVK_device*, MVK_interrupt_id, std::uint32_t enable)> MVK_ICU_ENABLE{5};
inline constexpr MVK_status MVK_ICU_WAS_ENABLED{1};
inline constexpr MVK_slot<MVK_status(MVK_device*, MVK_interrupt_id)> MVK_ICU_TRIGGER{6};
inline constexpr MVK_slot<MVK_status(MVK_device*, MVK_interrupt_id, MVK_interrupt_handler, void* context)>
    MVK_ICU_SET_HANDLER{7};
inline constexpr MVK_slot<MVK_status(MVK_device*, MVK_interrupt_id, std::uint32_t options)> MVK_ICU_SET_OPTIONS{9};
inline constexpr std::uint32_t MVK_ICU_SOFTWARE_TRIGGERED = 0x200;
inline constexpr MVK_slot<std::uint32_t(MVK_device*, MVK_interrupt_id)> MVK_ICU_IS_CURRENT{17};

struct MVK_icu_device : MVK_device {
  MVK_hash_table handlers;       // by identifier
  MVK_interrupt_id current_irq;  // whose handler runs
  bool reenable;                 // unmask it afterwards
  std::uint32_t saved_masks[4];  // of the peripherals' lines, over a suspend
};
extern MVK_icu_device _mvk_icu;
