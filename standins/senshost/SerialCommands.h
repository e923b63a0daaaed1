#pragma once

#include "standins/script/Interpreter.h"
#include "standins/senshost/Host.h"

namespace senshost {

// Commands of scripts for the other ends of the serial links.
void addSerialCommands(script::Interpreter& interpreter, Host& host);

}  // namespace senshost
