/*
 * Holds the version texts and cuts a kept piece out of a range.
 */
#include "sensfirm/kernel/MVK_image.h"

#include <algorithm>

const char _mvk_kernel_version[] = "Mervo_Ovrin-1264.100.25.debug";
[[gnu::section(".data.mvk_build")]] const char _mvk_build[] = "sensfirmBuilder-233.100.6~6846";

std::array<MVK_image_part, 2> _mvk_without(MVK_image_part range, MVK_image_part kept) {
  // Clamping keeps both results inside the range: 10-50 without 20-30 gives 10-20 and 30-50;
  // without 60-70 it gives 10-50 and an empty 50-50.
  const MVK_image_part before{range.start, std::clamp(kept.start, range.start, range.end)};
  return {before, {std::max(before.end, std::clamp(kept.end, range.start, range.end)), range.end}};
}
