#include "standins/senshost/TouchController.h"

namespace senshost {
namespace {

constexpr char kSync = 0x55;
constexpr std::size_t kHeaderBytes = 8;
constexpr std::size_t kCrc = 6;

// The second byte.
constexpr std::uint8_t kShortHeader = 0x01;
constexpr std::uint8_t kAcknowledge = 0x20;
constexpr std::uint8_t kControl = 0x80;

enum Class : std::uint8_t { kAcknowledgement = 0x00, kWake = 0x10, kSleep = 0x11 };  // of control packets

}  // namespace

std::string TouchController::frame(const Header& header, const std::string& payload) {
  std::string frame{kSync,
                    static_cast<char>(header.options | kShortHeader),
                    static_cast<char>(header.channel),
                    static_cast<char>(payload.size()),
                    static_cast<char>(header.packetClass),
                    static_cast<char>(header.sequence),
                    0,
                    0};
  frame += payload;
  const std::uint16_t check = crc(frame);
  frame[kCrc] = static_cast<char>(check);
  frame[kCrc + 1] = static_cast<char>(check >> 8);
  return frame;
}

std::string TouchController::handshake(Kind kind) {
  return frame({kControl, 0, kind == Kind::kWake ? kWake : kSleep, 0}, "");
}

void TouchController::send(const Message& message) { send(message, ++sequences_[message.channel]); }

void TouchController::send(const Message& message, std::uint8_t sequence) {
  if (!wantsAcknowledgements) return say(frame({0, message.channel, 0, sequence}, message.payload));
  unacknowledged_.push_back({message, sequence});
  if (unacknowledged_.size() == 1) sayFirst();
}

// The firmware may have lost its power, so it is woken before a repetition.
void TouchController::sayFirst() {
  constexpr std::uint64_t kPatience = 1'000'000 * machine::Clock::kTicksPerMicrosecond;
  const auto& [message, sequence] = unacknowledged_.front();
  say(frame({kAcknowledge, message.channel, 0, sequence}, message.payload));
  repetition_ = clock_.after(kPatience, [this] {
    giveUp();
    sayFirst();
  });
}

void TouchController::takeAcknowledgement(std::uint8_t channel, std::uint8_t sequence) {
  acknowledged.push_back(sequence);
  if (unacknowledged_.empty()) return;
  const Unacknowledged& first = unacknowledged_.front();
  if (first.message.channel != channel || first.sequence != sequence) return;
  clock_.cancel(repetition_);
  unacknowledged_.pop_front();
  if (!unacknowledged_.empty()) sayFirst();
}

void TouchController::touch(std::uint8_t gesture, std::int16_t x, std::int16_t y) {
  send({0,
        {static_cast<char>(gesture), static_cast<char>(x), static_cast<char>(x >> 8), static_cast<char>(y),
         static_cast<char>(y >> 8)}});
}

bool TouchController::take(std::string& bytes, Kind& kind) {
  if (bytes.size() < kHeaderBytes) return false;
  const std::size_t total = kHeaderBytes + static_cast<std::uint8_t>(bytes[3]);
  if (bytes.size() < total) return false;
  const Header header{static_cast<std::uint8_t>(bytes[1]), static_cast<std::uint8_t>(bytes[2] & 15),
                      static_cast<std::uint8_t>(bytes[4]), static_cast<std::uint8_t>(bytes[5])};
  const std::string payload = bytes.substr(kHeaderBytes, total - kHeaderBytes);
  bytes.erase(0, total);
  kind = Kind::kOther;
  if (header.options & kControl && header.packetClass == kWake) kind = Kind::kWake;
  if (header.options & kControl && header.packetClass == kSleep) kind = Kind::kSleep;
  if (kind == Kind::kOther) hear(header, payload);
  return true;
}

void TouchController::hear(const Header& header, const std::string& payload) {
  if (header.options & kControl) return takeAcknowledgement(header.channel, payload[0]);
  received.push_back({header.channel, payload});
  if (header.options & kAcknowledge && acknowledges)
    say(frame({kControl, header.channel, kAcknowledgement, 0}, {static_cast<char>(header.sequence)}));
}

}  // namespace senshost
