#pragma once

#include "standins/script/Interpreter.h"
#include "standins/senshost/Host.h"

namespace senshost {

ServiceEndpoint& endpoint(Host& host, const std::string& name);  // throws for an unknown one

// Requests to the firmware's services, and their answers and reports.
void addServiceCommands(script::Interpreter& interpreter, machine::Machine& machine, Host& host);

}  // namespace senshost
