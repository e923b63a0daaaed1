/*
 * Draws rectangles and text straight into an image buffer's memory, which must outlive the canvas.
 * The constructor settles the pixel layout once, and nothing changes it later. Rectangle turns
 * fractions of the image into pixels and fills four bars, while Text paints one square for each
 * dot of a glyph. Both end in Paint, which clips to the image, and then in Plane::Set, which
 * checks the plane's size.
 */
#include "camfirm/service/OverlayCanvas.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/CBuffer.h"

namespace overlay {
namespace {

constexpr int kBorder = 3;
constexpr int kEdgeMargin = 4;  // a rectangle must start further than this from the right and the bottom
constexpr int kUnknownGlyphWidth = 5;

// Entries are in the order Y, U, V. The first also serves for every index outside the table.
constexpr Colour kPalette[] = {
    {0, 0, 0},       {240, 240, 240}, {240, 0, 0},     {240, 0, 240},  {240, 240, 0},  {240, 128, 128}, {67, 111, 178},
    {92, 103, 201},  {104, 99, 213},  {110, 98, 219},  {88, 96, 162},  {123, 81, 178}, {140, 73, 187},  {149, 69, 191},
    {107, 86, 149},  {150, 66, 159},  {171, 56, 164},  {182, 51, 166}, {65, 140, 180}, {88, 145, 204},  {100, 148, 216},
    {106, 149, 222}, {82, 159, 80},   {114, 173, 57},  {129, 181, 46}, {137, 185, 40}, {75, 142, 172},  {103, 149, 193},
    {118, 152, 203}, {125, 154, 208}, {65, 169, 146},  {87, 189, 154}, {99, 198, 159}, {105, 203, 160}, {93, 118, 72},
    {129, 113, 45},  {148, 111, 32},  {157, 110, 25},  {72, 165, 112}, {99, 182, 104}, {112, 191, 100}, {119, 195, 98},
    {25, 128, 128},  {76, 128, 128},  {153, 128, 128}, {203, 128, 128}};

// `dots` must hold width times height characters, because Text indexes it by that product: 21 for
// the 3 by 7 'I'. Glyphs stand on the baseline, so empty rows at the end raise a mark, as in '-'.
struct Glyph {
  char character;
  std::uint8_t width;
  std::uint8_t height;
  const char* dots;  // row by row; '#' is drawn
};

constexpr Glyph kFont[] = {
    {'0', 5, 7, ".###.#...##...##...##...##...#.###."},
    {'1', 5, 7, "..#...##....#....#....#....#...###."},
    {'2', 5, 7, ".###.#...#....#...#...#...#...#####"},
    {'3', 5, 7, "####.....#....#.###.....#....#####."},
    {'4', 5, 7, "...#...##..#.#.#..#.#####...#....#."},
    {'5', 5, 7, "######....####.....#....##...#.###."},
    {'6', 5, 7, ".###.#....#....####.#...##...#.###."},
    {'7', 5, 7, "#####....#...#...#....#....#....#.."},
    {'8', 5, 7, ".###.#...##...#.###.#...##...#.###."},
    {'9', 5, 7, ".###.#...##...#.####....#....#.###."},
    {'A', 5, 7, ".###.#...##...#######...##...##...#"},
    {'B', 5, 7, "####.#...##...#####.#...##...#####."},
    {'C', 5, 7, ".#####....#....#....#....#.....####"},
    {'D', 5, 7, "####.#...##...##...##...##...#####."},
    {'E', 5, 7, "######....#....####.#....#....#####"},
    {'F', 5, 7, "######....#....####.#....#....#...."},
    {'G', 5, 7, ".#####....#....#..###...##...#.###."},
    {'H', 5, 7, "#...##...##...#######...##...##...#"},
    {'I', 3, 7, "###.#..#..#..#..#.###"},
    {'J', 5, 7, "....#....#....#....#....##...#.###."},
    {'K', 5, 7, "#...##..#.#.#..##...#.#..#..#.#...#"},
    {'L', 5, 7, "#....#....#....#....#....#....#####"},
    {'M', 5, 7, "#...###.###.#.##...##...##...##...#"},
    {'N', 5, 7, "#...##...###..##.#.##..###...##...#"},
    {'O', 5, 7, ".###.#...##...##...##...##...#.###."},
    {'P', 5, 7, "####.#...##...#####.#....#....#...."},
    {'Q', 5, 7, ".###.#...##...##...##.#.##..#..##.#"},
    {'R', 5, 7, "####.#...##...#####.#..#.#...##...#"},
    {'S', 5, 7, ".#####....#.....###.....#....#####."},
    {'T', 5, 7, "#####..#....#....#....#....#....#.."},
    {'U', 5, 7, "#...##...##...##...##...##...#.###."},
    {'V', 5, 7, "#...##...##...##...#.#.#..#.#...#.."},
    {'W', 5, 7, "#...##...##...##...##.#.###.###...#"},
    {'X', 5, 7, "#...##...#.#.#...#...#.#.#...##...#"},
    {'Y', 5, 7, "#...##...#.#.#...#....#....#....#.."},
    {'Z', 5, 7, "#####....#...#...#...#...#....#####"},
    {'x', 5, 5, "#...#.#.#...#...#.#.#...#"},
    {' ', 5, 0, ""},
    {'-', 4, 3, "####........"},
    {'+', 5, 5, "..#....#..#####..#....#.."},
    {'*', 5, 5, "#.#.#.###.#####.###.#.#.#"},
    {'=', 4, 3, "####....####"},
    {'_', 5, 1, "#####"},
    {'#', 5, 5, ".#.#.#####.#.#.#####.#.#."},
    {'.', 2, 2, "####"},
    {':', 2, 5, "####..####"},
    {',', 2, 3, "##.##."},
    {'/', 5, 5, "....#...#...#...#...#...."},
    {'%', 5, 7, "##...##..#...#...#...#...#..##...##"},
    {'!', 3, 7, ".#..#..#..#..#.....#."},
    {'\'', 2, 7, ".#.##........."},
    {'"', 3, 7, "#.##.#..............."},
    {'[', 3, 7, "####..#..#..#..#..###"},
    {']', 3, 7, "###..#..#..#..#..####"},
    {'{', 3, 7, ".##.#..#.#...#..#..##"},
    {'}', 3, 7, "##..#..#...#.#..#.##."},
    {'(', 3, 7, "..#.#.#..#..#...#...#"},
    {')', 3, 7, "#...#...#..#..#.#.#.."},
    {'?', 4, 7, ".##.#..#...#..#..#.......#.."},
    {'>', 4, 7, "#....#....#....#..#..#..#..."},
    {'<', 4, 7, "...#..#..#..#....#....#....#"},
};

// The lower-case x has a glyph of its own, for sizes.
Glyph GlyphOf(char character) {
  if (character >= 'a' && character <= 'z' && character != 'x') character = static_cast<char>(character - 'a' + 'A');
  const Glyph* glyph = std::ranges::find(kFont, character, &Glyph::character);
  // With a height of 0 nothing is drawn, but the width still moves the text on, so an unknown
  // character leaves a gap.
  return glyph != std::end(kFont) ? *glyph : Glyph{character, kUnknownGlyphWidth, 0, ""};
}

// The result fits an int but is returned in 64 bits, so callers can add offsets and extents
// without overflow.
std::int64_t Pixels(float fraction, int full) { return Saturate<int>(std::floor(fraction * static_cast<float>(full))); }

}  // namespace

Colour PaletteColour(std::int32_t index) { return kPalette[index >= 0 && index < std::ssize(kPalette) ? index : 0]; }

// Red, green and blue are triangles with flat tops, converted with the limited-range matrix of BT.601.
Colour HeatColour(std::uint8_t value) {
  // Each colour is full up to 32 steps from its peak and gone at 96. A value of 128 gives green 4
  // * 96, clamped to 255, and red and blue 4 * (96 - 64) = 128 each.
  const auto triangle = [value](int peak) { return Clamp(4 * (96 - std::abs(value - peak)), 0, 255); };
  const int r = triangle(192);
  const int g = triangle(128);
  const int b = triangle(64);
  // Adding 128 before the shift rounds to nearest. Red 128, green 255 and blue 128 give a luma of
  // (44671 >> 8) + 16 = 190.
  return {static_cast<std::uint8_t>(((66 * r + 129 * g + 25 * b + 128) >> 8) + 16),
          static_cast<std::uint8_t>(((-38 * r - 74 * g + 112 * b + 128) >> 8) + 128),
          static_cast<std::uint8_t>(((112 * r - 94 * g - 18 * b + 128) >> 8) + 128)};
}

// A missing second plane gets size 0, which makes Set drop every write to it. One plane counts as
// packed only if its stride has room for two bytes per pixel: at width 640, a stride of 1280 is
// packed, while 640 is drawn as luma alone. `packed_` is computed from both planes, so it must
// stay declared after them.
Canvas::Canvas(const CBuffer& buffer, int width, int height)
    : width_(width),
      height_(height),
      luma_{reinterpret_cast<std::uint8_t*>(buffer.address[0]), buffer.size[0], buffer.stride[0]},
      chroma_{reinterpret_cast<std::uint8_t*>(buffer.address[1]),
              buffer.planes > 1 && buffer.address[1] ? buffer.size[1] : 0,
              buffer.stride[1] ? buffer.stride[1] : buffer.stride[0]},
      packed_(!HasChromaPlane() && luma_.stride >= 2 * std::int64_t{width}) {}

// Only the upper end is checked here. Paint never passes a negative row or column.
void Canvas::Plane::Set(std::int64_t row, std::int64_t offset, std::uint8_t value) const {
  const std::int64_t at = row * stride + offset;
  if (at < size) bytes[at] = value;
}

void Canvas::Paint(std::int64_t left, std::int64_t top, std::int64_t width, std::int64_t height, Colour colour,
                   bool withChroma) const {
  const std::int64_t right = std::min<std::int64_t>(left + width, width_);
  const std::int64_t bottom = std::min<std::int64_t>(top + height, height_);
  for (std::int64_t row = std::max<std::int64_t>(top, 0); row < bottom; ++row) {
    for (std::int64_t column = std::max<std::int64_t>(left, 0); column < right; ++column) {
      // Two neighbouring columns share one U and one V. In packed order, column 5 is in pair 2,
      // with its luma at byte 10, U at 9 and V at 11.
      const std::int64_t pair = column / 2;
      luma_.Set(row, packed_ ? 2 * column : column, colour.y);
      if (!withChroma) continue;
      if (packed_) {
        luma_.Set(row, 4 * pair + 1, colour.u);
        luma_.Set(row, 4 * pair + 3, colour.v);
      } else {
        // Chroma has half the rows too: row 7, column 5 writes bytes 4 and 5 of chroma row 3. The
        // colour thus applies to a whole block of 2 by 2 pixels, even if only one of them is
        // painted.
        chroma_.Set(row / 2, 2 * pair, colour.u);
        chroma_.Set(row / 2, 2 * pair + 1, colour.v);
      }
    }
  }
}

void Canvas::Rectangle(const sFloatRect& rect, Colour colour, int columnOffset, int rowOffset) const {
  const auto isOrigin = [](float value) { return value >= 0 && value < 1; };
  const auto isExtent = [](float value) { return value > 0 && value < 1; };
  // A NaN fails these comparisons as well, so it is rejected before any conversion to pixels.
  if (!isOrigin(rect.x) || !isOrigin(rect.y) || !isExtent(rect.width) || !isExtent(rect.height)) return;
  const std::int64_t top = Pixels(rect.y, height_) + rowOffset;
  const std::int64_t column = Pixels(rect.x, width_) + columnOffset;
  if (top >= height_ - kEdgeMargin || column >= width_ - kEdgeMargin) return;

  // At the limit, two rows of the bottom bar fit in the image and Paint clips the third.
  const std::int64_t bottom = std::min<std::int64_t>(top + Pixels(rect.height, height_), height_ - 2);
  // Both sides start on even columns, where a chroma pair begins. In an image 640 wide, column 101
  // with an extent of 160 gives left 100 and right 260.
  const std::int64_t left = column & ~1;
  const std::int64_t right = std::min<std::int64_t>(column + Pixels(rect.width, width_), width_ - 2) & ~1;
  // The extra border width carries the horizontal bars across the right side, which closes the
  // corners.
  for (const std::int64_t row : {top, bottom}) Fill(left, row, right - left + kBorder, kBorder, colour);
  for (const std::int64_t side : {left, right}) Fill(side, top, kBorder, bottom - top, colour);
}

// In a packed image only the luma of the text is written, so the chroma beneath it stays.
void Canvas::Text(const char* text, std::int64_t column, std::int64_t baseline, int scale, Colour colour) const {
  for (; *text; ++text) {
    const Glyph glyph = GlyphOf(*text);
    // A glyph that would reach the right edge ends the whole text, so none is cut in half.
    if (column + glyph.width * scale >= width_) return;
    // The baseline is the glyph's lowest row: at scale 2, a height of 7 and a baseline of 20 fill
    // rows 7 to 20.
    const std::int64_t top = baseline + 1 - glyph.height * scale;
    for (int dot = 0; dot < glyph.width * glyph.height; ++dot)
      if (glyph.dots[dot] == '#')
        Paint(column + dot % glyph.width * scale, top + dot / glyph.width * scale, scale, scale, colour,
              HasChromaPlane());
    // One empty dot column separates the characters, so a glyph 5 wide advances 12 pixels at scale
    // 2.
    column += (glyph.width + 1) * scale;
  }
}

}  // namespace overlay
