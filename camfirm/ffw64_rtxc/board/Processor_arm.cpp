/*
 * Carries out the processor operations with EL1 system registers and barrier, TLB and cache
 * instructions. Switches in sctlr_el1 go through enable and disable, which change one bit and keep
 * the others. Work on the whole data cache walks the levels, then the ways and sets of each, and
 * issues one instruction per line.
 */
#include "camfirm/ffw64_rtxc/board/Processor.h"

// A statement expression, so that it can stand for a value; volatile makes each use read the
// register again.
#define READ_SYSTEM(name)                          \
  ({                                               \
    std::uint64_t value_;                          \
    asm volatile("mrs %0, " #name : "=r"(value_)); \
    value_;                                        \
  })
// The isb makes the new setting hold for the instructions that follow; operateOnLevel depends on
// it.
#define WRITE_SYSTEM(name, value) asm volatile("msr " #name ", %0\n\tisb" : : "r"(std::uint64_t{value}) : "memory")

namespace {

enum SystemControl : std::uint64_t { kMmu = 1 << 0, kDataCache = 1 << 2, kInstructionCache = 1 << 12 };

void enable(SystemControl bit) { WRITE_SYSTEM(sctlr_el1, READ_SYSTEM(sctlr_el1) | bit); }
void disable(SystemControl bit) { WRITE_SYSTEM(sctlr_el1, READ_SYSTEM(sctlr_el1) & ~bit); }

void operate(eDataCacheOperation operation, std::uint64_t setAndWay) {
  switch (operation) {
    case InvalidateDataCache:
      asm volatile("dc isw, %0" : : "r"(setAndWay) : "memory");
      break;
    case CleanInvalidateDataCache:
      asm volatile("dc cisw, %0" : : "r"(setAndWay) : "memory");
      break;
    case CleanDataCache:
      asm volatile("dc csw, %0" : : "r"(setAndWay) : "memory");
      break;
  }
}

// ccsidr_el1 describes the cache that csselr_el1 selects, so the selection must come first. Bit 0
// stays 0 there, which means the data or unified cache.
void operateOnLevel(eDataCacheOperation operation, std::uint64_t level) {
  WRITE_SYSTEM(csselr_el1, level << 1);
  const std::uint64_t size = READ_SYSTEM(ccsidr_el1);
  // The field holds the logarithm of the line size less 4: a value of 2 gives shift 6, lines of 64
  // bytes.
  const std::uint64_t lineShift = (size & 7) + 4;
  const std::uint64_t lastWay = size >> 3 & 0x3ff;
  const std::uint64_t lastSet = size >> 13 & 0x7fff;
  // The way sits at the top of the low 32 bits. With 4 ways lastWay is 3 and the shift 30, so way
  // 1, set 2 of level 0 with 64-byte lines is 0x40000080. A single way needs no bits, and
  // __builtin_clz is undefined for 0.
  const int wayShift = lastWay ? __builtin_clz(static_cast<std::uint32_t>(lastWay)) : 0;
  for (std::uint64_t way = 0; way <= lastWay; ++way)
    for (std::uint64_t set = 0; set <= lastSet; ++set)
      operate(operation, way << wayShift | set << lineShift | level << 1);
}

}  // namespace

void ArmEnableMmu() { enable(kMmu); }
// Translations cached so far are dropped, so that none outlives its table until the MMU is enabled
// again.
void ArmDisableMmu() {
  disable(kMmu);
  ArmInvalidateTlb();
}
// The first barrier completes earlier table writes before the invalidation, the second waits for
// its end.
void ArmInvalidateTlb() { asm volatile("dsb sy\n\ttlbi vmalle1\n\tdsb sy\n\tisb" : : : "memory"); }
void ArmInstructionBarrier() { asm volatile("isb" : : : "memory"); }

void ArmSetTranslationTableBaseAddress(std::uint64_t base) {
  WRITE_SYSTEM(ttbr0_el1, base);
  WRITE_SYSTEM(ttbr1_el1, 0);
}
std::uint64_t ArmGetTranslationTableBaseAddress() { return READ_SYSTEM(ttbr0_el1); }
void ArmSetTranslationControlRegisterEL1(std::uint64_t value) { WRITE_SYSTEM(tcr_el1, value); }
std::uint64_t ArmGetTranslationControlRegisterEL1() { return READ_SYSTEM(tcr_el1); }
void SetEL1MAIR(std::uint64_t value) { WRITE_SYSTEM(mair_el1, value); }

void ArmSetVectorBase(std::uint64_t base) { WRITE_SYSTEM(vbar_el1, base); }
std::uint64_t ArmGetVectorBase() { return READ_SYSTEM(vbar_el1); }
// Mask bit 4 stands for SError alone; ordinary interrupts keep their state.
void ArmEnableAsynchExceptions() { asm volatile("msr daifclr, #4" : : : "memory"); }
void ArmDisableAsynchExceptions() { asm volatile("msr daifset, #4" : : : "memory"); }

void ArmEnableInstructionCache() { enable(kInstructionCache); }
void ArmDisableInstructionCache() { disable(kInstructionCache); }
void ArmInvalidateInstructionCache() { asm volatile("ic iallu\n\tdsb sy\n\tisb" : : : "memory"); }
void ArmEnableDataCache() { enable(kDataCache); }
void ArmDisableDataCache() { disable(kDataCache); }
void ArmProcessorFeature(std::uint64_t* feature) { *feature = READ_SYSTEM(id_aa64pfr0_el1); }

void arm_do_whole_dcache(eDataCacheOperation operation) {
  constexpr std::uint64_t kLevels = 7;
  constexpr std::uint64_t kHasDataCache = 2;  // its own, or one for both
  asm volatile("dsb sy" : : : "memory");
  const std::uint64_t types = READ_SYSTEM(clidr_el1);
  // Three bits describe each level; 0 means no cache and 1 instructions only. Inner levels come
  // first, since a line cleaned from one can land in the next.
  for (std::uint64_t level = 0; level < kLevels; ++level)
    if ((types >> (3 * level) & 7) >= kHasDataCache) operateOnLevel(operation, level);
  asm volatile("dsb sy\n\tisb" : : : "memory");
}
