#pragma once

#include "camfirm/bases/CAMFBase.h"
#include "camfirm/bases/ExposureModes.h"
#include "camfirm/bases/ExposureParams.h"
#include "camfirm/bases/sCICConfigurationGet.h"

struct sAEBracketingParams;
struct sAEMultiChUnifiedBracketingParams;
struct sAEProjectorRepeatSequenceParams;
struct sAEUnifiedBracketingParams;

// The front end of the exposure filter. Each operation sends the command of its name (ExposureCommands.h) and waits for
// the acknowledgement.
class CAEBase : public CAMFBase {
 public:
  enum eInput : std::uint32_t { INPUT_STATISTICS, INPUT_HDR, INPUT_DEPTH, INPUT_ATTENTION, kInputs };
  enum eOutput : std::uint32_t { OUTPUT_CAPTURE, kOutputs };
  enum ePool : std::uint32_t { POOL_RESULT, kPools };

  // The filter has pins for the channels below `channels`.
  CAEBase(const char* name, CObject* parent, int priority, std::uint64_t channels);
  bool ChannelInMF(std::uint64_t channel) const override { return channel < channels_; }
  virtual void CaptureStartInit(std::uint64_t /*channel*/, std::uint32_t /*exposure*/) {
  }  // a hook for the IR camera's filter

  // Convergence and stability.
  int ConvergenceSpeedSet(std::uint64_t channel, std::uint8_t longToShort, std::uint8_t shortToLong, bool now);
  int ConvergenceSpeedGet(std::uint64_t channel, std::uint8_t* longToShort, std::uint8_t* shortToLong);
  int ConvSpeedSet(std::uint64_t channel, std::uint32_t first, std::uint32_t second, std::uint32_t third,
                   std::uint32_t fourth, bool now);
  int StabilityToUnstableSet(std::uint64_t channel, std::uint32_t range, bool now);
  int StabilityToUnstableGet(std::uint64_t channel, std::uint32_t* range);
  int StabilityToStableSet(std::uint64_t channel, std::uint32_t range, bool now);
  int StabilityToStableGet(std::uint64_t channel, std::uint32_t* range);
  int StableGet(std::uint64_t channel, std::uint8_t* stable, std::uint8_t* convergingUp, std::uint8_t* convergingDown);
  int ConvergeAndSaveAEParams(std::uint64_t channel, bool inOneFrame, bool now);
  int UpdateSuspendAutoResume(std::uint64_t channel, std::uint64_t master, std::uint64_t slave, bool now);
  int suspendMaskGet(std::uint64_t channel, std::uint8_t* mask);

  // Metering and target brightness.
  int OutlierClipCountSet(std::uint64_t channel, std::uint32_t count, bool now);
  int OutlierClipCountGet(std::uint64_t channel, std::uint32_t* count);
  int ExposureBiasSet(std::uint64_t channel, std::uint16_t bias, std::uint32_t transition, bool now);
  int ExposureBiasGet(std::uint64_t channel, std::uint16_t* bias);
  int TargetBrightnessSet(std::uint64_t channel, std::uint32_t value, bool now);
  int TargetBrightnessGet(std::uint64_t channel, std::uint32_t* value);
  int LuxCalcParamsSet(std::uint64_t channel, const sLuxCalcParams* params, bool now);
  int FlickerDetectionDataSet(std::uint64_t channel, std::uint32_t frequency, std::uint32_t clock, bool now);
  int PanoAELimitSet(std::uint64_t channel, std::int16_t up, std::int16_t down, bool now);
  int StageDetectEnableSet(std::uint64_t channel, std::uint8_t on);
  int StageDetectEnableGet(std::uint64_t channel, std::uint8_t* on);
  int FdaeWeightMultiplierSet(std::uint64_t channel, std::int32_t value, bool now);

