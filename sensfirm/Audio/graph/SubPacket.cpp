#include "sensfirm/Audio/graph/SubPacket.h"

#include <cstring>
#include <new>

SubPacket* SubPacket::build(std::span<std::uint8_t> buffer, const SubPacket& header,
                            std::span<const std::uint8_t> payload) {
  if (buffer.size() < sizeof(SubPacket) + payload.size()) return nullptr;
  std::uint8_t* const body = buffer.data() + sizeof(SubPacket);
  if (!payload.empty() && payload.data() != body) std::memcpy(body, payload.data(), payload.size());

  auto* const packet = new (buffer.data()) SubPacket(header);
  packet->totalLength = static_cast<std::uint32_t>(sizeof(SubPacket) + payload.size());
  packet->check = 0;
  for (std::size_t at = 0; at + sizeof(std::uint32_t) <= payload.size(); at += sizeof(std::uint32_t)) {
    std::uint32_t word;
    std::memcpy(&word, body + at, sizeof word);
    packet->check ^= word;
  }
  return packet;
}
