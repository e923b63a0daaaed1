/*
 * Defines the record that outlives a loss of power and keeps its marker, entry and counters in
 * step with each suspend and resume.
 */
#include "sensfirm/kernel/MVK_power_record.h"

namespace {
constexpr std::uint64_t kNothingSaved = 0xfeed1b00;
constexpr std::uint64_t kWindowAndTop = 3;  // a small window from address 0 on, and the top of the address space
}  // namespace

[[gnu::section(".mvk.power")]] constinit mvk_power_record _mvk_power{
    .address_space_size_log2 = 30,
    .translation_scheme = kWindowAndTop,
    .cpu_area{},
    .cpu_area_address = _mvk_power.cpu_area,
    .float_area{},
    .float_area_address = _mvk_power.float_area,
    .saved_cpu = nullptr,
    .saved_float = nullptr,
    .resume_count = 0,
    .suspend_count = 0,
    .marker = kNothingSaved,
    .resume_entry = 0,
};

int _mvk_power_saved(void* cpu_area, void* float_area) {
  _mvk_power.saved_cpu = cpu_area;
  _mvk_power.saved_float = float_area;
  ++_mvk_power.suspend_count;
  _mvk_power.resume_entry = reinterpret_cast<std::uintptr_t>(&MVK_power_resume);
  // Set last, after the pointers and the entry that it vouches for.
  _mvk_power.marker = MVK_POWER_SAVED;
  return 1;
}

// Clears the marker, so one saved context is resumed at most once.
void* _mvk_power_resumed() {
  _mvk_power.resume_entry = 0;
  _mvk_power.marker = 0;
  ++_mvk_power.resume_count;
  return _mvk_power.saved_cpu;
}
