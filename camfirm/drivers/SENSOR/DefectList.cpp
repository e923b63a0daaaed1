/*
 * Collects the defective pixels from a module's memory and turns them into a table or records for
 * one mode. Begin has to come first, since the capacity is zero until then. The decoders cut
 * packed entries into positions and pass them to Add, which keeps each position once. TableMake
 * maps that list into the mode, sorts it and writes the results. The mapped pixels and the table
 * share one storage block, so the next call overwrites them.
 */
#include "camfirm/drivers/SENSOR/DefectList.h"

#include <utility>

#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/ffw/Rounding.h"

namespace SensorFamily {
namespace {

constexpr int kColumnBits = 13;
// Row 2 and column 5 give 2 * 8192 + 5 = 16389. The column must be below 8192, or it would spill
// into the row.
constexpr std::uint32_t Key(PixelPosition pixel) { return pixel.row << kColumnBits | pixel.column; }
constexpr PixelPosition PositionOf(std::uint32_t key) {
  return {static_cast<int>(key % (1 << kColumnBits)), static_cast<int>(key >> kColumnBits)};
}

// An entry of a module's memory has the row in its lowest 12 bits and the column in the next 13. Some have more.
constexpr int kEntryRowBits = 12, kEntryBits = kEntryRowBits + kColumnBits;
constexpr PixelPosition kOnePixel = {1, 1};

constexpr struct Category {
  int countBits = 8;
  int entryBits = kEntryBits;
  PixelPosition size = kOnePixel;
} kCategories[] = {
    {.size = {.column = 2, .row = 4}},
    {.entryBits = 27},
    {.entryBits = 27},
    {.entryBits = 26},
    {},
    {.countBits = 16},
    {},
    {},
    {},
    {},
};
// Nine counts of 8 bits and one of 16 make 88 bits.
constexpr std::size_t kCountBytes = 11;

// Binning joins two pairs of pixels, and keeps each pixel's colour.
constexpr int Binned(int position, bool binned) { return binned ? (position >> 1 & ~1) | (position & 1) : position; }

}  // namespace

std::uint32_t BitCursor::Take(int bits) {
  std::uint32_t value = 0;
  // Position 10 is in byte 1, shifted right by 7 - 2 = 5.
  for (; bits > 0; --bits, ++position_) value = value << 1 | (bytes_[position_ / 8] >> (7 - position_ % 8) & 1);
  return value;
}

void DefectList::Begin(PixelPosition origin, std::size_t capacity) {
  origin_ = origin;
  capacity_ = std::min(capacity, kMaxPixels);
  count_ = 0;
}

void DefectList::Add(PixelPosition stored) {
  const PixelPosition pixel = {stored.column - origin_.column, stored.row - origin_.row};
  // A column of 8192 or more would change the row in the key, so it is dropped too.
  if (pixel.column < 0 || pixel.column >> kColumnBits || pixel.row < 0 || count_ == capacity_) return;
  if (!storage_) storage_ = new Storage;
  // Without storage the count stays zero, so TableMake returns before it uses the null pointer.
  if (!storage_) return;
  std::uint32_t* const end = storage_->pixels + count_;
  if (std::find(storage_->pixels, end, Key(pixel)) != end) return;
  *end = Key(pixel);
  ++count_;
}

void DefectList::EntryAdd(std::uint32_t entry, PixelPosition size) {
  // 0x5003 is row 3, column 5. The remainder drops the extra high bits of the 26-bit and 27-bit
  // entries.
  const int firstRow = entry % (1 << kEntryRowBits), firstColumn = (entry >> kEntryRowBits) % (1 << kColumnBits);
  BlockAdd({firstColumn, firstRow}, size);
}

void DefectList::BlockAdd(PixelPosition first, PixelPosition size) {
  for (int row = 0; row < size.row; ++row) {
    for (int column = 0; column < size.column; ++column) Add({first.column + column, first.row + row});
  }
}

void DefectList::DirectoryAdd(Nvm::Bytes directory) {
  const Nvm::Bytes stream = directory.From(kCountBytes);
  BitCursor counts(directory), entries(stream);
  for (const Category& category : kCategories) {
    // Limits a damaged count to what the stream could hold: 100 bytes have room for 800 / 25 = 32
    // entries.
    const std::size_t count = std::min<std::size_t>(counts.Take(category.countBits), stream.Size() * 8 / kEntryBits);
    for (std::size_t i = 0; i < count; ++i) EntryAdd(entries.Take(category.entryBits), category.size);
    // Three entries of 25 bits end at bit 75, and the next category begins at bit 80.
    entries.AlignToByte();
  }
}

void DefectList::HermitsAdd(std::uint32_t count, Nvm::Bytes list) {
  constexpr std::uint32_t kMaxHermits = 6, kUnusedBits = 2;
  BitCursor entries(list, kUnusedBits);
  for (std::uint32_t i = 0; i < std::min(count, kMaxHermits); ++i) EntryAdd(entries.Take(kEntryBits), kOnePixel);
}

std::span<std::uint32_t> DefectList::PixelsInMode(const ModeGeometry& geometry) const {
  const auto& [start, mode, crop] = geometry;
  std::size_t count = 0;
  for (const std::uint32_t key : std::span(storage_->pixels, count_)) {
    const int column = PositionOf(key).column - start.column, row = PositionOf(key).row - start.row;
    if (column < 0 || row < 0) continue;
    // With binning, columns 4 and 6 both become 2, so a position can occur twice here. The crop is
    // counted in output pixels, hence subtracted after binning.
    const PixelPosition pixel = {Binned(column, mode.binH) - crop.column, Binned(row, mode.binV) - crop.row};
    if (pixel.column >= 0 && pixel.column < mode.outputWidth && pixel.row >= 0 && pixel.row < mode.outputHeight)
      storage_->inMode[count++] = Key(pixel);
  }
  return {storage_->inMode, count};
}

sCImageSensorStaticDefecTableInfo DefectList::TableWrite(std::span<const std::uint32_t> pixels,
                                                         RowMarker marker) const {
  constexpr std::uint32_t kEntryMask = 0xFF'FFFF, kMarker = kEntryMask;
  // The storage has 16 spare words for this rounding, and one more for the marker.
  auto* table =
      reinterpret_cast<std::uint32_t*>(RoundUp(reinterpret_cast<std::uintptr_t>(storage_->table), Storage::kAlignment));
  std::uint32_t count = 0;
  bool markerDue = marker == kWithMarker;
  for (const std::uint32_t key : pixels) {
    // The keys must be in rising order, so that one marker divides the rows below 2048 from the
    // rest. Row 2050 is then stored as row 2.
    if (key > kEntryMask && std::exchange(markerDue, false)) table[count++] = kMarker;
    table[count++] = key & kEntryMask;
  }
  // Entries still in the data cache would be missed by hardware that reads the table from memory.
  if (count != 0) WriteBackDataCacheRange(table, count * sizeof *table);
  return {table, count * sizeof *table, count};
}

std::uint32_t DefectList::TableMake(const ModeGeometry& geometry, sCImageSensorStaticDefecTableInfo* info,
                                    sCIspStaticDPCData* records, RowMarker marker) const {
  // Cleared before the early return, so an empty list does not leave an old table in the caller's
  // hands.
  if (info) *info = {};
  if (count_ == 0) return 0;
  std::span<std::uint32_t> pixels = PixelsInMode(geometry);
  if (info || records) {
    // Sorts in place, which std::unique needs to find equal keys side by side and TableWrite needs
    // for its marker.
    std::make_heap(pixels.begin(), pixels.end());
    std::sort_heap(pixels.begin(), pixels.end());
    pixels = {pixels.begin(), std::unique(pixels.begin(), pixels.end())};
  }
  for (std::size_t i = 0; records && i < pixels.size(); ++i) {
    const PixelPosition pixel = PositionOf(pixels[i]);
    records[i] = {static_cast<std::uint16_t>(pixel.column), static_cast<std::uint16_t>(pixel.row), 0, {255, 255}};
  }
  if (info) *info = TableWrite(pixels, marker);
  // The table's count includes the marker, so it can be one more than the number of pixels.
  return info ? info->count : static_cast<std::uint32_t>(pixels.size());
}

}  // namespace SensorFamily
