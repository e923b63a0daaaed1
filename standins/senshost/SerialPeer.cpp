/*
 * Plays the far side of a link that can sleep. Bytes from the firmware collect until take() finds
 * a frame, and answer() replies to handshakes. A frame passed to say() goes out at once while the
 * link is awake; otherwise it waits while wake() pulses the pin, and the firmware's wake handshake
 * releases the queue in order.
 */
#include "standins/senshost/SerialPeer.h"

namespace senshost {

SerialPeer::SerialPeer(machine::Machine& machine, Uart& port, Gpio& pins, unsigned pin)
    : machine_(machine), port_(port), pins_(pins), pin_(pin) {
  port_.onSent = [this](std::uint8_t byte) { hear(byte); };
}

std::uint16_t SerialPeer::crc(std::string_view bytes) {
  std::uint16_t crc = 0xffff;
  for (const char byte : bytes) {
    crc ^= static_cast<std::uint8_t>(byte);
    // Goes through the bits from the lowest, with the reversed CRC-16 polynomial.
    for (int bit = 0; bit < 8; ++bit) crc = crc & 1 ? crc >> 1 ^ 0xa001 : crc >> 1;
  }
  return crc;
}

void SerialPeer::hear(std::uint8_t byte) {
  heard_ += static_cast<char>(byte);
  for (Kind kind; take(heard_, kind);) answer(kind);
}

void SerialPeer::answer(Kind kind) {
  if (kind == Kind::kOther || !answers) return;
  if (kind == Kind::kSleep) {
    awake_ = false;
    // After sleep() the firmware's handshake is already the answer, so it gets no second one.
    if (!std::exchange(leaving_, false)) port_.send(handshake(kind));
    if (!waiting_.empty()) wake();
    return;
  }
  ++wakes;
  awake_ = true;
  calling_ = false;
  port_.send(handshake(kind));  // also when it has called itself: both may have done so at once
  for (; !waiting_.empty(); waiting_.pop_front()) port_.send(waiting_.front());
}

void SerialPeer::say(std::string frame) {
  if (awake_) return port_.send(frame);
  waiting_.push_back(std::move(frame));
  wake();
}

void SerialPeer::giveUp() {
  awake_ = false;
  waiting_.clear();
}

// The firmware doesn't see the pin while it goes to sleep itself, so the pulse is repeated until it answers.
void SerialPeer::wake() {
  constexpr std::uint64_t kPulse = 100 * machine::Clock::kTicksPerMicrosecond;
  constexpr std::uint64_t kPatience = 50'000 * machine::Clock::kTicksPerMicrosecond;
  calling_ = true;
  pins_.drive(pin_, true);
  machine_.clock.after(kPulse, [this] { pins_.drive(pin_, false); });
  // Each new frame pulses again, but only one repetition may be pending.
  machine_.clock.cancel(repetition_);
  repetition_ = machine_.clock.after(kPatience, [this] {
    if (calling_) wake();
  });
}

void SerialPeer::sleep() {
  // The link counts as awake until the firmware answers.
  leaving_ = true;
  port_.send(handshake(Kind::kSleep));
}

}  // namespace senshost
