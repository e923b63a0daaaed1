/*
 * Drives the processor's counters through memory-mapped registers. A counter is first given its
 * event with pmuCounterProgrammableConfig and then started, which sets its two enable bits;
 * reading it returns its 32-bit value register. The control register has switches of its own,
 * which pmuEnable and pmuDisable change apart from the enable bits of the counters. The cycle
 * functions are the programmable ones applied to counter 0, except for the reset, which clears
 * that one value alone. Shared registers are changed by reading, altering and writing back without
 * a lock, so calls that change them must not interrupt one another.
 */
#include "camfirm/ffw64_rtxc/board/PerformanceMonitor.h"

#include <iterator>

#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "hardware/Hw.h"

namespace {

constexpr std::uint64_t kMonitor = 0x2'1003'0000;
constexpr std::uint64_t kControl = kMonitor + 0x08;
constexpr std::uint64_t kEnables = kMonitor + 0x18;
constexpr std::uint64_t kOverflow = kMonitor + 0xd0;

// These eight bits are set and cleared together; the rest of the register is written back as it
// was read.
constexpr std::uint64_t kEnabled = 0xff;  // of kControl

constexpr std::uint32_t kCycles = 0;
constexpr std::uint32_t kFirstWithEvent = 2;
constexpr std::uint32_t kCounters = 10;

// Value registers are eight bytes apart, though only 32 bits of each are accessed: counter 3 is at
// kMonitor + 0x118.
constexpr std::uint64_t Value(std::uint32_t counter) { return kMonitor + 0x100 + 8 * counter; }

// Each counter has two enable bits, eight apart.
constexpr std::uint64_t FirstEnable(std::uint32_t counter) {
  // Counters 0 to 7 use bits 8 to 15 and, eight higher, 16 to 23. Counter 8 would collide with the
  // latter at bit 16, so counters 8 and 9 have bits 40 and 41, and 48 and 49 as their second ones.
  // That is why the register is accessed with 64 bits.
  return std::uint64_t{1} << (counter < 8 ? 8 + counter : 32 + counter);
}

// Counters 2 to 9 have a byte each that selects the event, four in a register.
constexpr std::uint32_t kEventMask = 0xff;
// SelectionShift relies on this check: for counters 0 and 1 its unsigned subtraction would wrap
// around.
constexpr bool HasEvent(std::uint32_t counter) { return counter >= kFirstWithEvent && counter < kCounters; }
constexpr std::uint64_t Selection(std::uint32_t counter) { return kMonitor + (counter < 6 ? 0x50 : 0x60); }
// Counter 7 is the second in its register: (7 - 2) % 4 = 1, so its byte begins at bit 8 of the
// register at offset 0x60.
constexpr int SelectionShift(std::uint32_t counter) { return 8 * ((counter - kFirstWithEvent) % 4); }

// By the architecture's event numbers.
constexpr const char* kEventNames[] = {
    "SW Increment",
    "Level 1 instruction cache refill",
    "Level 1 instruction TLB refill",
    "Level 1 data cache refill",
    "Level 1 data cache access",
    "Level 1 data TLB refill",
    "Load",
    "Store",
    "Instruction architecturally execute",
    "Exception taken",
    "Exception return",
    "Write to CONTEXTIDR",
    "Software change of the PC",
    "Immediate branch",
    "Procedure return",
    "Unaligned load or store",
    "Mispredicted or not predicted branch speculatively executed",
    "Cycle",
    "Predictable branch speculatively executed",
    "Data memory access",
    "Level 1 instruction cache access",
    "Level 1 data cache write-back",
    "Level 2 data cache access",
    "Level 2 data cache refill",
    "Level 2 data cache write-back",
    "Bus access",
    "Local memory error",
    "Operation speculatively executed",
    "Instruction architecturally executed, condition code check pass, write to TTBR",
    "Bus cycle",
    "Odd-number counter: increment count by one for each overflow of the preceding even-number counter",
    "Level 1 data cache allocation without refill",
    "Level 2 data cache allocation without refill",
    "Instruction architecturally executed, branch",
    "Instruction architecturally executed, mispredicted branch",
    "No operation issued due to the frontend",
    "No operation issued due to the backend",
    "Level 1 data or unified TLB access",
    "Level 1 instruction TLB access",
    "Attributable Level 2 instruction cache access",
    "Attributable Level 2 instruction cache refill",
    "Attributable Level 3 data or unified cache allocation without refill",
    "Attributable Level 3 data or unified cache refill",
    "Attributable Level 3 data or unified cache access",
    "Attributable Level 3 data or unified cache write-back",
    "Attributable Level 2 data or unified TLB refill",
    "Attributable Level 2 instruction TLB refill",
    "Attributable Level 2 data or unified TLB access",
    "Attributable Level 2 instruction TLB access",
};

}  // namespace