  // Limits of integration time and gain. EIT is the effective integration time: time multiplied by gain.
  int MaxIntegrationTimeSet(std::uint64_t channel, std::uint32_t value, bool now);
  int MaxIntegrationTimeGet(std::uint64_t channel, std::uint32_t* value);
  int GainCapSet(std::uint64_t channel, std::uint32_t gain, bool now);
  int GainCapGet(std::uint64_t channel, std::uint32_t* gain);
  int GainCapMinSet(std::uint64_t channel, std::uint32_t gain, bool now);
  int GainCapMinGet(std::uint64_t channel, std::uint32_t* gain);
  int GainCapInIntegrationSet(std::uint64_t channel, std::uint32_t gain, bool now);
  int GainCapInIntegrationGet(std::uint64_t channel, std::uint32_t* gain);
  int GainCapMinOffExpTimeSet(std::uint64_t channel, std::uint32_t microseconds, bool now);
  int GainCapMinOffExpTimeGet(std::uint64_t channel, std::uint32_t* microseconds);
  int AGCSet(std::uint64_t channel, std::uint32_t gain, bool now);
  int AGCGet(std::uint64_t channel, std::uint32_t* gain);
  int AGCsSet(std::uint64_t channel, std::uint32_t maxGain, std::uint32_t maxHighGain, bool now);
  int InitialEITSet(std::uint64_t channel, std::uint32_t value, bool now);
  int MinimumEITSet(std::uint64_t channel, std::uint32_t value, bool now);
  int ExpGainTableSet(std::uint64_t channel, eCAETableType table, std::uint16_t count, const sCAEExpGainEntry* entries,
                      std::uint8_t mode, bool now);
  int ExpGainTableGet(std::uint64_t channel, eCAETableType table, std::uint16_t* count, sCAEExpGainEntry* entries,
                      std::uint8_t* mode);

  // The sensor's configuration and contexts.
  int VirtualFrameSizeSet(std::uint64_t channel, std::uint32_t lineLength, std::uint32_t minFrameSize,
                          std::uint32_t maxFrameSize, std::uint32_t clock, bool now);
  int VirtualFrameOffsetsSet(std::uint64_t channel, std::uint32_t first, std::uint32_t second, bool now);
  int Configure(std::uint64_t channel, bool now);
  int EITBoundariesSet(std::uint64_t channel, eContextSwitchConfiguration context, const sEITParams* params, bool now);
  int EITBoundariesUpdate(std::uint64_t channel, eContextSwitchConfiguration context, bool now);
  int ControlParamGet(std::uint64_t channel, sAEControlParam* answer);
  int ContextSwitchConfig(std::uint64_t channel, eContextSwitchMode mode, bool now);
  int ConfigurationInfoSet(std::uint64_t channel, std::uint16_t marginLines, bool option, bool now);
  int MultiCamSessionSet(std::uint64_t channel, std::uint8_t count, const std::uint8_t* sessions);

  // Manual exposure and operating modes.
  int IntegrationTimeSet(std::uint64_t channel, std::uint32_t value, bool now);
  int GainSet(std::uint64_t channel, std::uint16_t value, bool now);
  int ManualModeSet(std::uint64_t channel, eAEManualMode mode, bool now);
  int ManualExposureGainSet(std::uint64_t channel, std::uint32_t microseconds, std::uint16_t analogGain,
                            std::uint16_t ispGain, std::uint16_t sensorDigitalGain, std::uint32_t frameRate,
                            std::uint32_t tag, bool now);
  int OperationModeSet(std::uint64_t channel, eAEMode mode, bool now);
  int OperationModeGet(std::uint64_t channel, eAEMode* mode);
  int PreFrameSet(std::uint64_t channel, std::uint32_t value, bool now);
  int PreFrameGet(std::uint64_t channel, std::uint32_t* value);

  // Flash.
  int MainFlashParamsSet(std::uint64_t channel, const sAEMainFlashParams* params, bool now);
  int MainFlashParamsGet(std::uint64_t channel, sAEMainFlashParams* params);
  int ManualFlashExposureSet(std::uint64_t channel, const sAEFlashManualExposure* params, bool now);
  int SlowSyncFlashSet(std::uint64_t channel, bool on, bool now);
  int SlowSyncFlashGet(std::uint64_t channel, bool* on);

  // Bracketing.
  int BracketingParamsSet(std::uint64_t channel, const sAEBracketingParams* params, bool now);
  int UnifiedBracketingParamsSet(std::uint64_t channel, const sAEUnifiedBracketingParams* params, bool now);
  int MultiChUnifiedBracketingParamsSet(std::uint64_t channel, const sAEMultiChUnifiedBracketingParams* params,
                                        bool now);
  int EVMinusMinMaxSet(std::uint64_t channel, std::uint16_t min, std::uint16_t max, bool now);
  int EVMinusMinMaxGet(std::uint64_t channel, std::uint16_t* min, std::uint16_t* max);

  // Face identification, which only the IR camera's filter serves.
  int VUKStart(std::uint64_t channel, std::uint8_t mode, std::uint32_t flags, std::uint32_t option,
               std::uint32_t argument);
  int VUKStop(std::uint64_t channel);
  int ProjectorRepeatParamsSet(std::uint64_t channel, const sAEProjectorRepeatSequenceParams* params, bool now);

 protected:
  const std::uint64_t channels_;
};
