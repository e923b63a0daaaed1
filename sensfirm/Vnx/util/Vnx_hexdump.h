#pragma once

#include <cstdint>

// Writes the data to the log, sixteen bytes to a line.
void Vnx_hexdump(const char* name, const void* data, std::uint32_t length);
