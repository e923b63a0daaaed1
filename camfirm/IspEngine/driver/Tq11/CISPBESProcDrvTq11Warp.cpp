// The command streams of the warp co-processor: a header, perhaps a distortion table, and the input positions of the
// output's corners, between which the co-processor interpolates. A stream that cannot be written has the length 0.
#include <algorithm>
#include <cstring>

#include "camfirm/IspEngine/driver/GdcTypes.h"
#include "camfirm/IspEngine/driver/Tq11/CISPBESProcDrvTq11.h"
#include "camfirm/IspEngine/driver/Tq11/WarpTiles.h"
#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {

constexpr char kLogSource[] = "IspEngine/driver/Tq11/CISPBESProcDrvTq11";

// The two kinds differ in their points: a flat stream has two words for each, x and y, and a
// perspective stream adds the divisor as a third.
constexpr std::uint16_t kFlatGdcStream = 6, kPerspectiveGdcStream = 7;
// These stand in for header fields that are 0. GetM3GDCParamters also sets a scale of 8, and
// reaches 12 fractional bits when the largest displacement needs 7 integer bits.
constexpr std::uint8_t kDefaultScale = 8, kDefaultFracBits = 12;
constexpr std::uint32_t kPointWords = 3;

// The test modes replace the perspective divisor by one that changes with every stream.
enum OverrideMode : std::uint32_t { kOverrideZoomIn = 1, kOverrideZoomOut = 2 };
// Shared by all instances, so streams of different drivers advance the same cycle.
constinit std::uint32_t overrideCounter = 0;

struct StreamHeader {
  std::uint16_t flags;
  std::uint8_t columns;  // tiles of the picture
  std::uint8_t rows;
  std::uint8_t cellColumns;  // tiles between two points
  std::uint8_t cellRows;
  std::uint8_t columnPhase = 0;
  std::uint8_t rowPhase = 0;
};
// The header is copied byte for byte into the stream, so its size and field order are part of the
// format.
static_assert(sizeof(StreamHeader) == 8);
constexpr std::uint32_t kHeaderWords = sizeof(StreamHeader) / 4;
// The copy stops before secondPassCentreX, which therefore never reaches the co-processor. Fields
// added to the sent part change the stream's layout.
constexpr std::size_t kGdcHeaderBytes = offsetof(GDCHeader, secondPassCentreX);
// The fixed part in front of the points: stream header, sent part of the correction header, and
// table.
constexpr std::uint32_t kGdcWords = kHeaderWords + (kGdcHeaderBytes + sizeof(GDCTable)) / 4;

// Appends to the caller's buffer, with the caller's word count as the write position. The count is
// zeroed at once, so returning early reports an empty stream. Put does not check the capacity: ask
// Holds for the complete length first.
class Stream {
 public:
  Stream(std::int32_t* buffer, std::uint32_t capacity, std::uint32_t* words)
      : buffer_(buffer), capacity_(capacity), words_(words) {
    *words = 0;
  }

  bool Holds(std::uint32_t words) const { return words <= capacity_; }
  void Put(const void* data, std::size_t bytes) {
    // `bytes` must be a multiple of four, since the position advances in whole words.
    std::memcpy(buffer_ + *words_, data, bytes);
    *words_ += bytes / 4;
  }
  void Put(std::int32_t word) { Put(&word, sizeof word); }
  void Put(const StreamHeader& header) { Put(&header, sizeof header); }
  void Put(const GDCHeader& header, const std::int16_t* table) {
    Put(&header, kGdcHeaderBytes);
    Put(table, sizeof(GDCTable));
  }
  // Writes the finished words out of the cache, because the co-processor reads them from memory.
  // It must come after the last Put.
  void Finish() const { ffwCacheFlush(buffer_, 4 * *words_); }

 private:
  std::int32_t* const buffer_;
  const std::uint32_t capacity_;
  std::uint32_t* const words_;
};

// One cell covers the whole picture, so four corner points are enough. Tile counts are stored in
// bytes, which limits a picture to 255 tiles each way.
StreamHeader SingleCell(std::uint16_t flags, std::uint32_t width, std::uint32_t height) {
  const std::uint8_t columns = WarpTiles(width), rows = WarpTiles(height);
  return {flags, columns, rows, columns, rows};
}

