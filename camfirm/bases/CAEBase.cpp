#include "camfirm/bases/CAEBase.h"

int CAEBase::ConvergenceSpeedSet(std::uint64_t, std::uint8_t, std::uint8_t, bool) { return 0; }

int CAEBase::StabilityToUnstableSet(std::uint64_t, std::uint32_t, bool) { return 0; }

int CAEBase::VirtualFrameSizeSet(std::uint64_t, std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t, bool) {
  return 0;
}

int CAEBase::MainFlashParamsSet(std::uint64_t, const sAEMainFlashParams*, bool) { return 0; }

int CAEBase::EITBoundariesSet(std::uint64_t, eContextSwitchConfiguration, const sEITParams*, bool) { return 0; }

int CAEBase::EITBoundariesUpdate(std::uint64_t, eContextSwitchConfiguration, bool) { return 0; }

int CAEBase::ControlParamGet(std::uint64_t, sAEControlParam*) { return 0; }

int CAEBase::LuxCalcParamsSet(std::uint64_t, const sLuxCalcParams*, bool) { return 0; }

int CAEBase::ContextSwitchConfig(std::uint64_t, eContextSwitchMode, bool) { return 0; }

int CAEBase::EVMinusMinMaxSet(std::uint64_t, std::uint16_t, std::uint16_t, bool) { return 0; }

int CAEBase::ExpGainTableSet(std::uint64_t, eCAETableType, std::uint16_t, const sCAEExpGainEntry*, std::uint8_t, bool) {
  return 0;
}

int CAEBase::ConfigurationInfoSet(std::uint64_t, std::uint16_t, bool, bool) { return 0; }
