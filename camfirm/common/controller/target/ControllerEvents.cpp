/*
 * Turns a command into the event for its channel's state machine, or into nothing if it isn't
 * allowed now. Once started, four commands that drive the channel's state have fixed events; the
 * others go by their traits.
 */
#include "camfirm/common/controller/target/ControllerEvents.h"

#include "camfirm/common/controller/target/CommandTraits.h"
#include "camfirm/protocol/HostCommands.h"

std::optional<eChannelEvent> EventWhenStarted(std::uint16_t code, bool toStandby, int channelState) {
  switch (code) {
    case CISP_CMD_CH_START:
      return CHANNEL_START;
    case CISP_CMD_CH_STOP:
      return CHANNEL_STOP;
    case CISP_CMD_CH_RESET:
      return CHANNEL_RESET;
    case CISP_CMD_CH_STANDBY:
      return toStandby ? CHANNEL_TO_STANDBY : CHANNEL_START;
  }
  const bool streaming = channelState == CHANNEL_STREAMING;
  if ((streaming || channelState == CHANNEL_STANDBY) && Has(code, kResets)) return std::nullopt;
  // While streaming, kNeverStreaming refuses; in every other state, standby included,
  // kOnlyStreaming does.
  if (streaming ? Has(code, kNeverStreaming) : Has(code, kOnlyStreaming)) return std::nullopt;
  return Has(code, kAnyTime) ? CHANNEL_COMMAND_ANY_TIME : CHANNEL_COMMAND;
}

std::optional<eChannelEvent> EventWhenPowered(std::uint16_t code) {
  if (Has(code, kBeforeStart)) return CHANNEL_COMMAND;
  if (Has(code, kAnyTime)) return CHANNEL_COMMAND_ANY_TIME;
  return std::nullopt;
}
