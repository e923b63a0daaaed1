#pragma once

#include "standins/camhost/Host.h"
#include "standins/script/Interpreter.h"

namespace camhost {

// What a script can have the host do. Everything must outlive the interpreter's run.
void addHostCommands(script::Interpreter& interpreter, machine::Machine& machine, Host& host);

}  // namespace camhost
