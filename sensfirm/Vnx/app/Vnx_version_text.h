#pragma once

#include <cstdint>

// What the image is built of, as the host shows it. Returns the length of what fits, without the terminator.
std::uint32_t Vnx_version_text(char* out, std::uint32_t room);