// One cell for each strip, as wide as the picture. Strips lower than a tile give cellRows 0, which
// the callers refuse.
StreamHeader StripCells(std::uint16_t flags, const sBESProcWarpStrips& strips) {
  const std::uint8_t columns = WarpTiles(strips.output.width);
  return {flags, columns, static_cast<std::uint8_t>(strips.rows * strips.count / kWarpTileSize), columns,
          static_cast<std::uint8_t>(strips.rows / kWarpTileSize)};
}

// Neighbouring cells share an edge, and each edge has two points. Four strips of two tiles each
// have rows 8 and cellRows 2, so 4 cells, 5 edges and 10 points.
std::uint32_t PointCount(const StreamHeader& header) {
  const std::uint32_t cells = Quotient<std::uint32_t>(header.rows, header.cellRows);
  return cells ? 2 * (cells + 1) : 0;
}

// Changes the caller's header, even if the stream then turns out not to fit. radiusShift has no
// default and must be set by the caller.
void DefaultsFill(GDCHeader& header) {
  if (!header.scaleX) header.scaleX = kDefaultScale;
  if (!header.scaleY) header.scaleY = kDefaultScale;
  if (!header.fracBits) header.fracBits = kDefaultFracBits;
}

// 0 leaves the matrices' own divisors in force.
float OverrideNext(std::uint32_t mode, const sBESProcWarpStrips& strips) {
  if (mode != kOverrideZoomIn && mode != kOverrideZoomOut) return 0;
  // The counter runs through 0 to 3, giving the divisors 1, 1.25, 1.5 and 1.75 for zooming in, and
  // 0.2, 0.275, 0.35 and 0.425 for zooming out.
  overrideCounter = (overrideCounter + 1) % 4;
  if (mode == kOverrideZoomIn) return overrideCounter * 0.25f + 1;
  // A divisor of 0.2 spreads the input positions by a factor of five, so the input must be more
  // than five times the output in both directions.
  const bool hasRoom =
      Quotient(strips.input.width, strips.output.width) > 5 && Quotient(strips.input.height, strips.output.height) > 5;
  return hasRoom ? overrideCounter * 0.3f * 0.25f + 0.2f : 0;
}

// The two ends of each strip's upper edge, and of the last strip's lower edge.
void StripPointsPut(Stream& stream, const StreamHeader& header, const sBESProcWarpStrips& strips, float divisor) {
  const std::uint32_t edges = PointCount(header) / 2;
  for (std::uint32_t edge = 0; edge < edges; ++edge) {
    // The last edge has no strip of its own and uses the last one's matrix: with 5 edges, edge 4
    // takes matrix 3 at y = 4 * rows. The bound count - 1 keeps the index inside the matrices if
    // rounding to tiles yields more cells than strips. Any non-zero point count means at least two
    // edges, so edges - 2 cannot wrap.
    const float* m = strips.matrices[std::min({edge, edges - 2, strips.count - 1})];
    const float y = edge * strips.rows;
    // The right end is that of the last tile, not of the picture, because the header counts whole
    // tiles.
    for (const float x : {0.0f, static_cast<float>(WarpTiles(strips.output.width) * kWarpTileSize)}) {
      stream.Put(FloatToFixed<4>(m[0] * x + m[1] * y + m[2]));
      stream.Put(FloatToFixed<4>(m[3] * x + m[4] * y + m[5]));
      // The positions above are stored undivided, and the divisor less one, so a matrix without
      // perspective stores 0.
      stream.Put(FloatToFixed<16>((divisor != 0 ? divisor : m[6] * x + m[7] * y + m[8]) - 1));
    }
  }
}

// With a single pass the requested pass is ignored. An invalid count or pass is logged and yields
// an empty pass.
sGdcMetaInfo::Pass PassOf(const sGdcMetaInfo& geometry, eGdcPassId pass) {
  if (geometry.numPass == 1) return geometry.WholeRegion();
  if (geometry.numPass != 2)
    FFW_ERROR("Invalid numPass: %d, not initialized", geometry.numPass);
  else if (pass > GDC_PASS_1)
    FFW_ERROR("Invalid passId: %d", pass);
  else
    return geometry.pass[pass];
  return {};
}

}  // namespace

