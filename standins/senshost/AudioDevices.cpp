/*
 * Wires the audio peripherals to the chip: port 0 draws microphone frames from sound, port 1
 * serves the codec, and both amplifiers sit on the second I2C bus. The callbacks keep this and
 * chip, so neither object may move or go away while they can still be called.
 */
#include "standins/senshost/AudioDevices.h"

namespace senshost {
namespace {
constexpr unsigned kSpeakerResetPin = 15;  // low: in reset
constexpr unsigned kEnginePin = 28;
constexpr unsigned kPlayPin = 45;
constexpr unsigned kActivePin = 46;
}  // namespace

AudioDevices::AudioDevices(Chip& chip)
    : microphonePort(chip.owner, chip.power, chip.interrupts, 0, chip.dma.audioIn),
      codecPort(chip.owner, chip.power, chip.interrupts, 1, chip.dma.audioOut) {
  microphonePort.source = [this] {
    if (sound.empty()) return AudioPort::Frame{};
    const AudioPort::Frame frame{{0, sound.front()}};
    sound.pop_front();
    return frame;
  };

  const auto answerLater = [this, &chip] {
    chip.owner.clock.after(codecDelayMicroseconds * machine::Clock::kTicksPerMicrosecond, [&pins = chip.pins] {
      // Reads both pins when the delay is over, so what counts is their level then, not at the
      // edge.
      pins.drive(kActivePin, pins.level(kEnginePin) && pins.level(kPlayPin));
    });
  };
  chip.pins.wireAsOutput(kEnginePin, answerLater);
  chip.pins.wireAsOutput(kPlayPin, answerLater);

  speaker.isInReset = true;
  chip.pins.wireAsOutput(kSpeakerResetPin, [this, &chip] { speaker.isInReset = !chip.pins.level(kSpeakerResetPin); });

  chip.buses.i2c[1].bus.attach(kActuatorAddress, actuator);
  chip.buses.i2c[1].bus.attach(kSpeakerAddress, speaker);
}

}  // namespace senshost
