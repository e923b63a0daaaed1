#pragma once

#include "standins/script/Interpreter.h"
#include "standins/senshost/Host.h"

namespace senshost {

// A ring for the firmware's profile records, and what came in it.
void addProfileCommands(script::Interpreter& interpreter, Host& host);

}  // namespace senshost
