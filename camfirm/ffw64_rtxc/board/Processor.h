#pragma once

#include <cstdint>

#include "hardware/HwInterrupt.h"

// Interrupts of the running context. Disable answers 1 when they were enabled before.
inline int ArmDisableInterrupts() { return HwMaskInterrupts(); }
inline void ArmEnableInterrupts() { HwOpenInterrupts(); }
inline int ArmGetInterruptState() { return HwInterruptsOpen(); }

// Interrupts stay masked while this lives.
class CInterruptLock {
 public:
  CInterruptLock() : wereEnabled_(ArmDisableInterrupts()) {}
  ~CInterruptLock() {
    if (wereEnabled_) ArmEnableInterrupts();
  }
  CInterruptLock(const CInterruptLock&) = delete;
  CInterruptLock& operator=(const CInterruptLock&) = delete;

 private:
  int wereEnabled_;
};

[[noreturn]] void StopCore();  // nothing runs any more, no interrupt either

// System registers of exception level 1. Natively there is neither an MMU nor a cache, and what is set is only kept.
void ArmEnableMmu();
void ArmDisableMmu();
void ArmInvalidateTlb();
void ArmInstructionBarrier();
void ArmSetTranslationTableBaseAddress(std::uint64_t base);
std::uint64_t ArmGetTranslationTableBaseAddress();
void ArmSetTranslationControlRegisterEL1(std::uint64_t value);
std::uint64_t ArmGetTranslationControlRegisterEL1();
void SetEL1MAIR(std::uint64_t value);

void ArmSetVectorBase(std::uint64_t base);
std::uint64_t ArmGetVectorBase();
void ArmEnableAsynchExceptions();
void ArmDisableAsynchExceptions();

void ArmEnableInstructionCache();
void ArmDisableInstructionCache();
void ArmInvalidateInstructionCache();
void ArmEnableDataCache();
void ArmDisableDataCache();
inline void ArmEnableBranchPrediction() {}  // it is always on
inline void ArmDisableBranchPrediction() {}

void ArmProcessorFeature(std::uint64_t* feature);  // register 0 of these
const char* BSP_processorMode();

// Every set and way of every data cache.
enum eDataCacheOperation : int { InvalidateDataCache, CleanInvalidateDataCache, CleanDataCache };
void arm_do_whole_dcache(eDataCacheOperation operation);
