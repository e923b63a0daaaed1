#pragma once

#include "standins/camhost/Host.h"
#include "standins/script/Interpreter.h"

namespace camhost {

// The commands with which a script sets the scene, receives a stream and judges its pictures and metadata.
void addFrameCommands(script::Interpreter& interpreter, machine::Machine& machine, Host& host);

}  // namespace camhost
