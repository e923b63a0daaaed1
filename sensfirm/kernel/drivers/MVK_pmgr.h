#pragma once

#include "sensfirm/kernel/MVK_device.h"

// The power manager's methods name a power domain first: 1 to 3 have the serial ports, 11 and 12 the I2C controllers.
using MVK_pmgr_setter = MVK_slot<MVK_status(MVK_device*, std::uint32_t domain, std::uint32_t value)>;
using MVK_pmgr_getter = MVK_slot<MVK_status(MVK_device*, std::uint32_t domain, std::uint32_t* value)>;
using MVK_pmgr_flag_getter =
    MVK_slot<MVK_status(MVK_device*, std::uint32_t domain, std::uint32_t* value, std::uint32_t clear)>;

enum MVK_pmgr_state : std::uint32_t { MVK_PMGR_OFF = 0, MVK_PMGR_ON = 2 };
inline constexpr MVK_pmgr_setter MVK_PMGR_SET_STATE{3};  // returns when the domain is in that state
inline constexpr MVK_pmgr_getter MVK_PMGR_GET_STATE{4};
inline constexpr MVK_pmgr_setter MVK_PMGR_SET_SECOND_STATE{5};
inline constexpr MVK_pmgr_getter MVK_PMGR_GET_SECOND_STATE{6};
inline constexpr MVK_pmgr_setter MVK_PMGR_SET_BIT_28{7};
inline constexpr MVK_pmgr_getter MVK_PMGR_GET_BIT_28{8};
inline constexpr MVK_pmgr_setter MVK_PMGR_SET_BIT_13{9};
inline constexpr MVK_pmgr_getter MVK_PMGR_GET_BIT_13{10};
inline constexpr MVK_pmgr_flag_getter MVK_PMGR_STICKY_8{11};
inline constexpr MVK_pmgr_flag_getter MVK_PMGR_STICKY_9{12};
inline constexpr MVK_pmgr_setter MVK_PMGR_SET_RESET{13};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t domain, std::uint32_t us, std::uint32_t switch_on)>
    MVK_PMGR_PULSE_RESET{14};
inline constexpr MVK_pmgr_setter MVK_PMGR_SET_CLOCK_BIT_31{15};
inline constexpr MVK_pmgr_getter MVK_PMGR_GET_CLOCK_BIT_31{16};
inline constexpr MVK_pmgr_setter MVK_PMGR_SET_CLOCK_BIT_12{17};
inline constexpr MVK_pmgr_getter MVK_PMGR_GET_CLOCK_BIT_12{18};
inline constexpr MVK_pmgr_setter MVK_PMGR_SET_CLOCK_SOURCE{19};  // clock register bits 24-27
inline constexpr MVK_pmgr_getter MVK_PMGR_GET_CLOCK_SOURCE{20};
inline constexpr MVK_pmgr_setter MVK_PMGR_SET_CLOCK_DIVIDER{21};  // clock register bits 0-4
inline constexpr MVK_pmgr_getter MVK_PMGR_GET_CLOCK_DIVIDER{22};
inline constexpr MVK_pmgr_setter MVK_PMGR_SET_AUXILIARY_31{23};
inline constexpr MVK_pmgr_getter MVK_PMGR_GET_AUXILIARY_31{24};
inline constexpr MVK_pmgr_setter MVK_PMGR_SET_AUXILIARY_28{25};  // bits 28-29
inline constexpr MVK_pmgr_getter MVK_PMGR_GET_AUXILIARY_28{26};

// Several fields of a domain's clock register at once. Returns when the change is applied.
MVK_status MVK_pmgr_set_clock_field(MVK_device* device, std::uint32_t domain, std::uint32_t value, std::uint32_t mask);

extern MVK_device _mvk_pmgr;
