#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

// A row of a table that names codes. Tables are ascending and hold each code once, see Ascending().
struct CodeName {
  std::uint64_t code;
  const char* name;
};

constexpr bool Ascending(std::span<const CodeName> rows) {
  return std::ranges::adjacent_find(rows, std::ranges::greater_equal{}, &CodeName::code) == rows.end();
}

// Null when the code has no row.
constexpr const char* FindName(std::span<const CodeName> rows, std::uint64_t code) {
  const auto row = std::ranges::lower_bound(rows, code, {}, &CodeName::code);
  return row != rows.end() && row->code == code ? row->name : nullptr;
}
