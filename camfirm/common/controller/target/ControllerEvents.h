#pragma once

#include <cstdint>
#include <optional>

enum eMainState : int {
  MAIN_OFF,
  MAIN_POWERED,
  MAIN_POWERED_IDLE,  // as powered; nothing leads here
  MAIN_STARTED
};
enum eMainEvent : int { MAIN_START, MAIN_STOP, MAIN_RESET, MAIN_POWER_ON, MAIN_POWER_OFF };

enum eChannelState : int { CHANNEL_IDLE, CHANNEL_SET_UP, CHANNEL_CONFIGURED, CHANNEL_STANDBY, CHANNEL_STREAMING };
enum eChannelEvent : int {
  CHANNEL_START,
  CHANNEL_STOP,
  CHANNEL_TO_STANDBY,
  CHANNEL_RESET,
  CHANNEL_COMMAND,           // needs a channel that is set up
  CHANNEL_COMMAND_ANY_TIME,  // doesn't
  CHANNEL_SETUP,
  CHANNEL_TEAR_DOWN
};

// What a command is to its channel's state machine. Nothing: it is not allowed now.
std::optional<eChannelEvent> EventWhenStarted(std::uint16_t code, bool toStandby, int channelState);
std::optional<eChannelEvent> EventWhenPowered(std::uint16_t code);
