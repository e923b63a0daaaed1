#pragma once

#include "sensfirm/kernel/MVK_device.h"

// The processor control block, which keeps a few settings of the core over a sleep.
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t on)> MVK_CPU_SET_BIT_44{3};
inline constexpr MVK_slot<std::uint32_t(MVK_device*)> MVK_CPU_GET_BIT_44{4};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t value)> MVK_CPU_SET_120010{5};
inline constexpr MVK_slot<std::uint32_t(MVK_device*)> MVK_CPU_GET_120010{6};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t value)> MVK_CPU_SET_120008{7};
inline constexpr MVK_slot<std::uint32_t(MVK_device*)> MVK_CPU_GET_120008{8};
inline constexpr MVK_slot<std::uint32_t(MVK_device*, std::uint32_t on)> MVK_CPU_SET_KIND_OPTION{9};  // the core kind
inline constexpr MVK_slot<std::uint32_t(MVK_device*)> MVK_CPU_GET_KIND_OPTION{10};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint64_t* six_words)> MVK_CPU_DUMP{11};

struct MVK_cpu_control_device : MVK_device {
  // Over a sleep.
  bool saved_bit_44;
  std::uint32_t saved_120010;
  std::uint32_t saved_120008;
  bool saved_kind_option;
};
extern MVK_cpu_control_device _mvk_cpu_control;
