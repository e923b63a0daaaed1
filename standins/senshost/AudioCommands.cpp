/*
 * Lets a script act on the simulated audio hardware and on the firmware's audio nodes.
 * addAudioCommands() registers everything: addDevices() adds what changes or reads host.audio
 * directly, while getnode and setnode pack their arguments into a request that goes out through
 * ask. Each call on the arguments consumes the next one, so the order of these calls is the syntax
 * of a command. Input that doesn't fit ends in an Error.
 */
#include "standins/senshost/AudioCommands.h"

#include <cmath>
#include <fstream>
#include <numbers>
#include <random>

#include "sensfirm/Audio/graph/SubPacket.h"
#include "standins/senshost/KeywordModel.h"
#include "standins/senshost/WaveFile.h"

namespace senshost {
namespace {

using script::Arguments;
using script::Error;
using script::Values;

constexpr std::uint16_t kSubCommand = 0x20;
constexpr std::uint32_t kGetNodeProperty = 0xc3000004;
constexpr std::uint32_t kSetNodeProperty = 0xc3000005;

// Opened as binary so that the bytes arrive unchanged. An empty file gives an empty text and no
// error.
std::string readFile(const std::string& name) {
  std::ifstream file(name, std::ios::binary);
  if (!file) throw Error(name + " cannot be read");
  return {std::istreambuf_iterator<char>(file), {}};
}

// New samples go behind those that are still waiting, so several sounds in a row are heard one
// after the other.
void hear(AudioDevices& audio, Arguments& arguments) {
  const std::string kind = arguments.word();
  if (kind == "file") {
    const WaveFile wave = WaveFile::decode(readFile(arguments.text()));
    if (wave.sampleRate != AudioPort::kReceiveRate) throw Error("the microphone needs 16000 samples a second");
    // Steps by whole frames and so keeps the first channel only: of a stereo file it takes the
    // samples 0, 2, 4 and so on.
    for (std::size_t i = 0; i < wave.samples.size(); i += wave.channels) audio.sound.push_back(wave.samples[i]);
    return;
  }
  if (kind != "tone" && kind != "noise") throw Error("a sound is a tone, noise or a file");
  // The time is in microseconds: 500,000 of them give 500,000 * 16,000 / 1,000,000 = 8,000
  // samples. Dividing first would lose the fractions of a second.
  const std::uint64_t samples = arguments.number() * AudioPort::kReceiveRate / 1'000'000;
  const double amplitude = arguments.real();
  // The phase in radians from one sample to the next; 1000 Hz give 2 * pi / 16, so a period has 16
  // samples. Noise has no HERTZ argument to read and leaves the step 0, by which the loop tells it
  // from a tone.
  const double step = kind == "tone" ? 2 * std::numbers::pi * arguments.real() / AudioPort::kReceiveRate : 0;
  // It starts from its default seed on each call, so the same noise command gives the same samples
  // again.
  std::minstd_rand random;
  for (std::uint64_t i = 0; i < samples; ++i) {
    const double level = step ? std::sin(step * i) : 2.0 * random() / random.max() - 1;
    audio.sound.push_back(static_cast<std::int16_t>(std::lround(amplitude * level)));
  }
}

void saveHaptics(const AudioPort& port, const std::string& name) {
  WaveFile wave{2, AudioPort::kTransmitRate, {}};
  for (const AudioPort::Frame& frame : port.sent)
    wave.samples.insert(wave.samples.end(), frame.channels, frame.channels + 2);
  if (!(std::ofstream(name, std::ios::binary) << wave.encode())) throw Error(name + " cannot be written");
}

// Both indexes count from 0. They come straight from the script, so they are checked before the
// vector and the array are accessed.
double hapticSample(const AudioPort& port, std::uint64_t frame, std::uint64_t channel) {
  if (frame >= port.sent.size() || channel > 1) throw Error("the haptic port has sent no such sample");
  return port.sent[frame].channels[channel];
}

// Builds the whole packet: a SubPacket header, then node, key and size of the data as words of 32
// bits, then the data itself. A read has no data and a size of 0. With 4 bytes of data the payload
// is 3 * 4 + 4 = 16 bytes.
std::string nodeRequest(std::uint32_t type, Arguments& arguments) {
  const auto node = static_cast<std::uint32_t>(arguments.number());
  const auto key = static_cast<std::uint32_t>(arguments.number());
  const std::vector<std::uint8_t> data = type == kSetNodeProperty ? arguments.data() : std::vector<std::uint8_t>{};
  const std::string payload =
      KeywordModel::bytesOf<std::uint32_t>({node, key, static_cast<std::uint32_t>(data.size())}) +
      KeywordModel::bytesOf(data);
  // totalLength counts the header too. Naming the header inside its own initializer is fine here,
  // as sizeof looks at its type only.
  const SubPacket header{.type = type, .totalLength = static_cast<std::uint32_t>(sizeof header + payload.size())};
  return KeywordModel::bytesOf<SubPacket>({header}) + payload;
}

Amplifier& amplifierAt(AudioDevices& audio, std::uint64_t address) {
  if (address != AudioDevices::kActuatorAddress && address != AudioDevices::kSpeakerAddress)
    throw Error("there is no amplifier at this address");
  return address == AudioDevices::kActuatorAddress ? audio.actuator : audio.speaker;
}

// The lambdas refer to the host and its audio devices without copying them, so the host has to
// live for as long as these commands can run.
void addDevices(script::Interpreter& interpreter, Host& host) {
  AudioDevices& audio = host.audio;
  interpreter.add(
      {"hear", "tone TIME AMPLITUDE HERTZ | noise TIME AMPLITUDE | file \"FILE\"",
       "Adds a sound to what the microphone will hear once it is on. A file is a WAV file of 16 kHz and 16 bits.",
       [&](Arguments& arguments) { hear(audio, arguments); }});
  interpreter.add({"codec", "DELAY [STALLED]",
                   "How long the codec takes to answer, and whether it takes no frames from the haptic port.",
                   [&](Arguments& arguments) {
                     audio.codecDelayMicroseconds = arguments.number();
                     // Without the second argument this is 0, so a plain delay also ends an
                     // earlier stall.
                     audio.codecPort.stalled = arguments.number(0);
                   }});
  interpreter.add({"savehaptics", "\"FILE\"", "Saves all that the haptic port has sent as a WAV file.",
                   [&](Arguments& arguments) { saveHaptics(audio.codecPort, arguments.text()); }});
  interpreter.add(
      {"amplifier", "ADDRESS silent | answers | loses COUNT | holds REGISTER VALUE",
       "Makes the amplifier at 0x42 or 0x40 leave the bus, come back, lose writes, or have a register's value.",
       [&](Arguments& arguments) {
         const std::uint64_t address = arguments.number();
         Amplifier& amplifier = amplifierAt(audio, address);
         const std::string what = arguments.word();
         if (what == "loses") {
           amplifier.lostWrites = arguments.number();
         } else if (what == "holds") {
           // Needs a statement of its own: an assignment evaluates its right side first, and would
           // take VALUE before REGISTER.
           const std::uint64_t which = arguments.number();
           // This goes past the amplifier's store(), so the value arrives even in reset and
           // doesn't use up a lost write.
           amplifier.registers[which] = arguments.number();
         } else {
           // Any word other than the two above gets here, and all but "silent" make the chip
           // answer.
           host.chip.buses.i2c[1].bus.setAnswering(address, what != "silent");
         }
       }});

  script::Scope& scope = interpreter.scope;
  scope.add({"amplifier", "ADDRESS REGISTER", "What a register of that amplifier holds.", [&](const Values& values) {
               // The map's operator[] adds a missing register with the value 0, so one that was
               // never written reads 0.
               return std::uint64_t{amplifierAt(audio, script::number(values[0])).registers[script::number(values[1])]};
             }});
  scope.add({"hapticframes", "", "How many frames the haptic port has sent.",
             [&](const Values&) { return std::uint64_t{audio.codecPort.sent.size()}; }});
  scope.add({"haptic", "FRAME CHANNEL", "A sample of those, as a real number.", [&](const Values& values) {
               return hapticSample(audio.codecPort, script::number(values[0]), script::number(values[1]));
             }});
}

}  // namespace

// The two node commands capture ask by copy, since they run long after this function has returned
// its reference parameter.
void addAudioCommands(script::Interpreter& interpreter, Host& host, const AskService& ask) {
  addDevices(interpreter, host);
  interpreter.add({"getnode", "NODE KEY",
                   "As command, reads a property of an audio node. Its value follows a word with its size.",
                   [=](Arguments& arguments) {
                     constexpr std::uint32_t kRoom = 1024;
                     ask("xwq-audio", kSubCommand, nodeRequest(kGetNodeProperty, arguments), kRoom);
                   }});
  interpreter.add(
      {"setnode", "NODE KEY DATA...", "As command, writes a property of an audio node.",
       [=](Arguments& arguments) { ask("xwq-audio", kSubCommand, nodeRequest(kSetNodeProperty, arguments), 0); }});
  interpreter.scope.add({"file", "\"FILE\"", "All bytes of the file, as a text.",
                         [](const Values& values) { return readFile(script::text(values[0])); }});
  interpreter.scope.add({"keywordmodel", "",
                         "A model, as a text, whose keyword is 200 ms each of 600, 1500 and 3000 Hz.",
                         [](const Values&) { return KeywordModel::threeTones().encode(); }});
}

}  // namespace senshost
