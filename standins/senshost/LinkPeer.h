#pragma once

#include <optional>
#include <string>

#include "standins/senshost/Host.h"
#include "standins/senshost/HubPacket.h"

namespace senshost {

// Another processor that the sensor firmware has a link to: the camera's, or the system management controller. The host
// has set aside memory for the rings.
class LinkPeer {
 public:
  LinkPeer(Host& host, std::uint64_t doorbell, unsigned line);

  // The value of the property that tells the firmware where the link is.
  std::string place(std::uint32_t type) const;

  bool send(const HubPacket& packet);           // false when there is no room
  std::optional<std::string> receiveMessage();  // as it stands in the ring
  std::optional<HubPacket> receive();
  bool wasRung();  // since the last time

 private:
  static constexpr std::uint32_t kRingBytes = 0x1000;
  static constexpr std::uint32_t kDoorbellValue = 0x51;

  Host& host_;
  std::uint64_t doorbell_;
  unsigned line_;
  std::uint32_t memory_;
  SharedRing reports_;
  SharedRing requests_;
};

}  // namespace senshost
