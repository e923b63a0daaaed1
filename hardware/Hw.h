#pragma once

#include <cstdint>

// The firmware's only ways out of its processor, the same in both builds. Registers are named by physical address and
// never reached through a pointer: the native build has none, and in the emulator only a plain load or store is seen.
std::uint8_t HwRead8(std::uint64_t address);
std::uint16_t HwRead16(std::uint64_t address);
std::uint32_t HwRead32(std::uint64_t address);
std::uint64_t HwRead64(std::uint64_t address);
void HwWrite8(std::uint64_t address, std::uint8_t value);
void HwWrite16(std::uint64_t address, std::uint16_t value);
void HwWrite32(std::uint64_t address, std::uint32_t value);
void HwWrite64(std::uint64_t address, std::uint64_t value);

// Returns when an interrupt is pending, masked or not.
void HwWaitForInterrupt();