// 8, which is a count and not the highest number: these counters are numbered 2 to 9.
std::uint32_t pmuCounterProgrammableTotal() { return kCounters - kFirstWithEvent; }

void pmuEnable() { HwWrite64(kControl, HwRead64(kControl) | kEnabled); }
void pmuDisable() { HwWrite64(kControl, HwRead64(kControl) & ~kEnabled); }

void pmuCounterCycleStart() { pmuCounterProgrammableStart(kCycles); }
void pmuCounterCycleStop() { pmuCounterProgrammableStop(kCycles); }
std::uint32_t pmuCounterCycleRead() { return pmuCounterProgrammableRead(kCycles); }
void pmuCounterCycleReset() { HwWrite32(Value(kCycles), 0); }

void pmuCounterProgrammableConfig(std::uint32_t counter, std::uint32_t event) {
  if (!HasEvent(counter)) return;
  const int shift = SelectionShift(counter);
  // The three other counters in this register keep their events. The event is cut to its low byte,
  // since a wider number would spill into the neighbour's: for counter 3, event 0x11 is written as
  // 0x1100.
  const std::uint32_t others = HwRead32(Selection(counter)) & ~(kEventMask << shift);
  HwWrite32(Selection(counter), others | (event & kEventMask) << shift);
}

std::uint32_t pmuCounterProgrammableEventCurrent(std::uint32_t counter) {
  return HasEvent(counter) ? HwRead32(Selection(counter)) >> SelectionShift(counter) & kEventMask : 0;
}

void pmuCounterProgrammableStart(std::uint32_t counter) {
  if (counter >= kCounters) return;
  // The two bits are set by separate writes, the lower one first: bits 10 and 18 for counter 2.
  for (const std::uint64_t enable : {FirstEnable(counter), FirstEnable(counter) << 8})
    HwWrite64(kEnables, HwRead64(kEnables) | enable);
  ArmInstructionBarrier();
}

void pmuCounterProgrammableStop(std::uint32_t counter) {
  if (counter >= kCounters) return;
  // Neither the value nor the event selection is written here, so a later start needs no new
  // configuration.
  for (const std::uint64_t enable : {FirstEnable(counter), FirstEnable(counter) << 8})
    HwWrite64(kEnables, HwRead64(kEnables) & ~enable);
}

std::uint32_t pmuCounterProgrammableRead(std::uint32_t counter) {
  return counter < kCounters ? HwRead32(Value(counter)) : 0;
}

void pmuCounterProgrammableReset() {
  // This covers the cycle counter as well, so a cycle measurement under way loses its count.
  for (std::uint32_t counter = 0; counter < kCounters; ++counter) HwWrite32(Value(counter), 0);
}

const char* pmuCounterProgrammableString(std::uint32_t counter) {
  const std::uint32_t event = pmuCounterProgrammableEventCurrent(counter);
  // The event number is the index into the names. The last one is 0x30, so event 0x40 yields the
  // fallback. Either way the text is static and must not be freed.
  return event < std::size(kEventNames) ? kEventNames[event] : "NOT AVAILABLE";
}

std::uint32_t pmuOverflowRead() { return HwRead32(kOverflow); }
