#pragma once

#include <stdint.h>

// Turns the scaler driver's command stream into the input coordinates of every tile corner of the output picture. A
// coarse mesh is interpolated to one point for each corner; that point is divided by its depth, moved along its radius
// by the lens's distortion, and shifted by an offset of its own. Coordinates are in 1/16 pixel, and all arithmetic is
// integer.
//
// Nothing in the stream is checked. `Port` has Read() for its next word and Write() for the next coordinate.
template <typename Port>
class WarpProgram {
 public:
  enum Flag : uint16_t { kHasDepth = 1, kHasDistortion = 2, kHasTable = 4, kHasOffsets = 8 };
  static constexpr unsigned kMeshColumnsMax = 73;

  void StreamBegin() {
    const uint32_t first = Port::Read(), second = Port::Read();
    flags_ = static_cast<uint16_t>(first);
    columns_ = {.tiles = Byte(first, 2), .tilesPerCell = Byte(second, 0), .firstPhase = Byte(second, 2), .step = 0};
    rows_ = {.tiles = Byte(first, 3), .tilesPerCell = Byte(second, 1), .firstPhase = Byte(second, 3), .step = 0};
    if (flags_ & kHasDistortion) LensRead();
    if (flags_ & kHasTable) TableRead();

    columns_.step = Quotient(1u << 31, columns_.tilesPerCell);
    rows_.step = Quotient(1u << 31, rows_.tilesPerCell);
    rowPhase_ = rows_.firstPhase;
    rowsDone_ = 0;
    meshColumns_ = Quotient(columns_.firstPhase + columns_.tiles, columns_.tilesPerCell) + 1;
    MeshRowRead();
    MeshAdvance();
    // A row that ends on the left edge of a cell looks at that cell's right edge, with weight 0.
    for (unsigned i = 0; i < kCoordinates; ++i) window_[meshColumns_].upper[i] = window_[meshColumns_].lower[i] = 0;
  }

  void RowEmit() {
    const int64_t down = rows_.Fraction(rowPhase_);
    const MeshColumn* cell = window_;
    for (unsigned corner = 0, phase = columns_.firstPhase; corner <= columns_.tiles; ++corner) {
      PointEmit(cell, columns_.Fraction(phase), down);
      // The last corner is taken on the right edge of its cell.
      if (++phase == columns_.tilesPerCell && corner + 1 != columns_.tiles) {
        phase = 0;
        ++cell;
      }
    }

    ++rowsDone_;
    if (++rowPhase_ == rows_.tilesPerCell && rowsDone_ < rows_.tiles) {
      rowPhase_ = 0;
      MeshAdvance();
    }
  }

 private:
  enum Coordinate { kX, kY, kZ, kCoordinates };  // z is the depth less 1, in 16.16

  struct Axis {
    int64_t Fraction(uint32_t phase) const {
      return static_cast<int64_t>((uint64_t{phase * step} + 256) >> 9);
    }  // 22 bits

    uint8_t tiles, tilesPerCell, firstPhase;
    uint32_t step;  // 2^31 for a whole cell
  };

  struct MeshColumn {
    int32_t upper[kCoordinates], lower[kCoordinates];
  };

  static uint8_t Byte(uint32_t word, unsigned index) { return static_cast<uint8_t>(word >> 8 * index); }
  static uint32_t Quotient(uint32_t dividend, uint32_t divisor) { return divisor ? dividend / divisor : 0; }
  template <typename T>
  static T Rounded(T value, int shift) {
    return (value + (T{1} << (shift - 1))) >> shift;
  }
  static int32_t Lerp(int32_t from, int32_t to, int32_t fraction, int bits) {
    return from + Rounded((to - from) * fraction, bits);
  }

  unsigned CoordinateCount() const { return flags_ & kHasDepth ? kCoordinates : kZ; }

  void LensRead() {
    for (int32_t& centre : centre_) centre = static_cast<int32_t>(Port::Read());
    const uint32_t word = Port::Read();
    scale_[kX] = Byte(word, 0);
    scale_[kY] = Byte(word, 1);
    radiusShift_ = Byte(word, 2);
    fractionBits_ = Byte(word, 3);
  }

  void TableRead() {
    for (unsigned i = 0; i < kTableEntries; i += 2) {
      const uint32_t word = Port::Read();
      table_[i] = static_cast<int16_t>(word);
      table_[i + 1] = static_cast<int16_t>(word >> 16);
    }
  }

  void MeshRowRead() {
    for (unsigned column = 0; column < meshColumns_; ++column)
      for (unsigned i = 0; i < CoordinateCount(); ++i) window_[column].lower[i] = static_cast<int32_t>(Port::Read());
  }

  void MeshAdvance() {
    for (unsigned column = 0; column < meshColumns_; ++column)
      for (unsigned i = 0; i < CoordinateCount(); ++i) window_[column].upper[i] = window_[column].lower[i];
    MeshRowRead();
  }

