#include "sensfirm/kernel/MVK_string.h"

#include <cstring>

#include "sensfirm/kernel/MVK_panic.h"

char* MVK_strlcpy(char* destination, const char* source, std::size_t size) {
  if (!size) return destination;
  const std::size_t length = strnlen(source, size - 1);
  std::memcpy(destination, source, length);
  destination[length] = 0;
  return destination;
}

std::size_t MVK_strlcat(char* destination, const char* source, std::size_t size) {
  const std::size_t length = strnlen(destination, size);
  MVK_strlcpy(destination + length, source, size - length);
  return length;
}

char* MVK_strncpy_end(char* destination, const char* source, std::size_t size) {
  const std::size_t length = strnlen(source, size);
  std::memcpy(destination, source, length);
  std::memset(destination + length, 0, size - length);
  return destination + length;
}

std::uint8_t MVK_crc8(std::uint8_t initial, const void* bytes, std::size_t length) {
  constexpr std::uint8_t kPolynomial = 0x07;
  std::uint8_t crc = initial;
  for (std::size_t i = 0; i < length; ++i) {
    crc ^= static_cast<const std::uint8_t*>(bytes)[i];
    for (int bit = 0; bit < 8; ++bit) crc = crc << 1 ^ (crc & 0x80 ? kPolynomial : 0);
  }
  return crc;
}

void* MVK_memcpy_chk(void* destination, const void* source, std::size_t length, std::size_t room) {
  if (length > room) MVK_panic("memcpy_chk");
  return std::memcpy(destination, source, length);
}

void* MVK_memset_chk(void* destination, int value, std::size_t length, std::size_t room) {
  if (length > room) MVK_panic("memset_chk");
  return std::memset(destination, value, length);
}
