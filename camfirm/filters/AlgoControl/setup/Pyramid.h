#pragma once

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/Rectangles.h"

namespace algoctl {

// The auxiliary scaler's limits. A pyramid that would be too wide for it is made at a fixed width instead.
constexpr std::uint32_t kAuxScalerWidthMax = 2304;
constexpr char kAuxScalerLimitWarning[] = "AuxScl can only downscale upto 4x!!";

constexpr sRectSize PyramidNarrowed(sRectSize size) {
  constexpr std::uint32_t kWidth = 1920;
  const std::uint32_t factor = (std::uint64_t{size.width} << 16) / kWidth;
  return {kWidth, static_cast<std::uint32_t>(Quotient(std::uint64_t{size.height} << 16, factor)) & ~1u};
}

constexpr bool IsBelowHalfOf(sRectSize size, const sBTRect& source) {
  return size.width < source.width / 2 || size.height < source.height / 2;
}

// The least size to which the auxiliary scaler can reduce a source. Where the front end has halved the columns already,
// all of them are taken, so that the picture keeps its shape.
constexpr sRectSize PyramidLeast(const sBTRect& source, bool columnsAreHalved) {
  return {columnsAreHalved ? source.width : source.width / 2, source.height / 2};
}

}  // namespace algoctl
