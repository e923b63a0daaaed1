#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/board/SharedWindow.h"

// The window through which the firmware reaches registers of the host's side, such as the power manager's.
inline constexpr std::uint64_t kHostRegisterPrefix = 0xF000'0000;
inline constexpr std::uint64_t kHostRegistersEnd = 0xFFF0'0000;

// Whether 32-bit registers that the host names can be accessed without an exception.
constexpr bool AreHostRegisters(std::uint64_t address, std::uint32_t bytes) {
  return address % sizeof(std::uint32_t) == 0 && address >= (kSharedBase | kHostRegisterPrefix) &&
         address <= kHostRegistersEnd - bytes;
}

// Maps the firmware's RAM, the window shared with the host and the registers. With wiring, the window starts unmapped
// and its pages can be mapped one by one.
void BSP_mmu_init(bool wiring);
