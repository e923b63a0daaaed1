#pragma once

#include "camfirm/ffw64_rtxc/ffw/CIOObject.h"
#include "camfirm/ffw64_rtxc/ffw/PinLayout.h"

// A filter whose pins are arranged by channel and port. A channel's inputs drop their messages until ChannelStart.
class CMultiFilter : public CIOObject {
 public:
  CMultiFilter(const char* name, CObject* parent, int priority, std::uint64_t inputChannels,
               std::uint64_t outputChannels, std::uint64_t inputPorts, std::uint64_t outputPorts,
               std::uint64_t inputsPerPort, std::uint64_t outputsPerPort, std::uint64_t poolsPerPort);
  using CObject::Info;
  int Info() const override;
  // Of inputs.
  virtual std::uint64_t PinIndexGet(std::uint64_t channel, std::uint64_t port, std::uint64_t pin);
  virtual std::uint64_t PinChannelGet(std::uint64_t index);
  virtual std::uint64_t PinPortGet(std::uint64_t index);

  virtual int BindInput(std::uint64_t channel, std::uint64_t port, std::uint64_t pin, CPipe* pipe);
  virtual int BindOutput(std::uint64_t channel, std::uint64_t port, std::uint64_t pin, CPipe* pipe);
  virtual int BindBufferPool(std::uint64_t channel, std::uint64_t port, std::uint64_t slot, CBufferPool* pool);
  virtual int ChannelStart(std::uint64_t channel);
  virtual int ChannelStop(std::uint64_t channel, int timeout);

 protected:
  std::uint64_t OutputIndexGet(std::uint64_t channel, std::uint64_t port, std::uint64_t pin) const {
    return outputPins_.Index(channel, port, pin);
  }
  std::uint64_t PoolIndexGet(std::uint64_t channel, std::uint64_t port, std::uint64_t slot) const {
    return poolSlots_.Index(channel, port, slot);
  }

  PinLayout inputPins_;
  PinLayout outputPins_;
  PinLayout poolSlots_;
};
