#include "camfirm/filters/Flow/CVideoFlowTq11.h"

#include "camfirm/filters/Flow/FlowChannel.h"

CVideoFlowTq11::CVideoFlowTq11(const char* name, CObject* parent, int priority, std::uint64_t channels,
                               std::uint64_t outChannels)
    : CFlowBase(name, parent, priority, channels, outChannels, 3, VFLOWTq11_OUTPUTS, VFLOWTq11_BUFFER_POOLS) {
  for (std::uint64_t channel = 0; channel < channels; ++channel) InitChannelInfoBase(channel, new sChannelInfoBase);
  Spawn(9216, 1, &trigger_, true);
  Setup();
}

CVideoFlowTq11::~CVideoFlowTq11() {
  for (sChannelInfoBase* channel : Channels()) {
    UnInitChannelInfoBase(channel->channel);
    delete channel;
  }
}
