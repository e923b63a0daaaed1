#pragma once

#include "sensfirm/Vnx/serial/LinkTransport.h"
#include "sensfirm/kernel/drivers/MVK_shim.h"

// The link to the baseband processor: its port moves bytes through a DMA channel for each direction.
class BasebandLinkTransport : public LinkTransport {
 public:
  struct Channels {
    MVK_shim_controller* controller;
    MVK_shim_channel* transmit;
    MVK_shim_channel* receive;
  };

  constexpr BasebandLinkTransport(const Wiring& wiring, const Channels& channels)
      : LinkTransport(wiring), channels_(channels) {}

  VnxStatus open() override;
  VnxStatus startTransmit() override;
  VnxStatus stopTransmit() override;
  VnxStatus write(const void* data, std::size_t* length, bool fill) override;
  VnxStatus startReceive() override;
  VnxStatus stopReceive() override;
  VnxStatus read(void* out, std::size_t* length) override;

 private:
  void listen(MVK_shim_channel* channel, CallbackKind kind) const;

  const Channels channels_;
};
