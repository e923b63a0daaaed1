/*
 * Gives SerialPeer the packet format of this peer through the overrides handshake() and take().
 * send() frames a message and passes it to say(). Messages from the firmware gather in received,
 * except for wake and sleep packets, which only steer the handshake.
 */
#pragma once

#include <vector>

#include "standins/senshost/SerialPeer.h"

namespace senshost {

// The baseband processor.
class Baseband : public SerialPeer {
 public:
  Baseband(machine::Machine& machine, Uart& port, Gpio& pins) : SerialPeer(machine, port, pins, kWakePin) {}

  struct Message {
    std::uint8_t type;
    std::uint8_t flags;
    std::string payload;
    bool operator==(const Message&) const = default;
  };
  void send(const Message& message) { say(frame(message)); }
  std::vector<Message> received;
  std::string wakePrefix;  // what the last wake packet carried

  static std::string frame(const Message& message);

 private:
  static constexpr unsigned kWakePin = 4;

  std::string handshake(Kind kind) override;
  bool take(std::string& bytes, Kind& kind) override;
};

}  // namespace senshost
