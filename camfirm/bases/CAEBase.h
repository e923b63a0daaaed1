#pragma once

#include "camfirm/bases/CAMFBase.h"
#include "camfirm/bases/ExposureParams.h"
#include "camfirm/bases/sCICConfigurationGet.h"

enum eContextSwitchMode : std::uint32_t { CONTEXT_SWITCH_OFF = 0, CONTEXT_SWITCH_ON = 1 };
enum eCAETableType : std::uint32_t { AE_TABLE_CUSTOM = 4, AE_TABLES = 15 };

// The exposure filter, as others command it.
class CAEBase : public CAMFBase {
 public:
  using CAMFBase::CAMFBase;

  virtual int ConvergenceSpeedSet(std::uint64_t channel, std::uint8_t longToShort, std::uint8_t shortToLong, bool now);
  virtual int StabilityToUnstableSet(std::uint64_t channel, std::uint32_t range, bool now);
  virtual int VirtualFrameSizeSet(std::uint64_t channel, std::uint32_t lineLength, std::uint32_t minFrameSize,
                                  std::uint32_t maxFrameSize, std::uint32_t clock, bool now);
  virtual int MainFlashParamsSet(std::uint64_t channel, const sAEMainFlashParams* params, bool now);
  virtual int EITBoundariesSet(std::uint64_t channel, eContextSwitchConfiguration context, const sEITParams* params,
                               bool now);
  virtual int EITBoundariesUpdate(std::uint64_t channel, eContextSwitchConfiguration context, bool now);
  virtual int ControlParamGet(std::uint64_t channel, sAEControlParam* answer);
  virtual int LuxCalcParamsSet(std::uint64_t channel, const sLuxCalcParams* params, bool now);
  virtual int ContextSwitchConfig(std::uint64_t channel, eContextSwitchMode mode, bool now);
  virtual int EVMinusMinMaxSet(std::uint64_t channel, std::uint16_t min, std::uint16_t max, bool now);
  virtual int ExpGainTableSet(std::uint64_t channel, eCAETableType table, std::uint16_t count,
                              const sCAEExpGainEntry* entries, std::uint8_t option, bool now);
  virtual int ConfigurationInfoSet(std::uint64_t channel, std::uint16_t configuration, bool option, bool now);
};
