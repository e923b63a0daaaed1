#pragma once

#include <deque>
#include <vector>

#include "standins/senshost/SerialPeer.h"

namespace senshost {

// The touch controller. Its messages have channels, in each of which they are counted. Each waits for the
// acknowledgement of the last, which is repeated when there is none.
class TouchController : public SerialPeer {
 public:
  TouchController(machine::Machine& machine, Uart& port, Gpio& pins)
      : SerialPeer(machine, port, pins, kWakePin), clock_(machine.clock) {}

  struct Message {
    std::uint8_t channel;
    std::string payload;
    bool operator==(const Message&) const = default;
  };
  void send(const Message& message);
  void send(const Message& message, std::uint8_t sequence);
  void touch(std::uint8_t gesture, std::int16_t x, std::int16_t y);  // 1 a tap

  std::vector<Message> received;
  std::vector<std::uint8_t> acknowledged;  // sequence numbers
  bool acknowledges = true;
  bool wantsAcknowledgements = true;

 private:
  static constexpr unsigned kWakePin = 8;

  struct Header {
    std::uint8_t options;
    std::uint8_t channel;
    std::uint8_t packetClass;
    std::uint8_t sequence;
  };
  struct Unacknowledged {
    Message message;
    std::uint8_t sequence;
  };
  static std::string frame(const Header& header, const std::string& payload);
  std::string handshake(Kind kind) override;
  bool take(std::string& bytes, Kind& kind) override;
  void hear(const Header& header, const std::string& payload);
  void sayFirst();
  void takeAcknowledgement(std::uint8_t channel, std::uint8_t sequence);

  machine::Clock& clock_;
  machine::Clock::Key repetition_{};
  std::deque<Unacknowledged> unacknowledged_;
  std::uint8_t sequences_[16] = {};
};

}  // namespace senshost
