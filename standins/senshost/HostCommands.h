#pragma once

#include "standins/script/Interpreter.h"
#include "standins/senshost/Host.h"

namespace senshost {

// What a script can have the host do. Everything must outlive the interpreter's run.
void addHostCommands(script::Interpreter& interpreter, machine::Machine& machine, Host& host);

}  // namespace senshost
