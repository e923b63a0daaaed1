#pragma once

#include <algorithm>
#include <cstdint>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/filters/AlgoControl/params/StatParams.h"

namespace algoctl {

// A run of decimated pixels. `end` lies just outside it.
struct Extent {
  std::uint32_t Length() const { return end - start; }
  bool operator==(const Extent&) const = default;

  std::uint32_t start = 0;
  std::uint32_t end = 0;
};

// A run of equal cells.
struct Cells {
  std::uint32_t Length() const { return count * size; }
  std::uint32_t End() const { return start + Length(); }
  bool operator==(const Cells&) const = default;

  std::uint32_t start = 0;
  std::uint32_t count = 0;
  std::uint32_t size = 0;
};

// One direction of a statistics instance. It maps what was asked for at full resolution to the cropped and decimated
// input. A grid keeps the number of its cells, so that its consumers see the same layout under every decimation.
struct DecimatedAxis {
  static DecimatedAxis Horizontal(const StatInstance& stat) {
    return {stat.cropOffsetX, stat.cropWidth, stat.statInputWidth, stat.hShift};
  }
  static DecimatedAxis Vertical(const StatInstance& stat) {
    return {stat.cropOffsetY, stat.cropHeight, stat.statInputHeight, stat.vShift};
  }

  Extent Map(std::uint32_t start, std::uint32_t length) const {
    constexpr std::int64_t kEndMin = 8;
    std::int64_t end = std::max(std::int64_t{start} + length - cropOffset, kEndMin);
    if (cropLength) end = std::min<std::int64_t>(end, cropLength);
    const std::int64_t first = std::clamp<std::int64_t>(std::int64_t{start} - cropOffset, 0, end);
    const auto decimate = [&](std::int64_t position) { return static_cast<std::uint32_t>(position >> shift) & ~3u; };
    return {decimate(first), decimate(end)};
  }

  // The size of the cells is rounded down to a multiple of `multiple`.
  Cells Divide(std::uint32_t start, std::uint32_t length, std::uint32_t cell, std::uint32_t multiple) const {
    const Extent extent = Map(start, length);
    const std::uint32_t count = Quotient(length, cell);
    return {extent.start, count, Quotient(extent.Length(), count) / multiple * multiple};
  }

  // Steps that had to be enlarged can push a thumbnail over the edge of the input. Then it moves back.
  Cells Thumbnail(Extent extent, std::uint32_t count, std::uint32_t stepMin) const {
    Cells cells = {extent.start, count, std::max(Quotient(extent.Length(), count) & ~1u, stepMin)};
    if (cells.End() > Limit()) cells.start -= std::min(cells.start, cells.End() - Limit());
    return cells;
  }
  Cells Thumbnail(std::uint32_t start, std::uint32_t length, std::uint32_t step, std::uint32_t stepMin) const {
    return Thumbnail(Map(start, length), Quotient(length, step), stepMin);
  }
  std::uint32_t Limit() const { return inputLength >> shift; }

  // The lens-shading grid: cells per pixel with 32 fraction bits, and the input's first pixel in cells with 15.
  std::uint32_t GridStep(std::uint32_t interval) const { return (std::uint64_t{1} << 32) / GridCell(interval); }
  std::uint32_t GridOffset(std::uint32_t offset, std::uint32_t interval) const {
    return GridPhase(offset, GridCell(interval));
  }
  std::uint32_t GridPhase(std::uint32_t offset, std::uint32_t cell) const {
    const std::uint64_t cells = Quotient(std::uint64_t{(cropOffset + offset) >> shift} << 17, cell);
    return ((cells >> 1) + 1) >> 1;
  }
  std::uint32_t GridCell(std::uint32_t interval) const { return (interval >> shift) + 1; }

  std::uint32_t cropOffset = 0;
  std::uint32_t cropLength = 0;  // 0: no crop
  std::uint32_t inputLength = 0;
  std::uint32_t shift = 0;
};

}  // namespace algoctl
