#pragma once

#include <cstddef>
#include <cstdint>

// Short texts as numbers, the first character in the most significant byte; shorter ones end in zero bytes.
template <typename Number>
constexpr Number MVK_pack_name(const char* name) {
  Number packed = 0;
  for (std::size_t i = 0; i < sizeof(Number); ++i) {
    packed = packed << 8 | static_cast<unsigned char>(*name);
    if (*name) ++name;
  }
  return packed;
}

constexpr std::uint32_t MVK_tag(const char* name) { return MVK_pack_name<std::uint32_t>(name); }
constexpr std::uint64_t MVK_long_tag(const char* name) { return MVK_pack_name<std::uint64_t>(name); }
