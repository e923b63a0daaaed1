#pragma once

#include <cstdint>

// Bits 8-15 are the command's group.
enum eCIspCmdID : std::uint16_t {
#define HOST_COMMAND(code, name) name = code,
#include "camfirm/protocol/HostCommands.inc"
#undef HOST_COMMAND
};

// Null when no command has the code.
const char* GetString_eCIspCmdID(std::uint64_t code);