  // Bilinear, with eight more fraction bits between the two steps.
  static int32_t Interpolate(const MeshColumn* cell, Coordinate i, int64_t across, int64_t down) {
    const auto onEdge = [&](const MeshColumn& column) -> int64_t {
      const int64_t upper = column.upper[i];
      return static_cast<int32_t>(Rounded((upper << 30) + down * (column.lower[i] - upper) * 256, 22));
    };
    const int64_t left = onEdge(cell[0]);
    return static_cast<int32_t>(Rounded((left << 22) + across * (onEdge(cell[1]) - left), 30));
  }

  void PointEmit(const MeshColumn* cell, int64_t across, int64_t down) const {
    int32_t point[] = {Interpolate(cell, kX, across, down), Interpolate(cell, kY, across, down)};
    if (flags_ & kHasDepth) {
      const int32_t z = Interpolate(cell, kZ, across, down), depth = z + 65536;
      const int32_t shrink = depth ? -(z << 14) / depth : 0;
      for (int32_t& value : point) value += Rounded(value * shrink, 14);
    }
    if (flags_ & kHasDistortion) Distort(point);
    if (flags_ & kHasOffsets) {
      const uint32_t offsets = Port::Read();
      point[kX] += static_cast<int16_t>(offsets);
      point[kY] += static_cast<int16_t>(offsets >> 16);
    }
    for (const int32_t value : point) Port::Write(static_cast<uint32_t>(value));
  }

  // Of mantissa / 65536, for a mantissa from 32768 on, in 1/32768. A cubic Bézier curve through each of four segments
  // gives the estimate for one step of Newton's method.
  static uint32_t InverseRoot(uint32_t mantissa) {
    constexpr int kSegmentBits = 13;
    static constexpr uint16_t kValues[] = {46341, 41449, 37837, 35030, 32768};
    static constexpr uint16_t kThirdsOfSlopes[] = {1931, 1382, 1051, 834, 683};
    const uint32_t k = (mantissa >> kSegmentBits) - 4;
    const auto fraction = static_cast<int32_t>(mantissa % (1u << kSegmentBits));
    int32_t points[] = {kValues[k], kValues[k] - kThirdsOfSlopes[k], kValues[k + 1] + kThirdsOfSlopes[k + 1],
                        kValues[k + 1]};
    for (int count = 3; count > 0; --count)
      for (int i = 0; i < count; ++i) points[i] = Lerp(points[i], points[i + 1], fraction, kSegmentBits);

    const auto estimate = static_cast<uint32_t>(points[0]);
    const uint32_t error = Rounded(estimate * Rounded(estimate * mantissa, 15), 16);
    return Rounded(estimate * (0x1'8000 - error), 16);
  }

  // The table holds the displacement over the radius. One inverse square root gives both the radius and the direction.
  void Distort(int32_t (&point)[2]) const {
    constexpr uint32_t kInverseRootOf2 = 0xB505;
    constexpr int kEntryBits = 12;
    constexpr uint32_t kLastPosition = (kTableEntries - 1) << kEntryBits;
    const int32_t dx = (point[kX] - centre_[kX]) * scale_[kX] >> 3, dy = (point[kY] - centre_[kY]) * scale_[kY] >> 3;
    const auto square = [](int32_t value) { return static_cast<uint32_t>(value) * static_cast<uint32_t>(value); };
    const uint32_t squared = square(dx) + square(dy);
    if (squared == 0) return;

    int exponent = 16 - __builtin_clz(squared);
    uint32_t mantissa =
        exponent > 0 ? static_cast<uint32_t>(Rounded(uint64_t{squared}, exponent)) : squared << -exponent;
    if (mantissa >> 16) {
      ++exponent;
      mantissa >>= 1;
    }
    uint32_t inverse = InverseRoot(mantissa);
    if (exponent & 1) inverse = Rounded(inverse * kInverseRootOf2, 16);

    const uint32_t position = Rounded(inverse * mantissa, radiusShift_ - exponent + (exponent >> 1));
    const int16_t* const entry = &table_[(position < kLastPosition ? position : kLastPosition) >> kEntryBits];
    const int32_t displacement =
        position < kLastPosition ? Lerp(entry[0], entry[1], position % (1u << kEntryBits), kEntryBits) : entry[0];
    const int32_t gain = Rounded(displacement * static_cast<int32_t>(inverse), 15);
    const int shift = fractionBits_ + (exponent >> 1);
    point[kX] += Rounded(gain * dx, shift);
    point[kY] += Rounded(gain * dy, shift);
  }

  static constexpr unsigned kTableEntries = 256;

  uint16_t flags_;
  uint16_t rowsDone_, rowPhase_;
  Axis columns_, rows_;
  int32_t centre_[2];
  uint8_t scale_[2];  // eighths
  uint8_t radiusShift_, fractionBits_;
  int16_t table_[kTableEntries];
  uint32_t meshColumns_;
  MeshColumn window_[kMeshColumnsMax + 1];  // the two mesh rows around the output row
};
