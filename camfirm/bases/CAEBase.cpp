#include "camfirm/bases/CAEBase.h"

#include "camfirm/bases/ExposureCommands.h"
#include "camfirm/bases/FrameWait.h"

CAEBase::CAEBase(const char* name, CObject* parent, int priority, std::uint64_t channels)
    : CAMFBase(name, parent, priority, channels, channels, 1, 1, kInputs, kOutputs, kPools), channels_(channels) {}

int CAEBase::ConvergenceSpeedSet(std::uint64_t channel, std::uint8_t longToShort, std::uint8_t shortToLong, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::ConvergenceSpeedSet{longToShort, shortToLong}, now);
}

int CAEBase::ConvergenceSpeedGet(std::uint64_t channel, std::uint8_t* longToShort, std::uint8_t* shortToLong) {
  AECmd::ConvergenceSpeedGet command;
  if (CChannelCmd::Ask(*this, channel, &command) != 0) return kFailed;
  *longToShort = command.longToShort;
  *shortToLong = command.shortToLong;
  return 0;
}

int CAEBase::ConvSpeedSet(std::uint64_t channel, std::uint32_t first, std::uint32_t second, std::uint32_t third,
                          std::uint32_t fourth, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::ConvSpeedSet{first, second, third, fourth}, now);
}

int CAEBase::StabilityToUnstableSet(std::uint64_t channel, std::uint32_t range, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::StabilityToUnstableSet{range}, now);
}

int CAEBase::StabilityToUnstableGet(std::uint64_t channel, std::uint32_t* range) {
  return CChannelCmd::Fetch<AECmd::StabilityToUnstableGet>(*this, channel, range);
}

int CAEBase::StabilityToStableSet(std::uint64_t channel, std::uint32_t range, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::StabilityToStableSet{range}, now);
}

int CAEBase::StabilityToStableGet(std::uint64_t channel, std::uint32_t* range) {
  return CChannelCmd::Fetch<AECmd::StabilityToStableGet>(*this, channel, range);
}

int CAEBase::StableGet(std::uint64_t channel, std::uint8_t* stable, std::uint8_t* convergingUp,
                       std::uint8_t* convergingDown) {
  AECmd::StableGet command;
  if (CChannelCmd::Ask(*this, channel, &command) != 0) return kFailed;
  *stable = command.stable;
  *convergingUp = command.convergingUp;
  *convergingDown = command.convergingDown;
  return 0;
}

int CAEBase::ConvergeAndSaveAEParams(std::uint64_t channel, bool inOneFrame, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::ConvergeAndSaveAEParams{inOneFrame}, now, kFrameWaitTicks);
}

int CAEBase::UpdateSuspendAutoResume(std::uint64_t channel, std::uint64_t master, std::uint64_t slave, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::UpdateSuspendAutoResume{master, slave}, now, kFrameWaitTicks);
}

int CAEBase::suspendMaskGet(std::uint64_t channel, std::uint8_t* mask) {
  *mask = 0;
  return CChannelCmd::Fetch<AECmd::suspendMaskGet>(*this, channel, mask);
}

int CAEBase::OutlierClipCountSet(std::uint64_t channel, std::uint32_t count, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::OutlierClipCountSet{count}, now);
}

int CAEBase::OutlierClipCountGet(std::uint64_t channel, std::uint32_t* count) {
  return CChannelCmd::Fetch<AECmd::OutlierClipCountGet>(*this, channel, count);
}

int CAEBase::ExposureBiasSet(std::uint64_t channel, std::uint16_t bias, std::uint32_t transition, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::ExposureBiasSet{bias, transition}, now);
}

int CAEBase::ExposureBiasGet(std::uint64_t channel, std::uint16_t* bias) {
  return CChannelCmd::Fetch<AECmd::ExposureBiasGet>(*this, channel, bias);
}

int CAEBase::TargetBrightnessSet(std::uint64_t channel, std::uint32_t value, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::TargetBrightnessSet{value}, now);
}

int CAEBase::TargetBrightnessGet(std::uint64_t channel, std::uint32_t* value) {
  return CChannelCmd::Fetch<AECmd::TargetBrightnessGet>(*this, channel, value);
}

int CAEBase::LuxCalcParamsSet(std::uint64_t channel, const sLuxCalcParams* params, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::LuxCalcParamsSet{*params}, now);
}

int CAEBase::FlickerDetectionDataSet(std::uint64_t channel, std::uint32_t frequency, std::uint32_t clock, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::FlickerDetectionDataSet{frequency, clock}, now);
}

int CAEBase::PanoAELimitSet(std::uint64_t channel, std::int16_t up, std::int16_t down, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::PanoAELimitSet{up, down}, now);
}

int CAEBase::StageDetectEnableSet(std::uint64_t channel, std::uint8_t on) {
  return CChannelCmd::Send(*this, channel, AECmd::StageDetectEnableSet{on != 0});
}

