#include "sensfirm/kernel/MVK_vm_dump.h"

#include <cstring>

#include "sensfirm/kernel/MVK_crashlog.h"
#include "sensfirm/kernel/MVK_image.h"
#include "sensfirm/kernel/MVK_mmu.h"
#include "sensfirm/kernel/MVK_vm.h"
#include "sensfirm/kernel/MVK_vm_region.h"

namespace {

constexpr std::uint32_t kRegions[] = {0, 2, 3, 4, 5, 6};  // without MVK_VM_DEVICES; the image stands first

struct __attribute__((packed)) Row {
  std::uint64_t address;
  std::uint64_t physical;
  std::uint32_t size;
};
static_assert(sizeof(Row) == 20);

struct Rows {
  std::uint8_t* next;
  std::size_t room;
  std::size_t length;  // also of what there was no room for

  void add(std::uint64_t address, std::uint64_t size) {
    Row row{address, 0, static_cast<std::uint32_t>(size)};
    std::uint64_t physical;
    if (!size || MVK_vm_virt_to_phys(reinterpret_cast<const void*>(address), &physical) != MVK_ST_OK) return;
    row.physical = physical;
    length += sizeof row;
    if (length > room) return;
    std::memcpy(next, &row, sizeof row);
    next += sizeof row;
  }
};

}  // namespace

std::size_t _mvk_vm_dump(void*, void* destination, std::size_t room) {
  Rows rows{static_cast<std::uint8_t*>(destination), room, 0};
  for (const MVK_image_part& part : {MVK_image_text(), MVK_image_data()}) rows.add(part.start, part.end - part.start);
  for (const std::uint32_t region : kRegions)
    _mvk_vm_visit(
        region,
        [](void* context, const MVK_vm_block& block) {
          static_cast<Rows*>(context)->add(block.first * MVK_PAGE_BYTES, block.pages * MVK_PAGE_BYTES);
        },
        &rows);
  return rows.length;
}
