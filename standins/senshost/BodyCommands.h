#pragma once

#include "standins/machine/Machine.h"
#include "standins/script/Interpreter.h"
#include "standins/senshost/RigidBody.h"

namespace senshost {

// How a script moves the device.
void addBodyCommands(script::Interpreter& interpreter, machine::Machine& machine, RigidBody& body);

}  // namespace senshost
