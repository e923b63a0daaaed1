/*
 * Rings and clears doorbells by writing one bit, without reading first: number 5 writes 0x20, 33
 * writes 2.
 */
#include "camfirm/ffw64_rtxc/ffw/rtxc/CPlatformIPIManager.h"

#include "camfirm/ffw64_rtxc/ffw/rtxc/InterruptRegisters.h"
#include "hardware/Hw.h"

void CPlatformIPIManager::Set(std::uint32_t number) { HwWrite32(InterruptRegisters::kDoorbellSet, 1u << number % 32); }

void CPlatformIPIManager::Clear(std::uint32_t number) {
  HwWrite32(InterruptRegisters::kDoorbellPending, 1u << number % 32);
}
