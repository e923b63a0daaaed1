#pragma once

#include <array>
#include <deque>

#include "standins/camhost/InterruptController.h"
#include "standins/camhost/PeerRing.h"
#include "standins/camhw/scene/Scene.h"

namespace camhost {

// The always-on processor's end of its three links to the camera firmware. It sends motion samples, answers every
// request, and has the projector module's temperature sensor on its I2C bus.
class AlwaysOnProcessor : public machine::Device {
 public:
  using Message = PeerRing::Message;
  enum Endpoint : std::uint32_t { kMotion, kControl, kFaceModule, kEndpoints };

  static constexpr std::uint32_t kDoorbell = 0xF200'1000;  // any value rings it
  static constexpr unsigned kInterrupt = 103;

  struct Link {
    explicit Link(SharedWindow& window) : toFirmware(window), fromFirmware(window) {}

    PeerRing toFirmware;
    PeerRing fromFirmware;
    std::deque<Message> received;
  };

  AlwaysOnProcessor(machine::Machine& machine, InterruptController& interrupts, SharedWindow& window);

  static Message packet(std::uint16_t code, std::uint16_t sequence, const Message& payload);
  Message motionPayload() const;
  void send(Endpoint endpoint, const Message& message);
  void sendMotion();
  void sendRadarState(bool inPocket);
  void streamMotion(std::uint32_t microseconds);  // between samples; 0 stops

  std::array<Link, kEndpoints> links;

  const camhw::Scene* scene = nullptr;  // gives the streamed samples their values
  std::uint16_t motionSequence = 0;
  std::array<float, 4> attitude = {0, 0, 0, 1}, predictedAttitude = attitude;  // x, y, z, w
  std::array<float, 3> gravity = {0, -1, 0};
  std::uint32_t rate = 0;  // as the firmware last set it

  bool answers = true;
  std::uint32_t replyMicroseconds = 100;
  std::uint32_t replyStatus = 0;
  std::uint8_t detectionMode = 0;

  bool hasTemperatureSensor = true;
  std::uint8_t temperatureCode = 0x20;  // what the next conversion gives
  std::array<std::uint8_t, 256> sensorRegisters = {0x0E, 0x74};

  std::uint64_t read(std::uint64_t, unsigned) override { return 0; }
  void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

 private:
  void receive();
  Message replyTo(Endpoint endpoint, std::uint16_t code, const Message& request);
  Message i2cTransfer(bool isRead, const Message& request);
  void moveWithScene();
  void streamNext(std::uint64_t stream, std::uint32_t microseconds);

  machine::Machine& machine_;
  InterruptController& interrupts_;
  std::uint64_t stream_ = 0;  // counts the streams, so that an older one ends
};

}  // namespace camhost
