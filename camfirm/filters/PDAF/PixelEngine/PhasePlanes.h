#pragma once

#include <algorithm>
#include <cstdint>

#include "camfirm/filters/PDAF/PixelEngine/Context.h"

namespace PDAF::PixelEngine {

// The hardware's estimate at one phase pixel.
struct AfeRecord {
  static constexpr int kSumsOnly = 1, kSumsOnlyIfNear = 2, kTotalsOnly = 4;  // the low bits of `phase`

  int Phase() const { return phase >> 3; }

  std::int16_t phase;      // from bit 3
  std::int16_t magnitude;  // from bit 3, with its class below
  std::uint16_t weight;    // from bit 4, with the sample count less 1 below
};

// Left-aligned values: the phase pixel after gain correction, and what an ordinary pixel would show there.
struct FpcRecord {
  std::uint16_t half, whole;
};

struct Sample {
  AfeRecord afe;
  FpcRecord values;  // without an FPC plane they are right-aligned 12-bit values
  std::uint16_t kind;
};

// The rows of phase pixels that cross one row of the focus grid, from the top.
struct PatternRows {
  struct Row {
    bool vertical;
    int samplesPerCell;
  };

  int count;
  Row rows[3];
  int kinds;
};
const PatternRows& RowsOfPattern(std::uint32_t pattern);  // no rows for an unknown pattern

// Addresses the samples of an update. Each plane holds its window's rows of phase pixels in the sensor's order; the
// second window carries the first on to the right.
class PhasePlanes {
 public:
  using Planes = const void* const (&)[kInputWindows];

  static constexpr int AfeWords(bool hasFpc) { return hasFpc ? 3 : 4; }  // of a record

  // One row of phase pixels within one window.
  struct Run {
    int KindAt(int index) const { return firstKind ^ (index & kindMask); }

    FpcRecord ValuesAt(int index) const {
      return fpc ? fpc[index] : SampleOf<false>(afe, fpc, index, KindAt(index)).values;
    }

    template <bool kHasFpc>
    [[gnu::always_inline]] static Sample SampleOf(const std::uint16_t* afe, const FpcRecord* fpc, int index,
                                                  std::uint16_t kind) {
      const std::uint16_t* words = afe + index * AfeWords(kHasFpc);
      Sample sample = {{static_cast<std::int16_t>(words[0]), static_cast<std::int16_t>(words[1]), words[2]}, {}, kind};
      if constexpr (kHasFpc) {
        sample.values = fpc[index];
      } else {
        const std::uint16_t odd = kind & 1;
        sample.values = {words[3], static_cast<std::uint16_t>(words[3] + ((sample.afe.Phase() ^ -odd) + odd))};
      }
      return sample;
    }

    const std::uint16_t* afe;
    const FpcRecord* fpc;
    int firstKind, kindMask;
  };

  PhasePlanes(const Context& context, Planes fpc, Planes afe);

  // The cells of the update that a window holds; 0 if it has no plane.
  int Columns(int window) const { return columns_[window]; }
  int Rows(int window) const { return rows_[window]; }
  Run RunAt(int window, int cellRow, int patternRow) const {
    const RowPairs& pairs = rowPairs_[window][patternRow];
    Run run = pairs.first[cellRow & 1];
    run.afe += pairs.afeStep * (cellRow >> 1);
    run.fpc =
        reinterpret_cast<const FpcRecord*>(reinterpret_cast<std::uintptr_t>(run.fpc) + pairs.fpcStep * (cellRow >> 1));
    return run;
  }
  bool HasFpc() const { return hasFpc_; }
  const PatternRows& Pattern() const { return pattern_; }

  bool Holds(int column, int row) const {
    const int window = column >= columns_[0];
    return column < columns_[0] + columns_[1] && row < rows_[window];
  }

  // Copies the values of a row's cells, from column `first` up to `end`, that take part in the correlation along rows
  // or columns. Cells outside the planes are left out. Kinds alternate along a line.
  void ValuesGet(bool vertical, int row, int first, int end, FpcRecord* values) const;
  int FirstParity(bool vertical) const;

  // The part of a window's planes that the update reads.
  static PlanePart AfePart(const Context& context, int window);
  static PlanePart FpcPart(const Context& context, int window);

 private:
  // Two rows of cells and the next two differ only in their place: kinds and lengths of rows may alternate.
  struct RowPairs {
    Run first[2];
    std::int64_t afeStep;    // words from a pair to the next
    std::uintptr_t fpcStep;  // bytes
  };

  Run RunOf(const Geometry::AFE& part, const void* fpc, const void* afe, int cellRow, int patternRow) const;
  int CorrelatedRow(bool vertical, int row) const;  // the number of rows if there is none

  const Geometry& geometry_;
  const PatternRows& pattern_;
  const bool hasFpc_;
  RowPairs rowPairs_[kInputWindows][3];  // by row of the pattern
  int columns_[kInputWindows] = {};
  int rows_[kInputWindows] = {};
};

}  // namespace PDAF::PixelEngine
