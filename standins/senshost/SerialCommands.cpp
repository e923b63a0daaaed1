/*
 * Lets scripts speak for the touch controller and the baseband processor, and ask what these have
 * last heard from the firmware. The commands send through the host, while the functions in the
 * interpreter's scope only look at messages already received. The handlers keep a reference to the
 * host, which must outlive them.
 */
#include "standins/senshost/SerialCommands.h"

#include <algorithm>
#include <ranges>

namespace senshost {
namespace {

using script::Arguments;
using script::number;
using script::Values;

void touch(TouchController& controller, Arguments& arguments) {
  // Taken one by one, since the order in which a call evaluates its arguments isn't fixed.
  const auto gesture = static_cast<std::uint8_t>(arguments.number());
  const auto x = static_cast<std::int16_t>(arguments.number());
  const auto y = static_cast<std::int16_t>(arguments.number());
  controller.touch(gesture, x, y);
}

std::uint64_t lastMessage(const TouchController& controller) {
  std::uint64_t bytes = 0;
  if (controller.received.empty()) return bytes;
  // Going backwards puts the first byte lowest: 01 02 gives 0x0201. Of more than eight bytes the
  // first eight remain.
  for (const char byte : std::views::reverse(controller.received.back().payload))
    bytes = bytes << 8 | static_cast<std::uint8_t>(byte);
  return bytes;
}

void say(Baseband& baseband, Arguments& arguments) {
  const auto type = static_cast<std::uint8_t>(arguments.number());
  const std::vector<std::uint8_t> data = arguments.data();
  baseband.send({type, 0, {data.begin(), data.end()}});
}

std::string lastMessage(const Baseband& baseband, std::uint64_t type) {
  // Reversed, so that the search meets the newest message first.
  const auto messages = std::views::reverse(baseband.received);
  const auto found = std::ranges::find(messages, type, &Baseband::Message::type);
  // No message gives the same result as an empty one.
  return found == messages.end() ? std::string() : found->payload;
}

}  // namespace

void addSerialCommands(script::Interpreter& interpreter, Host& host) {
  interpreter.add({"touch", "GESTURE X Y", "The touch controller sees a gesture: 1 is a tap.",
                   [&](Arguments& arguments) { touch(host.touch, arguments); }});
  interpreter.add({"baseband", "TYPE DATA...", "The baseband processor sends a message.",
                   [&](Arguments& arguments) { say(host.baseband, arguments); }});
  interpreter.scope.add({"touchheard", "",
                         "The last message to the touch controller, its first byte in the lowest bits.",
                         [&](const Values&) { return lastMessage(host.touch); }});
  interpreter.scope.add({"basebandheard", "TYPE", "The last message of this type to the baseband processor.",
                         [&](const Values& values) { return lastMessage(host.baseband, number(values[0])); }});
}

}  // namespace senshost
