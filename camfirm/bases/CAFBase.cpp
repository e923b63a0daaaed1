#include "camfirm/bases/CAFBase.h"

#include <algorithm>

#include "camfirm/bases/FocusCommands.h"
#include "camfirm/bases/sAFMetaData.h"
#include "camfirm/ffw64_rtxc/ffw/CBuffer.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"

namespace {

template <typename Command>
int Exchange(CIOObject& filter, std::uint64_t channel, decltype(Command::value)* params) {
  Command command{*params};
  const int result = CChannelCmd::Ask(filter, channel, &command);
  *params = command.value;
  return result;
}

}  // namespace

CAFBase::CAFBase(const char* name, CObject* parent, int priority, std::uint64_t channels)
    : CAlgorithmFrontEnd(name, parent, priority, channels, channels, 1, 1, kInputs, kOutputs, kPools) {}

void CAFBase::Stopped() {
  ReleaseOutputBuffer();
  CIOObject::Stopped();
}

bool CAFBase::RequestOutputBuffer(std::uint64_t channel) {
  if (CBufferPool* pool = Pool(PoolIndexGet(channel, 0, POOL_RESULT))) outputBuffer_ = pool->Get(0);
  if (!outputBuffer_) return false;
  outputBuffer_->PayloadSet(sizeof(sAFMetaData));
  outputPayload_ = reinterpret_cast<void*>(outputBuffer_->address[0]);
  return true;
}

void CAFBase::ReleaseOutputBuffer() {
  if (outputBuffer_) outputBuffer_->Release();
  outputBuffer_ = nullptr;
}

int CAFBase::WindowWeightSet(std::uint64_t channel, const std::uint8_t* weights, bool now) {
  AFCmd::WindowWeightSet command;
  std::copy_n(weights, kFocusWindows, command.weights);
  return CChannelCmd::Send(*this, channel, command, now);
}

int CAFBase::WindowWeightGet(std::uint64_t channel, std::uint8_t* weights) {
  AFCmd::WindowWeightGet command;
  if (CChannelCmd::Ask(*this, channel, &command) != 0) return kFailed;
  std::copy_n(command.weights, kFocusWindows, weights);
  return 0;
}

int CAFBase::SearchPositionSet(std::uint64_t channel, const sAFSearchPos* positions, bool now) {
  return CChannelCmd::Send(*this, channel, AFCmd::SearchPositionSet{*positions}, now);
}

int CAFBase::SearchPositionGet(std::uint64_t channel, sAFSearchPos* positions) {
  return CChannelCmd::Send(*this, channel, AFCmd::SearchPositionGet{positions});
}

int CAFBase::OneShot(std::uint64_t channel, bool now) {
  return CChannelCmd::Send(*this, channel, AFCmd::OneShot{}, now);
}

int CAFBase::ManualPositionSet(std::uint64_t channel, std::uint32_t mode, std::uint16_t position, bool now) {
  return CChannelCmd::Send(*this, channel, AFCmd::ManualPositionSet{mode, position}, now);
}

int CAFBase::EarlyOutParamSet(std::uint64_t channel, const sAFEarlyOutParams* params, bool now) {
  return CChannelCmd::Send(*this, channel, AFCmd::EarlyOutParamSet{*params}, now);
}

int CAFBase::EarlyOutParamGet(std::uint64_t channel, sAFEarlyOutParams* params) {
  return Exchange<AFCmd::EarlyOutParamGet>(*this, channel, params);
}

int CAFBase::PeakPredictEnable(std::uint64_t channel, bool on, bool now) {
  return CChannelCmd::Send(*this, channel, AFCmd::PeakPredictEnable{on}, now);
}

int CAFBase::FocusNowHintFWParamsSet(std::uint64_t channel, const sAFFocusNowHintFWParams* params, bool now) {
  return CChannelCmd::Send(*this, channel, AFCmd::FocusNowHintFWParamsSet{*params}, now);
}

int CAFBase::FocusNowHintFWParamsGet(std::uint64_t channel, sAFFocusNowHintFWParams* params) {
  return Exchange<AFCmd::FocusNowHintFWParamsGet>(*this, channel, params);
}

int CAFBase::NewCBAFStatsParamsSet(std::uint64_t channel, const sAFNewCBAFStatsParams* params, bool now) {
  return CChannelCmd::Send(*this, channel, AFCmd::NewCBAFStatsParamsSet{*params}, now);
}

int CAFBase::NewCBAFStatsParamsGet(std::uint64_t channel, sAFNewCBAFStatsParams* params) {
  return Exchange<AFCmd::NewCBAFStatsParamsGet>(*this, channel, params);
}

int CAFBase::NewCBAFSearchParamsSet(std::uint64_t channel, const sAFNewCBAFSearchParams* params, bool now) {
  return CChannelCmd::Send(*this, channel, AFCmd::NewCBAFSearchParamsSet{*params}, now);
}

int CAFBase::NewCBAFSearchParamsGet(std::uint64_t channel, sAFNewCBAFSearchParams* params) {
  return Exchange<AFCmd::NewCBAFSearchParamsGet>(*this, channel, params);
}

int CAFBase::BrovixParamsSet(std::uint64_t channel, const sAFBrovixParams* params, bool now) {
  return CChannelCmd::Send(*this, channel, AFCmd::BrovixParamsSet{*params}, now);
}

int CAFBase::BrovixParamsGet(std::uint64_t channel, sAFBrovixParams* params) {
  return Exchange<AFCmd::BrovixParamsGet>(*this, channel, params);
}

int CAFBase::FocusRangeRestrictionModeSet(std::uint64_t channel, const sAFFocusRangeRestrictionModeParams* params,
                                          bool now) {
  return CChannelCmd::Send(*this, channel, AFCmd::FocusRangeRestrictionModeSet{*params}, now);
}

int CAFBase::FocusRangeRestrictionModeGet(std::uint64_t channel, sAFFocusRangeRestrictionModeParams* params) {
  return Exchange<AFCmd::FocusRangeRestrictionModeGet>(*this, channel, params);
}

int CAFBase::FocusNowHintPreFlashFWGet(std::uint64_t channel, sAFFocusNowHintPreFlashFWParams* params) {
  return Exchange<AFCmd::FocusNowHintPreFlashFWGet>(*this, channel, params);
}

int CAFBase::AllocateAFHistoryBuffers(std::uint64_t channel, std::uint32_t count, bool now) {
  return CChannelCmd::Send(*this, channel, AFCmd::AllocateAFHistoryBuffers{count}, now);
}
