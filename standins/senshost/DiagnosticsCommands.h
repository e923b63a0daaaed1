#pragma once

#include "standins/script/Interpreter.h"
#include "standins/senshost/Host.h"

namespace senshost {

// What a script can have the host do with crash records and counters.
void addDiagnosticsCommands(script::Interpreter& interpreter, machine::Machine& machine, Host& host);

}  // namespace senshost
