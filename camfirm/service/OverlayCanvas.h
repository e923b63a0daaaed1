#pragma once

#include <cstdint>

#include "camfirm/common/misc/Rectangles.h"

class CBuffer;

// Drawing of debug overlays into 8-bit YUV images.
namespace overlay {

struct Colour {
  std::uint8_t y, u, v;
};

// Returns the palette's first colour for an index that it lacks.
Colour PaletteColour(std::int32_t index);
// A heat map from blue through green to red.
Colour HeatColour(std::uint8_t value);

// An image with two planes (4:2:0), or with one plane in the packed order Y, U, Y, V. Whatever falls outside the image
// or the buffer's planes is not drawn.
class Canvas {
 public:
  Canvas(const CBuffer& buffer, int width, int height);

  bool HasChromaPlane() const { return chroma_.size != 0; }
  void Fill(std::int64_t left, std::int64_t top, std::int64_t width, std::int64_t height, Colour colour) const {
    Paint(left, top, width, height, colour, true);
  }
  // Draws a border three pixels wide. The offsets are pixels. A rectangle that is empty, as large as the image or
  // starts outside it is not drawn.
  void Rectangle(const sFloatRect& rect, Colour colour, int columnOffset, int rowOffset) const;
  // Writes in capitals, with each dot of the font as a square of `scale` pixels, until the right edge.
  void Text(const char* text, std::int64_t column, std::int64_t baseline, int scale, Colour colour) const;

 private:
  struct Plane {
    void Set(std::int64_t row, std::int64_t offset, std::uint8_t value) const;

    std::uint8_t* bytes;
    std::uint32_t size;
    std::uint32_t stride;
  };

  void Paint(std::int64_t left, std::int64_t top, std::int64_t width, std::int64_t height, Colour colour,
             bool withChroma) const;

  const int width_;
  const int height_;
  const Plane luma_;
  const Plane chroma_;
  const bool packed_;
};

}  // namespace overlay
