#pragma once

#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/drivers/FE/FEStats.h"
#include "standins/camhw/scene/Optics.h"

namespace camhw {

// The sums of a focus window in a frame of `width` x `height` pixels. Every filter answers with the frame's contrast,
// no pixel is clipped, and each colour channel varies by a tenth of its mean.
_AF_Stat_Elem_Tq10 focusSums(const Frame& frame, const sBTRect& window, std::uint32_t width, std::uint32_t height);

}  // namespace camhw
