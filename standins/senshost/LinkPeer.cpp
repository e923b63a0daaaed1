/*
 * Plays the processor at the far end of a link, with two rings in host memory, one for each
 * direction. Sending writes to the request ring and raises the link's interrupt line; receiving
 * reads the report ring and doesn't depend on the doorbell.
 */
#include "standins/senshost/LinkPeer.h"

#include <utility>

namespace senshost {

// One allocation holds both rings, reports first. memory_ must be declared before the rings, as
// their initialisers use it.
LinkPeer::LinkPeer(Host& host, std::uint64_t doorbell, unsigned line)
    : host_(host),
      doorbell_(doorbell),
      line_(line),
      memory_(host.memory.allocate(2 * kRingBytes, HostMemory::kPageBytes)),
      reports_(host.memory.at(memory_, kRingBytes)),
      requests_(host.memory.at(memory_ + kRingBytes, kRingBytes)) {}

std::string LinkPeer::place(std::uint32_t type) const {
  // The gaps are fields of their own, so that they are zero and no stray bytes reach the firmware.
  struct {
    std::uint32_t type, unused;
    std::uint64_t doorbell;
    std::uint32_t doorbellValue, unused2;
    std::uint64_t reports;
    std::uint32_t reportsSize, unused3[4], line;
    std::uint64_t requests;
    std::uint32_t requestsSize, unused4;
  } const place{type,       0,  doorbell_, kDoorbellValue,       0,          memory_,
                kRingBytes, {}, line_,     memory_ + kRingBytes, kRingBytes, 0};
  static_assert(sizeof place == 72);
  return {reinterpret_cast<const char*>(&place), sizeof place};
}

bool LinkPeer::send(const HubPacket& packet) {
  const bool fits = requests_.write({0, 0, packet.encode()});
  // Raised only once the packet is in the ring, so that the firmware finds it there.
  if (fits) host_.chip.interrupts.raise(InterruptController::line(line_));
  return fits;
}

std::optional<std::string> LinkPeer::receiveMessage() {
  auto record = reports_.read();
  if (!record) return std::nullopt;
  return std::move(record->bytes);
}

std::optional<HubPacket> LinkPeer::receive() {
  const auto message = receiveMessage();
  if (!message) return std::nullopt;
  return HubPacket::decode(*message).at(0);  // services send one to a message
}

bool LinkPeer::wasRung() {
  machine::Bus& bus = host_.chip.owner.bus;
  const bool rung = bus.read(doorbell_, sizeof kDoorbellValue) == kDoorbellValue;
  // Cleared so that the next call reports only a later ring; several rings between two calls count
  // as one.
  bus.write(doorbell_, sizeof kDoorbellValue, 0);
  return rung;
}

}  // namespace senshost
