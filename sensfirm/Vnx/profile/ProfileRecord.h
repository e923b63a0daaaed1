#pragma once

#include <cstdint>
#include <cstring>

// What the host gets of an event.
struct ProfileRecord {
  enum Kind : std::uint32_t { kMarker = 0, kData = 1, kValues = 3, kSnapshot = 0x0a, kHostWake = 0x0d };

  static constexpr std::uint32_t word(std::uint32_t profiler, std::uint32_t group, std::uint32_t code, Kind kind) {
    return profiler << 24 | (group & 0xff) << 16 | (code & 0xff) << 8 | kind;
  }

  template <typename T>
  void set(const T& content) {
    static_assert(sizeof(T) <= sizeof payload);
    std::memcpy(payload, &content, sizeof content);
  }

  std::uint32_t event;     // see word
  std::uint32_t sequence;  // counts all records
  std::uint64_t time;      // microseconds
  std::uint8_t payload[32] = {};
};
static_assert(sizeof(ProfileRecord) == 48);
