#pragma once

#include <deque>

#include "standins/senshost/Amplifier.h"
#include "standins/senshost/AudioPort.h"
#include "standins/senshost/Chip.h"

namespace senshost {

// What the audio graph talks to: a microphone on the first port, a codec on the second, and two amplifiers.
class AudioDevices {
 public:
  static constexpr std::uint8_t kActuatorAddress = 0x42;
  static constexpr std::uint8_t kSpeakerAddress = 0x40;

  explicit AudioDevices(Chip& chip);

  // The microphone is the second channel of its port. It hears these samples, and silence when they have run out.
  std::deque<std::int16_t> sound;
  AudioPort microphonePort;

  // While its engine is enabled, the codec's active line follows the play line after this time.
  std::uint64_t codecDelayMicroseconds = 500;
  AudioPort codecPort;

  Amplifier actuator;
  Amplifier speaker;
};

}  // namespace senshost
