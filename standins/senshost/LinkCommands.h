#pragma once

#include "standins/script/Interpreter.h"
#include "standins/senshost/Host.h"

namespace senshost {

// Commands that play the other processors to which the firmware has links.
void addLinkCommands(script::Interpreter& interpreter, Host& host);

}  // namespace senshost
