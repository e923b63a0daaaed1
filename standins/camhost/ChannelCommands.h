#pragma once

#include "standins/camhost/Host.h"
#include "standins/script/Interpreter.h"

namespace camhost {

// Records, ring entries, replies and buffers.
void addChannelCommands(script::Interpreter& interpreter, machine::Machine& machine, Host& host);

}  // namespace camhost
