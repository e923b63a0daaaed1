#pragma once

#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/filters/Flow/FlowRecords.h"

namespace algoctl {

// Lays out the line buffers of multi-scale noise reduction for an image and at most `levels` levels.
//
// Each level halves the one before it, rounding up, and is used only if the image is large enough for it. The
// full-size plane must be kept for as many lines as the top level's result lags behind the input. That lag is the
// longer of two paths: through the pyramid's own filters, and through the noise filters, which `extraFilter` makes
// longer. Each of the `margins` adds two lines. Every further level needs half the lines of the one before.
sMsMbnrM$ConfigInfo MultiScaleLayout(sRectSize image, std::uint32_t levels, bool extraFilter, std::uint32_t margins);

}  // namespace algoctl
