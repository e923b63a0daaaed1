// Commands that no topic of generation 11 answers go on to generation 8.

#include "camfirm/controller/target/Tq11/CDSControllerTq11.h"

int CDSControllerTq11::CommandRun(CmdContext& command) {
#define COMMAND_TOPIC(topic) \
  if (const CmdResult result = topic##Commands(command)) return *result;
#include "camfirm/controller/target/Tq11/commands/Topics.inc"
#undef COMMAND_TOPIC
  return CDSControllerTq8::CommandRun(command);
}
