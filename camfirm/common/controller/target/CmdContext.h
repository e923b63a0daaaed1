#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "camfirm/common/controller/target/CHostCommand.h"

struct sDSCChannelInfo;

// A channel command, the channel that it is for, and whether it came embedded in a set file.
struct CmdContext : CHostCommand {
  CmdContext(sDSCChannelInfo& channelInfo, bool embeddedCommand, const CHostCommand& command)
      : CHostCommand(command), info(channelInfo), embedded(embeddedCommand) {}

  sDSCChannelInfo& info;
  const bool embedded;
};

// Nothing when a class doesn't know the command: then it is up to the class below.
using CmdResult = std::optional<int>;

// A command, the length that its record must have, and its handler.
template <typename Controller, typename Command = CmdContext>
struct CmdRow {
  std::uint16_t code;
  std::uint16_t length;
  int (*handler)(Controller& controller, Command& command);
};

// Runs the command's handler, if there is one. A record that is too short fails before anything is done.
template <typename Controller, typename Command, std::size_t rows>
CmdResult RunCommand(const CmdRow<Controller, Command> (&table)[rows], Controller& controller, Command& command) {
  for (const CmdRow<Controller, Command>& row : table) {
    if (row.code != command.Code()) continue;
    return command.Holds(row.length) ? row.handler(controller, command) : kFailed;
  }
  return std::nullopt;
}

// The same for handlers that need filters which may not exist. Unless `ready`, all commands of the table fail.
template <typename Controller, std::size_t rows>
CmdResult RunCommandIf(bool ready, const CmdRow<Controller> (&table)[rows], Controller& controller,
                       CmdContext& command) {
  if (ready) return RunCommand(table, controller, command);
  for (const CmdRow<Controller>& row : table)
    if (row.code == command.Code()) return kFailed;
  return std::nullopt;
}

// The lengths of a channel command without a payload, and of one whose payload is a single value.
inline constexpr std::uint16_t kNoPayload = CHostCommand::kChannelPayload;
template <typename T>
inline constexpr std::uint16_t kPayloadOf = kNoPayload + sizeof(T);
inline constexpr std::uint16_t kFlagPayload = kPayloadOf<std::uint8_t>;

// Handlers for the codes that are accepted, or refused, without anything being done.
constexpr auto kAccept = [](auto&, auto&) { return 0; };
constexpr auto kRefuse = [](auto&, auto&) { return kFailed; };

// Each generation controller lists its topics in commands/Topics.inc. For a topic Foo, commands/FooCommands.cpp defines
// the nested struct FooHandlers, whose static functions may use all of the controller, and the member FooCommands(),
// which passes its table of them to RunCommand().
#define COMMAND_TOPIC_DECLARE(topic) \
  struct topic##Handlers;            \
  CmdResult topic##Commands(CmdContext& command);
