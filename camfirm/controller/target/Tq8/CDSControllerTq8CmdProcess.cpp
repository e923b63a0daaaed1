// Commands that no topic of generation 8 answers go on to what all generations share.

#include "camfirm/controller/target/Tq8/CDSControllerTq8.h"

int CDSControllerTq8::CommandRun(CmdContext& command) {
#define COMMAND_TOPIC(topic) \
  if (const CmdResult result = topic##Commands(command)) return *result;
#include "camfirm/controller/target/Tq8/commands/Topics.inc"
#undef COMMAND_TOPIC
  return CDSControllerBase::CommandRun(command);
}
