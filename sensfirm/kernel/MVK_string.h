#pragma once

#include <cstddef>
#include <cstdint>

char* MVK_strlcpy(char* destination, const char* source, std::size_t size);        // returns the destination
std::size_t MVK_strlcat(char* destination, const char* source, std::size_t size);  // returns its former length
char* MVK_strncpy_end(char* destination, const char* source, std::size_t size);    // fills with zeros; end of the text
std::uint8_t MVK_crc8(std::uint8_t initial, const void* bytes, std::size_t length);  // polynomial 0x07

// Panic when the destination has less room. Compilers call them for copies whose destination they know.
void* MVK_memcpy_chk(void* destination, const void* source, std::size_t length, std::size_t room);
void* MVK_memset_chk(void* destination, int value, std::size_t length, std::size_t room);
