#pragma once

#include <cstdint>
#include <span>

class CNVMParserBase;

namespace SensorFamily {

// The nodes at which a module's lens shading was measured, as fractions of the picture's width and height. A table has
// four colour planes of one byte for each node, row by row.
struct ShadingGrid {
  static constexpr std::size_t kPlanes = 4;

  constexpr std::size_t Bytes() const { return kPlanes * x.size() * y.size(); }
  void InfoGet(std::uint8_t* columns, std::uint8_t* rows, std::uint16_t* bytes) const;
  void PositionsGet(float* xPositions, float* yPositions) const;  // only if both are given

  // Returns whether the module has a sound table on this grid. One of another size is not copied.
  bool TableGet(const CNVMParserBase& parser, std::uint8_t* table) const;

  // The chart does not reach the corners. The first moves the three outermost nodes of each away from their inner
  // neighbour by half their difference again, and the second replaces five of them by linear extrapolation.
  void CornersStretch(std::uint8_t* table) const;
  void CornersExtrapolate(std::uint8_t* table) const;

  std::span<const float> x, y;
};

extern const ShadingGrid kGrid15x11, kGrid17x13, kGrid19x15;

}  // namespace SensorFamily
