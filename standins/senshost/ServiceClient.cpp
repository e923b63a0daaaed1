#include "standins/senshost/ServiceClient.h"

#include <cstring>

namespace senshost {
namespace {

constexpr std::uint8_t kVersion = 2;
constexpr std::size_t kPrefixBytes = 16;
constexpr std::uint32_t kReserved = 4;  // bytes in front of a request's input
constexpr std::uint32_t kReplyCapacity = 228;

struct __attribute__((packed)) Header {
  std::uint32_t length;
  std::uint8_t version;
  std::uint8_t kind;
  std::uint16_t code;
  std::uint16_t index;
  std::uint64_t time;
  std::uint16_t flags;
  std::uint32_t replyCapacity;
};
static_assert(sizeof(Header) == 24);
constexpr std::uint8_t kRequest = 1 << 4;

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
      records->clear();
    }
  }
  return packets_;
}

void ServiceClient::take(const std::string& endpoint, const SharedRing::Record& record) {
  std::size_t next = kPrefixBytes;
  while (record.bytes.size() >= next + sizeof(Header)) {
    Header header;
    std::memcpy(&header, &record.bytes[next], sizeof header);
    next += sizeof header;
    packets_.push_back(
        {endpoint, record.key, header.code, header.index, header.time, record.bytes.substr(next, header.length)});
    next += header.length;
    const Packet& packet = packets_.back();
    if (packet.code != kAnnouncement || packet.payload.size() != sizeof(Announcement)) continue;
    const auto* announcement = reinterpret_cast<const Announcement*>(packet.payload.data());
    services_[announcement->name] = {endpoint, record.key, announcement->id};
  }
}

const ServiceClient::Service* ServiceClient::find(const std::string& name) {
  packets();
  const auto found = services_.find(name);
  return found == services_.end() ? nullptr : &found->second;
}

bool ServiceClient::request(const Service& service, std::uint16_t code, const std::string& input,
                            std::uint16_t* index) {
  *index = ++requests_;
  const Header header{.length = static_cast<std::uint32_t>(kReserved + input.size()),
                      .version = kVersion,
                      .kind = kRequest,
                      .code = code,
                      .index = *index,
                      .time = 0,
                      .flags = 0,
                      .replyCapacity = kReplyCapacity};
  std::string bytes(kPrefixBytes, 0);
  bytes[0] = kVersion;
  bytes.append(reinterpret_cast<const char*>(&header), sizeof header).append(kReserved, 0).append(input);
  return endpoints_[service.endpoint].request(service.key, std::move(bytes));
}

}  // namespace senshost
