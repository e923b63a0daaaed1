#pragma once

#include "sensfirm/Audio/graph/VorteXWQAudioChain.h"

// The microphone's chain. Its channel maps are set up once, from the first channel control; a later one is only kept.
class InputChain final : public VorteXWQAudioChain {
 public:
  InputChain(VorteXWQAudioPropertyTable& table, const NodeSet& nodes)
      : VorteXWQAudioChain(MVK_tag("chn0"), table, nodes) {}

  VnxStatus setChannelControl(const XWQChannelControl& control) override;
  VnxStatus getChannelControl(XWQChannelControl* control) override;

  XWQChannelControl channelControl{{3, 3}, 2, 2};
};
