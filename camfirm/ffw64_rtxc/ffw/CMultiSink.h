#pragma once

#include "camfirm/ffw64_rtxc/ffw/CIOObject.h"
#include "camfirm/ffw64_rtxc/ffw/PinLayout.h"

// Inputs by channel and port, no outputs. A channel's inputs drop their messages until ChannelStart.
class CMultiSink : public CIOObject {
 public:
  CMultiSink(const char* name, CObject* parent, int priority, std::uint64_t channels, std::uint64_t ports,
             std::uint64_t inputsPerPort);
  using CObject::Info;
  int Info() const override;
  int BindInput(std::uint64_t channel, std::uint64_t port, std::uint64_t pin, CPipe* pipe);
  int ChannelStart(std::uint64_t channel) { return ChannelCmd(kChannelStart, channel, inputPins_); }
  int ChannelStop(std::uint64_t channel) { return ChannelCmd(kChannelStop, channel, inputPins_); }

 protected:
  PinLayout inputPins_;
};
