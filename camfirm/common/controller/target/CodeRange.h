/*
 * Tests a code against a list of inclusive ranges, which may stand in any order and may overlap.
 * An empty list contains nothing.
 */
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

// Consecutive codes, or a single one.
struct CodeRange {
  // Not explicit, so that a bare code can stand among pairs in a braced list of ranges.
  constexpr CodeRange(std::uint16_t code) : first(code), last(code) {}
  constexpr CodeRange(std::uint16_t from, std::uint16_t to) : first(from), last(to) {}

  std::uint16_t first;
  std::uint16_t last;
};

constexpr bool Contains(std::span<const CodeRange> ranges, std::uint16_t code) {
  return std::ranges::any_of(ranges, [=](const CodeRange& range) { return range.first <= code && code <= range.last; });
}
