#pragma once

#include <cstdint>

// Crops, windows and regions, in pixels.
struct sBTRect {
  std::uint32_t x = 0;
  std::uint32_t y = 0;
  std::uint32_t width = 0;
  std::uint32_t height = 0;

  bool operator==(const sBTRect&) const = default;
};
static_assert(sizeof(sBTRect) == 16);

using sCIspRect = sBTRect;

// The same by its corners: (x0, y0) is inside, (x1, y1) just outside.
struct sBTRegion {
  std::uint32_t x0 = 0;
  std::uint32_t y0 = 0;
  std::uint32_t x1 = 0;
  std::uint32_t y1 = 0;

  bool operator==(const sBTRegion&) const = default;
};

struct sRectSize {
  std::uint32_t width = 0;
  std::uint32_t height = 0;

  bool operator==(const sRectSize&) const = default;
};
static_assert(sizeof(sRectSize) == 8);

// As the host gives it: in thousandths of a reference frame.
struct sCIspRectNormalized {
  std::uint16_t x = 0;
  std::uint16_t y = 0;
  std::uint16_t width = 0;
  std::uint16_t height = 0;

  bool operator==(const sCIspRectNormalized&) const = default;
};
static_assert(sizeof(sCIspRectNormalized) == 8);

// A rectangle in pixels with 16-bit members, as the metadata records store it.
struct sRect16 {
  std::uint16_t x = 0;
  std::uint16_t y = 0;
  std::uint16_t width = 0;
  std::uint16_t height = 0;

  // Keeps the low 16 bits of each member.
  static constexpr sRect16 From(const sBTRect& rect) {
    return {static_cast<std::uint16_t>(rect.x), static_cast<std::uint16_t>(rect.y),
            static_cast<std::uint16_t>(rect.width), static_cast<std::uint16_t>(rect.height)};
  }
  constexpr sBTRect Wide() const { return {x, y, width, height}; }
  bool operator==(const sRect16&) const = default;
};
static_assert(sizeof(sRect16) == 8);

// In fractions of a reference frame, from 0 to 1.
struct sFloatRect {
  float x = 0;
  float y = 0;
  float width = 0;
  float height = 0;

  bool operator==(const sFloatRect&) const = default;
};
