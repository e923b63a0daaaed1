/*
 * Plays a second processor towards the firmware: it takes packets from shared links, answers
 * requests and sends motion and radar reports. A write to the doorbell schedules receive, which
 * empties the links, records each packet and schedules the replies. Whatever goes out passes
 * through send, which puts it into a link and raises the interrupt. The machine's clock times the
 * replies and the motion stream.
 */
#include "standins/camhost/AlwaysOnProcessor.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>

namespace camhost {
namespace {

using Message = AlwaysOnProcessor::Message;

// Clock ticks in a microsecond, for delays as well as for the time stamps in packets.
constexpr std::uint64_t kMicrosecond = machine::Clock::kHz / 1'000'000;

// Offsets in a packet.
constexpr std::size_t kLength = 16, kKind = 21, kCode = 22, kSequence = 24, kPayload = 40;
constexpr std::uint8_t kRequest = 0x10;
constexpr std::uint16_t kRateSet = 4, kRateGet = 10, kI2CRead = 0x20, kModeSubscribe = 0x22, kMotionReport = 200,
                        kRadarReport = 234;
constexpr std::uint16_t kReply = 0x80;
constexpr std::uint32_t kNoDevice = 0xE00002C0;

constexpr std::uint8_t kSensorAddress = 0x33, kSensorCalibration = 0x0F, kSensorConversion = 0x32, kSensorStart = 0x80;

// Writes as many bytes as the type of value has, so the type at the call decides the layout. A
// message that is too short grows, with zeros in any gap.
template <typename T>
void put(Message& message, std::size_t offset, const T& value) {
  if (message.size() < offset + sizeof value) message.resize(offset + sizeof value);
  std::memcpy(&message[offset], &value, sizeof value);
}

// A field that lies even partly beyond the end reads as 0, so short requests need no check of
// their own.
template <typename T>
T get(const Message& message, std::size_t offset) {
  T value{};
  if (offset + sizeof value <= message.size()) std::memcpy(&value, &message[offset], sizeof value);
  return value;
}

}  // namespace

AlwaysOnProcessor::AlwaysOnProcessor(machine::Machine& machine, InterruptController& interrupts, SharedWindow& window)
    : links{Link(window), Link(window), Link(window)}, machine_(machine), interrupts_(interrupts) {
  sensorRegisters[kSensorCalibration] = temperatureCode;  // which reads as 30 degrees
  machine.bus.attach(kDoorbell, sizeof(std::uint32_t), *this);
}

// The header takes 40 bytes, so a motion report with 94 bytes makes a packet of 134. What is not
// set here, such as the kind, stays 0.
Message AlwaysOnProcessor::packet(std::uint16_t code, std::uint16_t sequence, const Message& payload) {
  Message message(kPayload + payload.size());
  message[0] = 2;
  put(message, kLength, static_cast<std::uint32_t>(payload.size()));
  put(message, kCode, code);
  put(message, kSequence, sequence);
  std::ranges::copy(payload, message.begin() + kPayload);
  return message;
}

Message AlwaysOnProcessor::motionPayload() const {
  constexpr std::uint8_t kBytes = 94;
  Message payload(kBytes);
  payload[1] = kBytes;
  put(payload, 2, machine_.clock.now() / kMicrosecond);
  put(payload, 10, attitude);
  put(payload, 26, predictedAttitude);
  put(payload, 42, gravity);
  return payload;
}

void AlwaysOnProcessor::send(Endpoint endpoint, const Message& message) {
  // When write returns false there is no interrupt, and the packet is not tried again.
  if (links[endpoint].toFirmware.write(message.data(), static_cast<std::uint32_t>(message.size())))
    interrupts_.raise(kInterrupt);
}

// The cameras' yaw is a turn about the device's X axis, because the sensors' longer side lies along Y.
void AlwaysOnProcessor::moveWithScene() {
  constexpr double kPredictionSeconds = 0.008;  // until the lens has followed
  const double now = static_cast<double>(machine_.clock.now()) / machine::Clock::kHz;
  const auto turnedAt = [this](double seconds) -> std::array<float, 4> {
    // A quaternion needs half the angle, here in radians: a yaw of 90 degrees gives the sine and
    // cosine of 45, about 0.707 each.
    const double half = scene->yawDegrees(seconds) * std::numbers::pi / 360;
    return {static_cast<float>(std::sin(half)), 0, 0, static_cast<float>(std::cos(half))};
  };
  attitude = turnedAt(now);
  predictedAttitude = turnedAt(now + kPredictionSeconds);
  const double z = scene->gravityZ;
  // Keeps the length at 1: a z of 0.6 gives a y of -0.8. gravityZ has to lie between -1 and 1, or
  // the root is not a number.
  gravity = {0, static_cast<float>(-std::sqrt(1 - z * z)), static_cast<float>(z)};
}

void AlwaysOnProcessor::sendMotion() { send(kMotion, packet(kMotionReport, motionSequence++, motionPayload())); }

void AlwaysOnProcessor::sendRadarState(bool inPocket) {
  constexpr std::size_t kBytes = 24, kFlags = 8;
  constexpr std::uint16_t kInPocket = 1 << 4;
  Message report(kBytes);
  put(report, 0, machine_.clock.now() / kMicrosecond);
  if (inPocket) put(report, kFlags, kInPocket);
  send(kFaceModule, packet(kRadarReport, 0, report));
}

void AlwaysOnProcessor::streamMotion(std::uint32_t microseconds) {
  // A tick that is still scheduled carries the old number and ends by itself, so a new interval
  // does not leave two streams running. An interval of 0 just stops the stream.
  ++stream_;
  if (microseconds != 0) streamNext(stream_, microseconds);
}

// Each tick schedules the next one for as long as its number is current. Without a scene the
// attitude goes out as it was last set.
void AlwaysOnProcessor::streamNext(std::uint64_t stream, std::uint32_t microseconds) {
  machine_.clock.after(microseconds * kMicrosecond, [this, stream, microseconds] {
    if (stream != stream_) return;
    if (scene) moveWithScene();
    sendMotion();
    streamNext(stream, microseconds);
  });
}

// It wakes after the firmware's access, not within it.
void AlwaysOnProcessor::write(std::uint64_t, unsigned, std::uint64_t) {
  machine_.clock.after(0, [this] { receive(); });
}

// The value written to the doorbell is not looked at, so all three links are emptied, and one ring
// can cover several packets.
void AlwaysOnProcessor::receive() {
  for (const Endpoint endpoint : {kMotion, kControl, kFaceModule}) {
    while (const auto request = links[endpoint].fromFirmware.read()) {
      links[endpoint].received.push_back(*request);
      // Packets that get no answer have still been recorded above.
      if (!answers || get<std::uint8_t>(*request, kKind) != kRequest) continue;
      const auto code = get<std::uint16_t>(*request, kCode);
      // Made up now and sent after the delay, so a reply shows the state when the request was
      // read.
      const Message reply =
          packet(code | kReply, get<std::uint16_t>(*request, kSequence), replyTo(endpoint, code, *request));
      machine_.clock.after(replyMicroseconds * kMicrosecond, [this, endpoint, reply] { send(endpoint, reply); });
    }
  }
}

Message AlwaysOnProcessor::replyTo(Endpoint endpoint, std::uint16_t code, const Message& request) {
  Message reply;
  put(reply, 0, replyStatus);
  // A set failure status is the whole reply, and the request then changes nothing.
  if (replyStatus != 0) return reply;
  // On this endpoint any code other than kI2CRead counts as a write.
  if (endpoint == kControl) return i2cTransfer(code == kI2CRead, request);
  if (endpoint == kMotion && code == kRateSet) rate = get<std::uint32_t>(request, kPayload + 8);
  if (endpoint == kMotion && code == kRateGet) put(reply, 4, rate);
  if (endpoint == kFaceModule && code == kModeSubscribe) {
    // Sized first, because the fields below end at byte 20 and put would not grow the reply to its
    // full 28.
    reply.resize(4 + 24);
    put(reply, 4, machine_.clock.now() / kMicrosecond);
    put(reply, 4 + 14, std::array<std::uint8_t, 2>{1, detectionMode});
  }
  return reply;
}

Message AlwaysOnProcessor::i2cTransfer(bool isRead, const Message& request) {
  const bool present = hasTemperatureSensor && get<std::uint8_t>(request, kPayload + 9) == kSensorAddress;
  Message reply;
  // Both choices make a std::uint32_t, so the status takes four bytes and the registers that are
  // read follow at 4.
  put(reply, 0, present ? 0 : kNoDevice);
  if (!present) return reply;
  auto reg = get<std::uint8_t>(request, kPayload + 10);
  // reg has eight bits, so a run that goes past 0xff continues at 0.
  for (std::size_t i = 0; i < get<std::uint8_t>(request, kPayload + 12); ++i, ++reg) {
    const auto value = get<std::uint8_t>(request, kPayload + 13 + i);
    // Writing kSensorStart to kSensorConversion completes at once: the register takes
    // temperatureCode instead of the written value, and the next read finds the result.
    if (isRead)
      reply.push_back(sensorRegisters[reg]);
    else
      sensorRegisters[reg] = reg == kSensorConversion && value == kSensorStart ? temperatureCode : value;
  }
  return reply;
}

}  // namespace camhost
