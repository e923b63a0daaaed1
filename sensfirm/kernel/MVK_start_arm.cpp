#include "sensfirm/kernel/MVK_start.h"

#include <algorithm>
#include <cstring>

#include "sensfirm/kernel/MVK_arch.h"
#include "sensfirm/kernel/MVK_cache.h"
#include "sensfirm/kernel/MVK_core.h"
#include "sensfirm/kernel/MVK_image.h"
#include "sensfirm/kernel/MVK_mmu.h"
#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/MVK_patchbay.h"
#include "sensfirm/kernel/MVK_power_record.h"
#include "sensfirm/kernel/MVK_stack.h"
#include "sensfirm/kernel/MVK_system_register_arm.h"
#include "sensfirm/kernel/MVK_vm.h"

extern "C" {

// From image.ld.
extern MVK_mmu_table _mvk_boot, _mvk_page_tables[];
extern char _mvk_page_tables_end[], _mvk_zero_start[], _mvk_zero_end[];
extern void (*const _mvk_constructors[])();
extern void (*const _mvk_constructors_end[])();

std::uint64_t __stack_chk_guard;
[[noreturn]] void __stack_chk_fail() { MVK_panic("stk_fail"); }

// From Reset.S, with the distance from where the data is linked to where it lies, and where the text lies.
[[noreturn]] void MVK_crt_start(std::uint64_t data_slide, std::uint64_t text);
}

namespace {

// The tables of the code at reset: the pages of the image, and at the end the entries that lead there.
constexpr unsigned kWindowLog2 = 25;
constexpr std::size_t kWindowEntries = 1 << (kWindowLog2 - 21);
constexpr std::size_t kSpareEntry = MVK_MMU_ENTRIES - kWindowEntries - 1;

std::uint64_t address_of(const void* object) { return reinterpret_cast<std::uintptr_t>(object); }

MVK_image_part own_stack() {
  const std::uint64_t base = address_of(_mvk_init_stack);
  return {base, base + MVK_INIT_STACK_BYTES};
}

void clear_data() {
  MVK_image_part range{address_of(_mvk_zero_start), address_of(_mvk_zero_end)};
  if (const auto start = MVK_patchbay_get<std::uint64_t>("DSZS"))
    range = {start, start + MVK_patchbay_get<std::uint64_t>("DSZL")};
  for (const MVK_image_part& part : _mvk_without(range, own_stack()))
    std::memset(reinterpret_cast<void*>(part.start), 0, part.end - part.start);
}

// Physical memory, one page at a time.
const char* look_at(std::uint64_t physical_page_address) {
  constexpr std::uint64_t kReadOnlyPage = 0x0060'0000'0000'0483;
  const std::uint64_t address = MVK_image_text().start + kSpareEntry * MVK_PAGE_BYTES;
  _mvk_boot[kSpareEntry] = physical_page_address ? physical_page_address | kReadOnlyPage : 0;
  MVK_arch_invalidate_tlb_entry(address);
  return reinterpret_cast<const char*>(address);
}

// The loader may have put the data elsewhere, and asks for its first contents again. The tables in use lie before them.
void reload_data(std::uint64_t text) {
  const MVK_image_part data{MVK_image_data().start, address_of(_mvk_zero_start)};
  std::uint64_t source = text + data.start - MVK_image_text().start;
  std::uint64_t end = data.end;
  if (const auto given = MVK_patchbay_get<std::uint64_t>("DSVS")) {
    source = given;
    end = std::min(end, data.start + MVK_patchbay_get<std::uint64_t>("DSCL"));
  }
  for (std::uint64_t page = data.start + MVK_PAGE_BYTES; page < end; page += MVK_PAGE_BYTES) {
    const char* contents = look_at(source + page - data.start);
    for (const MVK_image_part& part : _mvk_without({page, std::min(page + MVK_PAGE_BYTES, end)}, own_stack()))
      std::memcpy(reinterpret_cast<void*>(part.start), contents + part.start % MVK_PAGE_BYTES, part.end - part.start);
  }
  look_at(0);
}

// Goes on with the tables of the code at reset, and adds the top of the address space.
void open_translation(std::uint64_t data_slide) {
  constexpr std::uint64_t kWindowAndTop = 3;
  constexpr std::uint64_t kMaxSizeLog2 = 40;
  const std::uint64_t size = _mvk_power.address_space_size_log2;
  if (_mvk_power.translation_scheme != kWindowAndTop || !size || size > kMaxSizeLog2)
    MVK_panic("MMU addr size 0=%zu 1=%zu", std::size_t{kWindowLog2}, std::size_t{size});

  const std::size_t tables = (_mvk_page_tables_end - reinterpret_cast<char*>(_mvk_page_tables)) / sizeof(MVK_mmu_table);
  MVK_mmu_set_pool(_mvk_page_tables, tables, data_slide);
  MVK_mmu_open(MVK_MMU_LOWER, kWindowLog2, &_mvk_boot[MVK_MMU_ENTRIES - kWindowEntries]);
  MVK_WRITE_SYSTEM(ttbr1_el1, address_of(MVK_mmu_open(MVK_MMU_UPPER, size)) + data_slide);

  constexpr std::uint64_t kNoTop = 1 << 23;
  constexpr std::uint64_t kCachedTables = 1 << 24;
  const std::uint64_t control = MVK_READ_SYSTEM(tcr_el1);
  MVK_WRITE_SYSTEM(tcr_el1, (control & ~kNoTop) | kCachedTables | (64 - size) << 16);
  MVK_arch_invalidate_tlb();
}

void MVK_crt_set_stack_guard() { __stack_chk_guard = MVK_patchbay_get<std::uint64_t>("STKG"); }

void MVK_crt_run_constructors() {
  for (auto* next = _mvk_constructors; next != _mvk_constructors_end; ++next) (*next)();
}

}  // namespace

void MVK_crt_start(std::uint64_t data_slide, std::uint64_t text) {
  MVK_arch_start();
  MVK_core_configure();
  clear_data();
  if (MVK_patchbay_get<std::uint8_t>("DSRL")) reload_data(text);
  open_translation(data_slide);
  MVK_vm_init();
  MVK_cache_init();
  MVK_crt_set_stack_guard();
  MVK_crt_run_constructors();
  MVK_start();
}
