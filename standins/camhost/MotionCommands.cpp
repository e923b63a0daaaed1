#include "standins/camhost/MotionCommands.h"

#include <memory>
#include <optional>

#include "standins/camhost/AlwaysOnProcessor.h"
#include "standins/script/CoreCommands.h"

namespace camhost {

using script::Arguments;
using script::Values;

void addMotionCommands(script::Interpreter& interpreter, machine::Machine& machine, Host& host) {
  const auto peer = [&machine, &host,
                     slot = std::make_shared<std::optional<AlwaysOnProcessor>>()]() -> AlwaysOnProcessor& {
    if (!*slot) slot->emplace(machine, host.chip.interrupts, host.window).scene = &host.chip.scene;
    return **slot;
  };
  const auto endpoint = [](std::uint64_t number) {
    return static_cast<AlwaysOnProcessor::Endpoint>(script::below(AlwaysOnProcessor::kEndpoints, number));
  };

  interpreter.add({"motion", "MICROSECONDS",
                   "The always-on processor sends a motion sample at this interval; 0 stops it.",
                   [=](Arguments& arguments) { peer().streamMotion(static_cast<std::uint32_t>(arguments.number())); }});
  interpreter.add({"pocket", "YES", "The radar finds the device in a pocket (1), or out of it (0).",
                   [=](Arguments& arguments) { peer().sendRadarState(arguments.number() != 0); }});
  interpreter.add({"motionsend", "ENDPOINT DATA", "The always-on processor sends these bytes as one message.",
                   [=](Arguments& arguments) {
                     const AlwaysOnProcessor::Endpoint to = endpoint(arguments.number());
                     peer().send(to, arguments.data());
                   }});
  interpreter.scope.set("motionringsize", std::uint64_t{PeerRing::kBytes});
  interpreter.scope.set("motiondoorbell", std::uint64_t{AlwaysOnProcessor::kDoorbell});
  interpreter.scope.add({"motionin", "ENDPOINT", "The address of the ring that the always-on processor writes.",
                         [=](const Values& values) {
                           return std::uint64_t{peer().links[endpoint(script::number(values[0]))].toFirmware.address()};
                         }});
  interpreter.scope.add({"motionout", "ENDPOINT", "The address of the ring that the always-on processor reads.",
                         [=](const Values& values) {
                           return std::uint64_t{
                               peer().links[endpoint(script::number(values[0]))].fromFirmware.address()};
                         }});
}

}  // namespace camhost
