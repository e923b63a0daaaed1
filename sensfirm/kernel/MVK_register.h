#pragma once

#include <cstdint>

#include "hardware/Hw.h"
#include "sensfirm/kernel/MVK_device.h"

// Registers of a mapped device, by their offset in its window.
inline std::uint64_t MVK_register_address(const MVK_device* device, std::uint64_t offset) {
  MVK_assert(device->flags & MVK_DEV_MAPPED, "(handle)->rdi_mapped", "device", 0);
  return device->window + offset;
}

inline std::uint32_t MVK_read32(const MVK_device* device, std::uint64_t offset) {
  return HwRead32(MVK_register_address(device, offset));
}
inline std::uint64_t MVK_read64(const MVK_device* device, std::uint64_t offset) {
  return HwRead64(MVK_register_address(device, offset));
}
inline void MVK_write32(const MVK_device* device, std::uint64_t offset, std::uint32_t value) {
  HwWrite32(MVK_register_address(device, offset), value);
}
inline void MVK_write64(const MVK_device* device, std::uint64_t offset, std::uint64_t value) {
  HwWrite64(MVK_register_address(device, offset), value);
}
