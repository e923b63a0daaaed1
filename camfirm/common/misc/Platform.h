#pragma once

#include <cstdint>

// The identifier of the board, as the host gave it at boot; 0 while there is no environment.
std::uint32_t PlatformId();

// A boot argument from the host; 0 when there is none of that index.
std::uint32_t BootArgOrZero(std::uint64_t index);
