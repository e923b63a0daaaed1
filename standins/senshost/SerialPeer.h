#pragma once

#include <deque>
#include <string>

#include "standins/senshost/Gpio.h"
#include "standins/senshost/Uart.h"

namespace senshost {

// The other end of a serial link that both sides can put to sleep. It answers the firmware's handshakes, and wakes the
// firmware with a pin when it has something to say.
class SerialPeer {
 public:
  SerialPeer(machine::Machine& machine, Uart& port, Gpio& pins, unsigned pin);
  virtual ~SerialPeer() = default;

  bool answers = true;  // without this it hears everything and says nothing
  unsigned wakes = 0;   // of the firmware's
  bool isAwake() const { return awake_; }
  void sleep();  // announces it

 protected:
  enum class Kind { kWake, kSleep, kOther };

  void say(std::string frame);  // as soon as the link is awake
  void giveUp();                // The link sleeps, and what was to be said is forgotten.
  virtual std::string handshake(Kind kind) = 0;
  // Takes one frame off the front of what came. False while none is complete.
  virtual bool take(std::string& bytes, Kind& kind) = 0;

  static std::uint16_t crc(std::string_view bytes);

 private:
  void hear(std::uint8_t byte);
  void wake();
  void answer(Kind kind);

  machine::Machine& machine_;
  Uart& port_;
  Gpio& pins_;
  const unsigned pin_;
  std::string heard_;
  std::deque<std::string> waiting_;
  bool awake_ = false;
  bool calling_ = false;
  bool leaving_ = false;
  machine::Clock::Key repetition_{};
};

}  // namespace senshost