int CAEBase::StageDetectEnableGet(std::uint64_t channel, std::uint8_t* on) {
  return CChannelCmd::Fetch<AECmd::StageDetectEnableGet>(*this, channel, on);
}

int CAEBase::FdaeWeightMultiplierSet(std::uint64_t channel, std::int32_t value, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::FdaeWeightMultiplierSet{value}, now);
}

int CAEBase::MaxIntegrationTimeSet(std::uint64_t channel, std::uint32_t value, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::MaxIntegrationTimeSet{value}, now);
}

int CAEBase::MaxIntegrationTimeGet(std::uint64_t channel, std::uint32_t* value) {
  return CChannelCmd::Fetch<AECmd::MaxIntegrationTimeGet>(*this, channel, value);
}

int CAEBase::GainCapSet(std::uint64_t channel, std::uint32_t gain, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::GainCapSet{gain}, now);
}

int CAEBase::GainCapGet(std::uint64_t channel, std::uint32_t* gain) {
  return CChannelCmd::Fetch<AECmd::GainCapGet>(*this, channel, gain);
}

int CAEBase::GainCapMinSet(std::uint64_t channel, std::uint32_t gain, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::GainCapMinSet{gain}, now);
}

int CAEBase::GainCapMinGet(std::uint64_t channel, std::uint32_t* gain) {
  return CChannelCmd::Fetch<AECmd::GainCapMinGet>(*this, channel, gain);
}

int CAEBase::GainCapInIntegrationSet(std::uint64_t channel, std::uint32_t gain, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::GainCapInIntegrationSet{gain}, now);
}

int CAEBase::GainCapInIntegrationGet(std::uint64_t channel, std::uint32_t* gain) {
  return CChannelCmd::Fetch<AECmd::GainCapInIntegrationGet>(*this, channel, gain);
}

int CAEBase::GainCapMinOffExpTimeSet(std::uint64_t channel, std::uint32_t microseconds, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::GainCapMinOffExpTimeSet{microseconds}, now);
}

int CAEBase::GainCapMinOffExpTimeGet(std::uint64_t channel, std::uint32_t* microseconds) {
  return CChannelCmd::Fetch<AECmd::GainCapMinOffExpTimeGet>(*this, channel, microseconds);
}

int CAEBase::AGCSet(std::uint64_t channel, std::uint32_t gain, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::AGCSet{gain}, now);
}

int CAEBase::AGCGet(std::uint64_t channel, std::uint32_t* gain) {
  return CChannelCmd::Fetch<AECmd::AGCGet>(*this, channel, gain);
}

int CAEBase::AGCsSet(std::uint64_t channel, std::uint32_t maxGain, std::uint32_t maxHighGain, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::AGCsSet{maxGain, maxHighGain}, now);
}

int CAEBase::InitialEITSet(std::uint64_t channel, std::uint32_t value, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::InitialEITSet{value}, now);
}

int CAEBase::MinimumEITSet(std::uint64_t channel, std::uint32_t value, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::MinimumEITSet{value}, now);
}

int CAEBase::ExpGainTableSet(std::uint64_t channel, eCAETableType table, std::uint16_t count,
                             const sCAEExpGainEntry* entries, std::uint8_t mode, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::ExpGainTableSet{table, count, entries, mode}, now);
}

int CAEBase::ExpGainTableGet(std::uint64_t channel, eCAETableType table, std::uint16_t* count,
                             sCAEExpGainEntry* entries, std::uint8_t* mode) {
  AECmd::ExpGainTableGet command{.table = table, .entries = entries};
  if (CChannelCmd::Ask(*this, channel, &command) != 0) return kFailed;
  *count = command.count;
  *mode = command.mode;
  return 0;
}

int CAEBase::VirtualFrameSizeSet(std::uint64_t channel, std::uint32_t lineLength, std::uint32_t minFrameSize,
                                 std::uint32_t maxFrameSize, std::uint32_t clock, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::VirtualFrameSizeSet{lineLength, minFrameSize, maxFrameSize, clock},
                           now);
}

int CAEBase::VirtualFrameOffsetsSet(std::uint64_t channel, std::uint32_t first, std::uint32_t second, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::VirtualFrameOffsetsSet{first, second}, now);
}

int CAEBase::Configure(std::uint64_t channel, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::Configure{}, now);
}

int CAEBase::EITBoundariesSet(std::uint64_t channel, eContextSwitchConfiguration context, const sEITParams* params,
                              bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::EITBoundariesSet{context, *params}, now);
}

int CAEBase::EITBoundariesUpdate(std::uint64_t channel, eContextSwitchConfiguration context, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::EITBoundariesUpdate{context}, now);
}

int CAEBase::ControlParamGet(std::uint64_t channel, sAEControlParam* answer) {
  return CChannelCmd::Send(*this, channel, AECmd::ControlParamGet{answer});
}

int CAEBase::ContextSwitchConfig(std::uint64_t channel, eContextSwitchMode mode, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::ContextSwitchConfig{mode}, now);
}

