#include "sensfirm/kernel/MVK_vm_layout.h"

#include <algorithm>

#include "sensfirm/kernel/MVK_mmu.h"
#include "sensfirm/kernel/MVK_vm.h"

namespace {

constexpr std::uint64_t kMB = 1 << 20;
constexpr std::uint64_t kGB = 1 << 30;

constexpr std::uint64_t round_up(std::uint64_t address, std::uint64_t unit) {
  return (address + unit - 1) & ~(unit - 1);
}

bool is_present(const MVK_image_part& table) { return table.start != table.end; }

}  // namespace

void _mvk_vm_derive_ranges(const MVK_vm_room& room, MVK_vm_range (&ranges)[MVK_VM_REGIONS + 1]) {
  const MVK_image_part& around_image = is_present(room.lower) ? room.lower : room.upper;
  const MVK_image_part& other = is_present(room.upper) ? room.upper : room.lower;
  const bool has_both = is_present(room.lower) && is_present(room.upper);

  const std::uint64_t behind_image = round_up(room.data.end, MVK_PAGE_BYTES) + MVK_PAGE_BYTES;
  const std::uint64_t small_end = behind_image + std::min(around_image.end - behind_image, 32 * kMB);
  const std::uint64_t base = has_both ? round_up(room.upper.start, 2 * kMB) : round_up(small_end, kGB);

  MVK_vm_range* next = ranges;
  const auto add = [&](std::uint32_t region, std::uint64_t start, std::uint64_t end) {
    *next++ = {region, start, end};
  };
  add(MVK_VM_IMAGE_TEXT, room.text.start, room.text.end);
  add(MVK_VM_IMAGE_DATA, room.data.start, room.data.end);
  add(MVK_VM_SMALL_DEVICES, behind_image, small_end);
  add(MVK_VM_HOST_BUFFERS, base, base + 144 * kMB);
  add(2, base + 146 * kMB, base + 178 * kMB);
  add(4, base + 180 * kMB, base + 196 * kMB);
  if (other.end - (base + 198 * kMB) > 2 * kGB) {
    add(MVK_VM_FIXED_5, base + 198 * kMB, base + 966 * kMB);
    add(MVK_VM_DEVICES, base + 968 * kMB, base + 1992 * kMB);
  } else {
    add(MVK_VM_DEVICES, base + 200 * kMB, base + 712 * kMB);
  }
  *next = {};
}
