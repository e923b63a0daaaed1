#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace senshost {

// What other processors exchange with the services of the sensor firmware.
struct HubPacket {
  enum Kind : std::uint8_t {
    kReport = 0,
    kRequest = 1,
    kResponse = 2,
    kBufferRequest = 3,
    kConfirmed = 4,
    kConfirmation = 5
  };

  Kind kind;
  std::uint16_t code;
  std::uint16_t index;
  std::string payload;
  std::uint64_t time = 0;  // microseconds

  std::string encode() const;  // a message with this packet only
  static std::vector<HubPacket> decode(const std::string& message);
};

}  // namespace senshost