void CISPBESProcDrvTq11::SetGDCM3Buffer(std::int32_t* buffer, std::uint32_t capacity, std::uint32_t* words, int centreX,
                                        int centreY, std::uint8_t radiusShift, const std::int16_t* table, sBTRect crop,
                                        std::uint32_t width, std::uint32_t height) {
  Stream stream(buffer, capacity, words);
  // Four points of two words, as the flat stream has no divisors.
  if (!stream.Holds(kGdcWords + 4 * 2)) return;
  stream.Put(SingleCell(kFlatGdcStream, width, height));
  // The centre is copied unchanged, so it has to be in sixteenths of an input pixel, as
  // GetM3GDCParamters stores it. `table` must hold a whole GDCTable.
  stream.Put({centreX, centreY, kDefaultScale, kDefaultScale, radiusShift, kDefaultFracBits}, table);
  // Points go row by row, left before right, the same order as in the strip streams.
  for (const double y : {0.0, WarpTiledSpan(crop.height, height)}) {
    for (const double x : {0.0, WarpTiledSpan(crop.width, width)}) {
      stream.Put(FloatToFixed<4, std::uint32_t>(crop.x + x));
      stream.Put(FloatToFixed<4, std::uint32_t>(crop.y + y));
    }
  }
  stream.Finish();
}

void CISPBESProcDrvTq11::SetGDCCpuBuffer(GDCHeader* header, const GDCTable* table, const sGdcMetaInfo* geometry,
                                         std::int32_t* buffer, std::uint32_t capacity, std::uint32_t* words,
                                         eGdcPassId pass) {
  Stream stream(buffer, capacity, words);
  DefaultsFill(*header);
  if (!stream.Holds(kGdcWords + 4 * kPointWords)) return;
  const sGdcMetaInfo::Pass part = PassOf(*geometry, pass);
  stream.Put(SingleCell(kPerspectiveGdcStream, part.outW, part.outH));
  // The header's centreX is sent for whichever pass is chosen; secondPassCentreX is not consulted.
  stream.Put(*header, table->displacement);
  for (const double y : {0.0, WarpTiledSpan(part.h, part.outH)}) {
    for (const double x : {0.0, WarpTiledSpan(part.w, part.outW)}) {
      stream.Put(FloatToFixed<4>(part.x + x));
      stream.Put(FloatToFixed<4>(part.y + y));
      // A divisor of one, stored less one.
      stream.Put(0);
    }
  }
  stream.Finish();
}

void CISPBESProcDrvTq11::SetWarperM3DmaBuffer(const sBESProcWarpStrips& strips, std::int32_t* buffer,
                                              std::uint32_t capacity, std::uint32_t* words) {
  Stream stream(buffer, capacity, words);
  // Unlike the variant with distortion correction, this one takes the flags and tile phases from
  // the caller.
  StreamHeader cells = StripCells(strips.streamFlags, strips);
  cells.columnPhase = strips.columnPhase;
  cells.rowPhase = strips.rowPhase;
  if (cells.cellRows == 0 || !stream.Holds(kHeaderWords + kPointWords * PointCount(cells))) return;
  stream.Put(cells);
  // Reached only once the stream is known to fit, so a refused stream does not advance the test
  // cycle.
  StripPointsPut(stream, cells, strips, OverrideNext(warpOverrideMode_, strips));
  stream.Finish();
}

void CISPBESProcDrvTq11::SetWarperGDCM3DmaBuffer(const sBESProcWarpStrips& strips, GDCHeader* header,
                                                 const GDCTable* table, std::int32_t* buffer, std::uint32_t capacity,
                                                 std::uint32_t* words) {
  Stream stream(buffer, capacity, words);
  DefaultsFill(*header);
  // The kind is fixed because the strips' points carry divisors; the caller's flags and phases are
  // not used, and the phases stay 0.
  const StreamHeader cells = StripCells(kPerspectiveGdcStream, strips);
  if (PointCount(cells) == 0 || !stream.Holds(kGdcWords + kPointWords * PointCount(cells))) return;
  stream.Put(cells);
  stream.Put(*header, table->displacement);
  StripPointsPut(stream, cells, strips, OverrideNext(warpOverrideMode_, strips));
  stream.Finish();
}
