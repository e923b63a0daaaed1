// The way of a channel command through the generations: the newest class sees it first, and the base last.

#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

constexpr char kLogSource[] = "common/controller/target/CDSControllerBaseChannelCmd";

bool AddressesBus(std::uint16_t code) { return code == CISP_CMD_CH_I2C_READ || code == CISP_CMD_CH_I2C_WRITE; }

}  // namespace

int CDSControllerBase::ChannelCommand(const CHostCommand& command, bool embedded) {
  const std::uint16_t channel = command.Channel();
  if (channel >= channels_ && !AddressesBus(command.Code())) return kFailed;
  CmdContext context(Channel(channel < channels_ ? channel : 0), embedded, command);
  return CommandRun(context);
}

int CDSControllerBase::CommandRun(CmdContext& command) {
  if (!IsValidFor(command.info, command.Code())) {
    if (LogsWarnings()) FFW_WARNING("Cmd %hu is not valid for channel %zu\n", command.Code(), command.info.channel);
    return 0;
  }
#define COMMAND_TOPIC(topic) \
  if (const CmdResult result = topic##Commands(command)) return *result;
#include "camfirm/common/controller/target/commands/Topics.inc"
#undef COMMAND_TOPIC
  return CommandUnknown(command);
}

int CDSControllerBase::CommandUnknown(const CHostCommand& command) const {
  if (LogsErrors()) FFW_ERROR("[%s] CMD = %#04x: UNKNOWN COMMAND\n", Name(), command.Code());
  return kFailed;
}
