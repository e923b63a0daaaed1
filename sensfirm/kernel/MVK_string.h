#pragma once

#include <cstddef>
#include <cstdint>

char* MVK_strlcpy(char* destination, const char* source, std::size_t size);        // returns the destination
std::size_t MVK_strlcat(char* destination, const char* source, std::size_t size);  // returns its former length
char* MVK_strncpy_end(char* destination, const char* source, std::size_t size);    // fills with zeros; end of the text
std::uint8_t MVK_crc8(std::uint8_t initial, const void* bytes, std::size_t length);  // polynomial 0x07
