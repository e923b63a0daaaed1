/*
 * Reads and writes 32-bit registers that lie in a row from kFirst: index 3 is at kFirst + 12.
 */
#include "camfirm/ffw64_rtxc/ffw/rtxc/CPlatformGPIOManager.h"

#include "hardware/Hw.h"

namespace {
constexpr std::uint64_t kFirst = 0x2'2BAA'4100;
}

std::uint32_t CPlatformGPIOManager::Read(std::uint32_t index) { return HwRead32(kFirst + 4 * index); }

void CPlatformGPIOManager::Write(std::uint32_t index, std::uint32_t value) { HwWrite32(kFirst + 4 * index, value); }
