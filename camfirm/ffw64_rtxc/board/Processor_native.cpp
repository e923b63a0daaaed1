/*
 * Stands in for the system registers on a native build. The translation table base, translation
 * control and vector base are kept in variables, so that a getter returns what was last set; the
 * other operations do nothing, and the attributes given to SetEL1MAIR are dropped.
 */
#include "camfirm/ffw64_rtxc/board/Processor.h"

namespace {
constinit std::uint64_t tableBase = 0;
constinit std::uint64_t translationControl = 0;
constinit std::uint64_t vectorBase = 0;
}  // namespace

void ArmSetTranslationTableBaseAddress(std::uint64_t base) { tableBase = base; }
std::uint64_t ArmGetTranslationTableBaseAddress() { return tableBase; }
void ArmSetTranslationControlRegisterEL1(std::uint64_t value) { translationControl = value; }
std::uint64_t ArmGetTranslationControlRegisterEL1() { return translationControl; }
void ArmSetVectorBase(std::uint64_t base) { vectorBase = base; }
std::uint64_t ArmGetVectorBase() { return vectorBase; }
// No feature is reported, but the caller's variable is still written.
void ArmProcessorFeature(std::uint64_t* feature) { *feature = 0; }

void ArmEnableMmu() {}
void ArmDisableMmu() {}
void ArmInvalidateTlb() {}
void ArmInstructionBarrier() {}
void SetEL1MAIR(std::uint64_t) {}
void ArmEnableAsynchExceptions() {}
void ArmDisableAsynchExceptions() {}
void ArmEnableInstructionCache() {}
void ArmDisableInstructionCache() {}
void ArmInvalidateInstructionCache() {}
void ArmEnableDataCache() {}
void ArmDisableDataCache() {}
void arm_do_whole_dcache(eDataCacheOperation) {}
