/*
 * Collects what the services report and sends them requests. packets() drains the endpoints'
 * records, take() decodes them and learns services from their announcements, and find() looks
 * those up by name. A request goes to the endpoint and key that the announcement came with.
 */
#include "standins/senshost/ServiceClient.h"

#include <utility>

namespace senshost {
namespace {

constexpr std::uint16_t kAnnouncement = 192;
struct Announcement {
  char name[32];
  std::uint32_t id;
  std::uint32_t flags;
  std::uint32_t zero;
};

}  // namespace

const std::vector<ServiceClient::Packet>& ServiceClient::packets() {
  for (auto& [name, endpoint] : endpoints_) {
    for (auto* records : {&endpoint.reports, &endpoint.history}) {
      for (const SharedRing::Record& record : *records) take(name, record);
      // Each record is decoded once, while packets_ keeps what came of it.
      records->clear();
    }
  }
  return packets_;
}

void ServiceClient::take(const std::string& endpoint, const SharedRing::Record& record) {
  for (HubPacket& received : HubPacket::decode(record.bytes)) {
    packets_.push_back({std::move(received), endpoint, record.key});
    const Packet& packet = packets_.back();
    if (packet.code != kAnnouncement || packet.payload.size() != sizeof(Announcement)) continue;
    const auto* announcement = reinterpret_cast<const Announcement*>(packet.payload.data());
    // A repeated announcement overwrites the entry in place, so pointers from find() stay valid
    // and see the new key.
    services_[announcement->name] = {endpoint, record.key, announcement->id};
  }
}

const ServiceClient::Service* ServiceClient::find(const std::string& name) {
  packets();
  const auto found = services_.find(name);
  return found == services_.end() ? nullptr : &found->second;
}

std::optional<std::uint16_t> ServiceClient::request(const Service& service, std::uint16_t code,
                                                    const std::string& input, HubPacket::Kind kind) {
  constexpr std::uint32_t kReserved = 4;  // bytes in front of the input
  // The first index is 1, and after 65535 comes 0. A request that finds no room uses up its index
  // too.
  const HubPacket packet{kind, code, ++requests_, std::string(kReserved, 0) + input};
  if (!endpoints_[service.endpoint].request(service.key, packet.encode())) return std::nullopt;
  return packet.index;
}

}  // namespace senshost