int CAEBase::ConfigurationInfoSet(std::uint64_t channel, std::uint16_t marginLines, bool option, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::ConfigurationInfoSet{marginLines, option}, now);
}

int CAEBase::MultiCamSessionSet(std::uint64_t channel, std::uint8_t count, const std::uint8_t* sessions) {
  return CChannelCmd::Send(*this, channel, AECmd::MultiCamSessionSet{AlgorithmCmd::SessionList::From(count, sessions)});
}

int CAEBase::IntegrationTimeSet(std::uint64_t channel, std::uint32_t value, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::IntegrationTimeSet{value}, now);
}

int CAEBase::GainSet(std::uint64_t channel, std::uint16_t value, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::GainSet{value}, now);
}

int CAEBase::ManualModeSet(std::uint64_t channel, eAEManualMode mode, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::ManualModeSet{mode}, now);
}

int CAEBase::ManualExposureGainSet(std::uint64_t channel, std::uint32_t microseconds, std::uint16_t analogGain,
                                   std::uint16_t ispGain, std::uint16_t sensorDigitalGain, std::uint32_t frameRate,
                                   std::uint32_t tag, bool now) {
  return CChannelCmd::Send(
      *this, channel,
      AECmd::ManualExposureGainSet{microseconds, analogGain, ispGain, sensorDigitalGain, frameRate, tag}, now);
}

int CAEBase::OperationModeSet(std::uint64_t channel, eAEMode mode, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::OperationModeSet{mode}, now);
}

int CAEBase::OperationModeGet(std::uint64_t channel, eAEMode* mode) {
  return CChannelCmd::Fetch<AECmd::OperationModeGet>(*this, channel, mode);
}

int CAEBase::PreFrameSet(std::uint64_t channel, std::uint32_t value, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::PreFrameSet{value}, now);
}

int CAEBase::PreFrameGet(std::uint64_t channel, std::uint32_t* value) {
  return CChannelCmd::Fetch<AECmd::PreFrameGet>(*this, channel, value);
}

int CAEBase::MainFlashParamsSet(std::uint64_t channel, const sAEMainFlashParams* params, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::MainFlashParamsSet{*params}, now);
}

int CAEBase::MainFlashParamsGet(std::uint64_t channel, sAEMainFlashParams* params) {
  return CChannelCmd::Fetch<AECmd::MainFlashParamsGet>(*this, channel, params);
}

int CAEBase::ManualFlashExposureSet(std::uint64_t channel, const sAEFlashManualExposure* params, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::ManualFlashExposureSet{*params}, now);
}

int CAEBase::SlowSyncFlashSet(std::uint64_t channel, bool on, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::SlowSyncFlashSet{on}, now);
}

int CAEBase::SlowSyncFlashGet(std::uint64_t channel, bool* on) {
  return CChannelCmd::Fetch<AECmd::SlowSyncFlashGet>(*this, channel, on);
}

int CAEBase::BracketingParamsSet(std::uint64_t channel, const sAEBracketingParams* params, bool now) {
  AECmd::BracketingParamsSet command{params->settings, &params->exposures, &params->focus, &params->projector};
  const int result = CChannelCmd::Ask(*this, channel, &command, now);
  return command.isRefused ? kFailed : result;
}

int CAEBase::UnifiedBracketingParamsSet(std::uint64_t channel, const sAEUnifiedBracketingParams* params, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::UnifiedBracketingParamsSet{params}, now);
}

int CAEBase::MultiChUnifiedBracketingParamsSet(std::uint64_t channel, const sAEMultiChUnifiedBracketingParams* params,
                                               bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::MultiChUnifiedBracketingParamsSet{params}, now);
}

int CAEBase::EVMinusMinMaxSet(std::uint64_t channel, std::uint16_t min, std::uint16_t max, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::EVMinusMinMaxSet{min, max}, now);
}

int CAEBase::EVMinusMinMaxGet(std::uint64_t channel, std::uint16_t* min, std::uint16_t* max) {
  AECmd::EVMinusMinMaxGet command;
  if (CChannelCmd::Ask(*this, channel, &command) != 0) return kFailed;
  *min = command.min;
  *max = command.max;
  return 0;
}

int CAEBase::VUKStart(std::uint64_t channel, std::uint8_t mode, std::uint32_t flags, std::uint32_t option,
                      std::uint32_t argument) {
  AECmd::VUKStart command{mode, flags, option, argument};
  const int result = CChannelCmd::Ask(*this, channel, &command);
  return command.isRefused ? kFailed : result;
}

int CAEBase::VUKStop(std::uint64_t channel) { return CChannelCmd::Send(*this, channel, AECmd::VUKStop{}); }

int CAEBase::ProjectorRepeatParamsSet(std::uint64_t channel, const sAEProjectorRepeatSequenceParams* params, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::ProjectorRepeatParamsSet{params}, now);
}
