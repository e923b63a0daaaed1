#pragma once

#include "sensfirm/kernel/MVK_register.h"
#include "sensfirm/kernel/drivers/MVK_shim.h"

// What the files of the driver share.

// The controller's interrupt registers: one bit for each channel, a register for each direction.
enum _mvk_shim_register : std::uint32_t {
  _MVK_SHIM_READY_OFF = 0x08,
  _MVK_SHIM_READY_ON = 0x10,  // reads as what is on
  _MVK_SHIM_READY_PENDING = 0x18,
  _MVK_SHIM_UNAVAILABLE_CLEAR = 0x48,
  _MVK_SHIM_UNAVAILABLE_PENDING = 0x58,
  _MVK_SHIM_TIMEOUT_OFF = 0x88,  // also clears it
  _MVK_SHIM_TIMEOUT_ON = 0x90,
  _MVK_SHIM_TIMEOUT_PENDING = 0x98,
};

constexpr std::uint64_t _mvk_shim_offset(std::uint32_t group, _mvk_shim_register which, std::uint32_t direction) {
  return 0x1100 + 0x100 * group + which + 4 * direction;
}

// Of this processor's group.
inline std::uint32_t _mvk_shim_read(const MVK_shim_controller* self, _mvk_shim_register which,
                                    std::uint32_t direction) {
  return MVK_read32(self, _mvk_shim_offset(self->cpu_group, which, direction));
}
inline void _mvk_shim_write(const MVK_shim_channel* channel, _mvk_shim_register which) {
  const MVK_shim_controller* parent = channel->parent;
  MVK_write32(parent, _mvk_shim_offset(parent->cpu_group, which, channel->direction), 1u << channel->index);
}
