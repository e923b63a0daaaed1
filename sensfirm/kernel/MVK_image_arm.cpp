/*
 * Turns symbols that the linker script places at the borders of the image's parts into address
 * ranges. Only the addresses of these symbols count; nothing is read through them.
 */
#include "sensfirm/kernel/MVK_image.h"

// From image.ld.
extern "C" char _mvk_text_start[], _mvk_text_end[], _mvk_data_start[], _mvk_data_end[];
extern "C" char _mvk_init_code_start[], _mvk_init_code_end[];

namespace {
MVK_image_part part(const char* start, const char* end) {
  return {reinterpret_cast<std::uintptr_t>(start), reinterpret_cast<std::uintptr_t>(end)};
}
}  // namespace

MVK_image_part MVK_image_text() { return part(_mvk_text_start, _mvk_text_end); }
MVK_image_part MVK_image_data() { return part(_mvk_data_start, _mvk_data_end); }
MVK_image_part MVK_image_init() { return part(_mvk_init_code_start, _mvk_init_code_end); }
