#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

// The header of the audio controller's sub-commands and of the packets that the graph sends. The payload follows it.
struct [[gnu::packed]] SubPacket {
  enum Type : std::uint32_t { kAudioData = 1, kWakeNotification = 2, kRestart = 4 };
  static constexpr std::uint32_t kDiscontinuity = 1;  // of `flags`

  // Puts `header` in front of the payload, which is copied into the buffer unless it lies there already, and fills in
  // the check word and the length. Null when the buffer is too small.
  static SubPacket* build(std::span<std::uint8_t> buffer, const SubPacket& header,
                          std::span<const std::uint8_t> payload);

  const std::uint8_t* payload() const { return reinterpret_cast<const std::uint8_t*>(this + 1); }

  std::uint32_t source = 0;  // the sending node
  std::uint32_t type = 0;
  std::uint32_t sequence = 0;
  std::uint32_t flags = 0;
  std::uint64_t time = 0;   // microseconds
  std::uint32_t check = 0;  // XOR of the payload's whole words
  std::uint32_t totalLength = sizeof(SubPacket);
  std::uint32_t zero = 0;
};
static_assert(sizeof(SubPacket) == 36 && offsetof(SubPacket, time) == 16 && offsetof(SubPacket, totalLength) == 28);

// Who gets the microphone's packets. It is called on the audio run loop, and the packet is overwritten four packets
// later. `time` is in microseconds, `frameCounter` in frames since the start.
struct AudioListener {
  void (*function)(void* context, const SubPacket* packet, std::size_t length, std::int64_t time,
                   std::int64_t frameCounter);
  void* context;
};
static_assert(sizeof(AudioListener) == 16);

// What the audio controller can tell the voice trigger about its stream. It fills in nothing so far.
struct KestilInfo {
  std::uint8_t bytes[32];
};
