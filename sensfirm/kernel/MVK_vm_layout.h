#pragma once

#include <cstdint>

#include "sensfirm/kernel/MVK_image.h"

// What the memory map is built from: addresses of virtual memory, without the end.
struct MVK_vm_range {
  std::uint32_t region;
  std::uint64_t start;
  std::uint64_t end;
};

extern const MVK_vm_range* _mvk_vm_ranges;  // up to a row of zeros; null: they follow from the room that there is

inline constexpr unsigned MVK_VM_REGIONS = 9;

// What the two translation tables reach, either of which may be absent, and the image in it.
struct MVK_vm_room {
  MVK_image_part lower;
  MVK_image_part upper;
  MVK_image_part text;
  MVK_image_part data;
};
void _mvk_vm_derive_ranges(const MVK_vm_room& room, MVK_vm_range (&ranges)[MVK_VM_REGIONS + 1]);
