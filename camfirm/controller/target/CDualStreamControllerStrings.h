#pragma once

#include <cstdint>

class CObject;

// A command's name for logs. One without a name is "UNKNOWN ID" and an error in the log of `owner`.
const char* CommandString(const CObject& owner, std::uint32_t code);
