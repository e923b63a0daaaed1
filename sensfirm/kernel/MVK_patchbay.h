#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "sensfirm/kernel/MVK_tag.h"

// What the loader tells the firmware: records of {32-bit tag, 32-bit length, value} without gaps. The loader finds the
// block through the image header and overwrites values by their tags; the image carries defaults.
inline constexpr std::size_t MVK_PATCHBAY_BYTES = 0x255;
extern std::array<std::uint8_t, MVK_PATCHBAY_BYTES> _mvk_patchbay;

struct MVK_patchbay_tag {
  consteval MVK_patchbay_tag(const char* name) : value(MVK_tag(name)) {}
  std::uint32_t value;
};

// Leaves what the record doesn't fill.
void MVK_patchbay_read(MVK_patchbay_tag tag, void* value, std::size_t size);

// MVK_patchbay_get<std::uint32_t>("XWQt")
template <typename Value>
Value MVK_patchbay_get(MVK_patchbay_tag tag) {
  Value value{};
  MVK_patchbay_read(tag, &value, sizeof value);
  return value;
}
