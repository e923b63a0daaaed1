#pragma once

#include <cstdint>

#include "sensfirm/Vnx/service/VnxBuffer.h"
#include "sensfirm/Vnx/service/VnxClient.h"
#include "sensfirm/Vnx/service/Vnx_status.h"
#include "sensfirm/Vnx/util/HostBuffer.h"

// Host memory that holds a client's last two items: a control area with the offset of the half written last, then the
// halves. The host reads the control word, then the half it names.
class PingPongBuffer {
 public:
  struct [[gnu::packed]] ItemHeader {
    std::uint64_t stamp;
    std::uint32_t length;
  };
  static constexpr std::uint32_t kControlBytes = 64;

  static VnxStatus create(std::uint64_t hostAddress, std::uint32_t size, std::uint32_t itemSize, PingPongBuffer** out);
  void destroy();

  // Writes one item for the client. Data that doesn't fit into a half is cut.
  static void publish(VnxClient* client, std::uint64_t stamp, const VnxBuffer& data);

 private:
  VnxStatus map(std::uint64_t hostAddress, std::uint32_t size);
  void write(std::uint64_t stamp, const VnxBuffer& data);

  HostBuffer memory_;
  std::uint64_t halfSize_ = 0;
  std::uint64_t published_ = 0;
};
