#include "camfirm/bases/CAlgorithmFrontEnd.h"

#include "camfirm/bases/FrameWait.h"

void CAlgorithmFrontEnd::DataProcessor(std::uint64_t, std::uint64_t length, void* data) {
  deferredCommands_.RunIfTriggered(length, data);
}

int CAlgorithmFrontEnd::Reset(std::uint64_t channel, bool now) {
  return CChannelCmd::Send(*this, channel, AlgorithmCmd::Reset{}, now);
}

int CAlgorithmFrontEnd::UpdateSuspend(std::uint64_t channel, bool now) {
  return CChannelCmd::Send(*this, channel, AlgorithmCmd::UpdateSuspend{}, now, kFrameWaitTicks);
}

int CAlgorithmFrontEnd::UpdateResume(std::uint64_t channel, bool now) {
  return CChannelCmd::Send(*this, channel, AlgorithmCmd::UpdateResume{}, now);
}

int CAlgorithmFrontEnd::PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value, int timeout) {
  return CChannelCmd::Send(*this, channel, AlgorithmCmd::PropertyWrite{id, value}, kApplyNow, timeout);
}

int CAlgorithmFrontEnd::PropertyRead(std::uint64_t channel, std::uint32_t id, std::uint32_t* value) {
  AlgorithmCmd::PropertyRead command{id};
  const int result = CChannelCmd::Ask(*this, channel, &command);
  if (result == 0) *value = command.value;
  return result;
}
