#include "camfirm/bases/CAWBBase.h"

#include "camfirm/bases/WhiteBalanceCommands.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"

CAWBBase::CAWBBase(const char* name, CObject* parent, int priority, std::uint64_t channels)
    : CAMFBase(name, parent, priority, channels, channels, 1, 1, kInputs, kCAWBOutputs, kPools), channels_(channels) {}

int CAWBBase::OutputData(std::uint64_t channel, eCAWBOutput output) {
  CPipe* pipe = Output(OutputIndexGet(channel, 0, output));
  return pipe ? pipe->Post(&outputMessage_, 0) : kFailed;
}

int CAWBBase::ManualCCTSet(std::uint64_t channel, const sCAWBManualCCT* cct, bool now) {
  return CChannelCmd::Send(*this, channel, AWBCmd::ManualCCTSet{*cct}, now);
}

int CAWBBase::CurrentCCTGet(std::uint64_t channel, std::uint32_t* value) {
  return CChannelCmd::Fetch<AWBCmd::CurrentCCTGet>(*this, channel, value);
}

int CAWBBase::ManualCCTRangeGet(std::uint64_t channel, std::uint32_t* min, std::uint32_t* max) {
  AWBCmd::ManualCCTRangeGet command;
  if (CChannelCmd::Ask(*this, channel, &command) != 0) return kFailed;
  *min = command.min;
  *max = command.max;
  return 0;
}

int CAWBBase::ManualWBGainSet(std::uint64_t channel, const sCAWBManualWBGain* gains, bool now) {
  return CChannelCmd::Send(*this, channel, AWBCmd::ManualWBGainSet{*gains}, now);
}

int CAWBBase::ManualColorCalGainSet(std::uint64_t channel, const sCAWBManualColorCalGain* gains, bool now) {
  return CChannelCmd::Send(*this, channel, AWBCmd::ManualColorCalGainSet{*gains}, now);
}

int CAWBBase::Manual2ndGainSet(std::uint64_t channel, const sCAWBManual2ndGain* gains, bool now) {
  return CChannelCmd::Send(*this, channel, AWBCmd::Manual2ndGainSet{*gains}, now);
}

int CAWBBase::Current2ndGainGet(std::uint64_t channel, std::uint32_t* red, std::uint32_t* green, std::uint32_t* blue) {
  AWBCmd::Current2ndGainGet command;
  if (CChannelCmd::Ask(*this, channel, &command) != 0) return kFailed;
  *red = command.red;
  *green = command.green;
  *blue = command.blue;
  return 0;
}

int CAWBBase::PreflashRunCntSet(std::uint64_t channel, std::uint8_t firstFrames, std::uint8_t secondFrames, bool now) {
  return CChannelCmd::Send(*this, channel, AWBCmd::PreflashRunCntSet{firstFrames, secondFrames}, now);
}

int CAWBBase::GainsUnderFlashSet(std::uint64_t channel, const sBTRGB16* gains, bool now) {
  AWBCmd::GainsUnderFlashSet command;
  std::memcpy(&command.value, static_cast<const void*>(gains), sizeof command.value);  // the source may be unaligned
  return CChannelCmd::Send(*this, channel, command, now);
}

int CAWBBase::BracketingParamsSet(std::uint64_t channel, const sAWBBracketingParams* params, bool now) {
  return CChannelCmd::Send(*this, channel, AWBCmd::BracketingParamsSet{*params}, now);
}

int CAWBBase::MultiCamSessionSet(std::uint64_t channel, std::uint8_t count, const std::uint8_t* sessions) {
  return CChannelCmd::Send(*this, channel,
                           AWBCmd::MultiCamSessionSet{AlgorithmCmd::SessionList::From(count, sessions)});
}

int CAWBBase::HRUpdateSuspend(std::uint64_t channel, bool now) {
  return CChannelCmd::Send(*this, channel, AWBCmd::HRUpdateSuspend{}, now);
}

int CAWBBase::HRUpdateResume(std::uint64_t channel, bool now) {
  return CChannelCmd::Send(*this, channel, AWBCmd::HRUpdateResume{}, now);
}

int CAWBBase::HRParamSet(std::uint64_t channel, const void* params, bool now) {
  return CChannelCmd::Send(*this, channel, AWBCmd::HRParamSet{params}, now);
}
