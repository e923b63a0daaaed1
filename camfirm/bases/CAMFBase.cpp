#include "camfirm/bases/CAMFBase.h"

#include <algorithm>

int CAMFBase::ProcessFreqSet(std::uint64_t channel, std::uint16_t frequency, bool now) {
  return CChannelCmd::Send(*this, channel, AlgorithmCmd::ProcessFreqSet{frequency}, now);
}

std::uint64_t CAMFBase::CommandChannelClamp(void* data) const {
  constexpr std::uint64_t kChannelBits = 0x7fffffff;
  const CChannelCmd command(data);
  const std::uint64_t channel = std::min(command.Channel() & kChannelBits, inputPins_.channels - 1);
  command.ChannelSet(channel);
  return channel;
}
