/*
 * Logs a heading with the size, then a row for each 16 bytes with its offset; 20 bytes give rows
 * of 16 and 4, and no bytes only the heading.
 */
#include "sensfirm/Vnx/util/Vnx_hexdump.h"

#include <algorithm>

#include "sensfirm/Vnx/util/Vnx_log.h"

namespace {

constexpr char kSource[] = "hexdump";
constexpr std::uint32_t kRowBytes = 16;

void dumpRow(std::uint32_t offset, const std::uint8_t* bytes, std::uint32_t count) {
  constexpr char kDigits[] = "0123456789abcdef";
  char text[3 * kRowBytes];
  char* end = text;
  for (std::uint32_t i = 0; i < count; ++i) {
    *end++ = kDigits[bytes[i] >> 4];
    *end++ = kDigits[bytes[i] & 0xf];
    *end++ = ' ';
  }
  // The last space becomes the terminator, so 16 bytes fill the 48 characters exactly. It needs at
  // least one byte, which the caller's loop ensures.
  end[-1] = 0;
  Vnx_log(1, kSource, 0, "%08x: %s", offset, text);
}

}  // namespace

void Vnx_hexdump(const char* name, const void* data, std::uint32_t length) {
  Vnx_log(1, kSource, 0, "== %s (size=%u) ==", name, length);
  const auto* bytes = static_cast<const std::uint8_t*>(data);
  for (std::uint32_t offset = 0; offset < length; offset += kRowBytes)
    dumpRow(offset, bytes + offset, std::min(length - offset, kRowBytes));
}
