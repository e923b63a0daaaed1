/*
 * Gives scripts their commands for the host: booting the firmware, power states, endpoints and
 * pins. addHostCommands() is the way in; it first sends the host's complaints to the interpreter,
 * then adds the commands defined here and those of the other groups. The commands work on the
 * machine and host by reference, so both must outlive their use. Booting is judged by what the
 * system log and the crash log have collected.
 */
#include "standins/senshost/HostCommands.h"

#include <algorithm>

#include "standins/script/CoreCommands.h"
#include "standins/senshost/AudioCommands.h"
#include "standins/senshost/BodyCommands.h"
#include "standins/senshost/DiagnosticsCommands.h"
#include "standins/senshost/LinkCommands.h"
#include "standins/senshost/ProfileCommands.h"
#include "standins/senshost/SensorCommands.h"
#include "standins/senshost/ServiceCommands.h"

namespace senshost {
namespace {

using script::Arguments;
using script::Error;
using script::number;
using script::Values;

constexpr std::uint64_t kBootLimit = 10'000'000;  // microseconds

// The system log as one text, which grows by the entries that have come since the last call.
class LogText {
 public:
  explicit LogText(const SystemLog& log) : log_(log) {}

  // taken_ is the number of entries already in the text, so with 5 taken of 7 only the last two
  // are appended. This relies on entries being added at the end only; later changes to taken ones
  // would not show.
  const std::string& operator()() {
    for (; taken_ < log_.entries.size(); ++taken_)
      text_ += log_.entries[taken_].source + " " + log_.entries[taken_].text + "\n";
    return text_;
  }

 private:
  // Copies of this object share the log, but each has its own text and position.
  const SystemLog& log_;
  std::string text_;
  std::size_t taken_ = 0;
};

// Empty when there is no record, but also when the last one carries no text.
std::string crashed(const Host& host) {
  return host.crashLog.records.empty() ? std::string() : host.crashLog.records.back().message();
}

void boot(machine::Machine& machine, const Host& host) {
  const auto isReady = [&] {
    return std::ranges::any_of(host.log.entries,
                               [](const auto& entry) { return entry.text == "===( XWQ IS READY )==="; });
  };
  // A crash ends the wait too, so a failed start needn't use up the whole limit. A record from
  // before the call counts as well.
  const auto isOver = [&] { return isReady() || !host.crashLog.records.empty(); };
  // The wait also succeeds on a crash, so readiness is asked again. If both the ready entry and a
  // crash record are there, the firmware counts as up.
  if (script::runUntil(machine, kBootLimit, isOver) && isReady()) return;
  throw Error("the firmware has not come up: " + crashed(host));
}

void addHostState(script::Interpreter& interpreter, Host& host) {
  // The codes of both power commands are cut to their low 32 bits.
  interpreter.add(
      {"hoststate", "CODE",
       "Tells the firmware of the host's power state: 0x20 awake, 0x201 asleep with its memory kept.",
       [&](Arguments& arguments) { host.management.setState(static_cast<std::uint32_t>(arguments.number())); }});
  interpreter.add(
      {"systemstate", "CODE", "Asks the firmware to change its own power state; the codes are the same.",
       [&](Arguments& arguments) { host.management.requestState(static_cast<std::uint32_t>(arguments.number())); }});
  interpreter.add({"suspend", "ENDPOINT", "The host no longer listens to an endpoint of services.",
                   [&](Arguments& arguments) { endpoint(host, arguments.word()).suspend(); }});
  interpreter.add({"resume", "ENDPOINT", "The host listens again.",
                   [&](Arguments& arguments) { endpoint(host, arguments.word()).resume(); }});
  interpreter.add({"neglect", "ENDPOINT ON",
                   "While ON is not 0, the host has no time for the endpoint's reports. Afterwards it reads those that "
                   "it was told of.",
                   [&](Arguments& arguments) {
                     // Arguments are taken in the order they are written, so the endpoint has to
                     // be read before ON.
                     ServiceEndpoint& neglected = endpoint(host, arguments.word());
                     neglected.neglect(arguments.number() != 0);
                   }});
  // The value has the same name as the command but tells what the firmware has reported, so it can
  // differ from the state just requested.
  interpreter.scope.add({"systemstate", "", "The power state that the firmware has reported last.",
                         [&](const Values&) { return std::uint64_t{host.management.reported}; }});
  interpreter.scope.add({"wakes", "ENDPOINT", "How often the endpoint has woken the host.", [&](const Values& values) {
                           return std::uint64_t{endpoint(host, script::text(values[0])).wakes.size()};
                         }});
}

// Gpio uses the number as an index, so it must be below 256. The check comes before the cast,
// which would otherwise turn 2^32 + 3 into pin 3.
unsigned pinOf(std::uint64_t number) { return static_cast<unsigned>(script::below(Gpio::kPins, number)); }

void addPins(script::Interpreter& interpreter, Host& host) {
  interpreter.add({"pin", "NUMBER LEVEL", "Drives a pin of the processor from outside.", [&](Arguments& arguments) {
                     const unsigned pin = pinOf(arguments.number());
                     // Any level other than 0 drives the pin high.
                     host.chip.pins.drive(pin, arguments.number());
                   }});
  interpreter.scope.add({"pin", "NUMBER", "The pin's level.", [&](const Values& values) {
                           return std::uint64_t{host.chip.pins.level(pinOf(number(values[0])))};
                         }});
}

}  // namespace

void addHostCommands(script::Interpreter& interpreter, machine::Machine& machine, Host& host) {
  // Without a handler a complaint would end the process, so this has to be set before a script
  // runs the firmware. It refers to the interpreter, which must exist as long as the host can
  // complain.
  host.onComplaint = [&](const std::string& text) { interpreter.fail(text); };
  interpreter.add(
      {"boot", "",
       "Lets the firmware run until all its services are there. Its log shows only where a script has print log().",
       [&](Arguments&) { boot(machine, host); }});
  addLog(interpreter, LogText(host.log));
  interpreter.scope.add(
      {"crash", "", "With what text the firmware has crashed.", [&](const Values&) { return crashed(host); }});
  addHostState(interpreter, host);
  addPins(interpreter, host);
  addDiagnosticsCommands(interpreter, machine, host);
  host.sensors.followBody();
  addBodyCommands(interpreter, machine, host.sensors.body);
  addSensorCommands(interpreter, host.sensors);
  // The service commands are added first, because their result is an argument of the audio
  // commands.
  addAudioCommands(interpreter, host, addServiceCommands(interpreter, machine, host));
  addLinkCommands(interpreter, host);
  addProfileCommands(interpreter, host);
}

}  // namespace senshost
