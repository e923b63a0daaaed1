#pragma once

#include <cstddef>
#include <cstdint>

// The CRC of the serial links' packets. Pass the result on to go on with further bytes.
std::uint16_t Vnx_crc16(const void* data, std::size_t length, std::uint16_t crc = 0xffff);
