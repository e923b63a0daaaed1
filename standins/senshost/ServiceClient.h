#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "standins/senshost/HubPacket.h"
#include "standins/senshost/ServiceEndpoints.h"

namespace senshost {

// The host's programs as the firmware's services see them: they know a service by the name that it has announced, send
// it requests and read what it reports.
class ServiceClient {
 public:
  struct Service {
    std::string endpoint;
    std::uint32_t key;  // at the endpoint
    std::uint32_t id;
  };
  struct Packet : HubPacket {
    bool isFrom(const Service& service) const { return service.endpoint == endpoint && service.key == key; }

    std::string endpoint;
    std::uint32_t key;
  };

  explicit ServiceClient(ServiceEndpoints& endpoints) : endpoints_(endpoints) {}

  const std::vector<Packet>& packets();  // all that came so far
  const Service* find(const std::string& name);

  // Gives the request's index, or nothing when there is no room for it. The answer has the same index, and the code
  // with its highest bit set.
  std::optional<std::uint16_t> request(const Service& service, std::uint16_t code, const std::string& input,
                                       HubPacket::Kind kind = HubPacket::kRequest);

 private:
  void take(const std::string& endpoint, const SharedRing::Record& record);

  ServiceEndpoints& endpoints_;
  std::vector<Packet> packets_;
  std::map<std::string, Service> services_;
  std::uint16_t requests_ = 0;
};

}  // namespace senshost
