#pragma once

#include "standins/camhost/Host.h"
#include "standins/script/Interpreter.h"

namespace camhost {

// Lets a script play the always-on processor, which comes into being when the script first mentions it.
void addMotionCommands(script::Interpreter& interpreter, machine::Machine& machine, Host& host);

}  // namespace camhost
