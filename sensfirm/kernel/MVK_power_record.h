#pragma once

#include <cstddef>
#include <cstdint>

// What brings a processor back whose power was off while its memory was kept. It lies in the image, so that the code at
// reset finds it; offsets are also used in assembly.
struct mvk_power_record {
  std::uint64_t address_space_size_log2;  // _mvk_crt_mmu_addr_space_size_log2
  std::uint64_t translation_scheme;
  std::uint8_t cpu_area[280];
  void* cpu_area_address;
  std::uint8_t float_area[520];
  void* float_area_address;
  void* saved_cpu;    // areas of the last suspend
  void* saved_float;  // null: not saved
  std::uint32_t resume_count;
  std::uint32_t suspend_count;
  std::uint64_t marker;        // MVK_POWER_SAVED while a context waits to be resumed
  std::uint64_t resume_entry;  // where the code at reset goes then
};
static_assert(offsetof(mvk_power_record, cpu_area_address) == 0x128);
static_assert(offsetof(mvk_power_record, saved_cpu) == 0x340);
static_assert(offsetof(mvk_power_record, marker) == 0x358);
static_assert(sizeof(mvk_power_record) == 0x368);
inline constexpr std::uint64_t MVK_POWER_SAVED = 0xcafe4b0b;

extern "C" {

extern mvk_power_record _mvk_power;

// MVK_power_save_context with the record's own areas.
int MVK_power_suspend() __attribute__((returns_twice));

// For the port: the books of a suspend, which returns 1, and of a resume, which returns the saved processor's area.
int _mvk_power_saved(void* cpu_area, void* float_area);
void* _mvk_power_resumed();
[[noreturn]] void MVK_power_resume();
}
