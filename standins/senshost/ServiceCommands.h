#pragma once

#include "standins/script/Interpreter.h"
#include "standins/senshost/Host.h"

namespace senshost {

ServiceEndpoint& endpoint(Host& host, const std::string& name);  // throws for an unknown one

// Sends a service a command whose input and answer lie in the host's memory, and names the answer as a script's command
// does.
using AskService =
    std::function<void(const std::string& service, std::uint16_t code, const std::string& input, std::uint32_t room)>;

// Requests to the firmware's services, and their answers and reports.
AskService addServiceCommands(script::Interpreter& interpreter, machine::Machine& machine, Host& host);

}  // namespace senshost
