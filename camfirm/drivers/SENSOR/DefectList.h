#pragma once

#include <span>

#include "camfirm/drivers/NVMParser/NvmBytes.h"
#include "camfirm/drivers/SENSOR/ModeGeometry.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"

namespace SensorFamily {

// Reads fields of up to 32 bits, high bit first. Beyond the end of the image they are zero.
class BitCursor {
 public:
  explicit BitCursor(Nvm::Bytes bytes, std::size_t skippedBits = 0) : bytes_(bytes), position_(skippedBits) {}

  std::uint32_t Take(int bits);
  void AlignToByte() { position_ = (position_ + 7) / 8 * 8; }

 private:
  Nvm::Bytes bytes_;
  std::size_t position_;
};

// The second pixel of a pair. Directions 0 to 3 are right, down and right, down, and down and left.
constexpr PixelPosition PairPartner(PixelPosition first, std::uint32_t direction, int distance) {
  constexpr PixelPosition kDirections[] = {{1, 0}, {1, 1}, {0, 1}, {-1, 1}};
  const PixelPosition step = kDirections[direction % 4];
  return {first.column + distance * step.column, first.row + distance * step.row};
}

// The defective pixels that a module's memory lists, and the tables made of them for one mode at a time.
class DefectList {
 public:
  static constexpr std::size_t kMaxPixels = 500;

  // The defect corrector's table has only 11 bits for the row. Most sensors need a marker where the rows wrap.
  enum RowMarker { kWithMarker, kWithoutMarker };

  DefectList() = default;
  DefectList(const DefectList&) = delete;
  DefectList& operator=(const DefectList&) = delete;
  ~DefectList() { delete storage_; }

  // Empties the list. `origin` is subtracted from all positions that are added.
  void Begin(PixelPosition origin, std::size_t capacity = kMaxPixels);
  // Drops a pixel that lies before the origin, is listed already, or finds the list full.
  void Add(PixelPosition stored);
  void BlockAdd(PixelPosition first, PixelPosition size);
  // A directory is the counts of ten categories, and then their entries.
  void DirectoryAdd(Nvm::Bytes directory);
  // A list of isolated defects has room for six entries, whatever its count says.
  void HermitsAdd(std::uint32_t count, Nvm::Bytes list);

  // Makes the defect corrector's table if `info` is given, and the host's records if `records` is. The table stays
  // valid until the next is made. Returns the number of the table's entries, else that of the records; with neither it
  // counts twice the pixels that binning joins.
  std::uint32_t TableMake(const ModeGeometry& geometry, sCImageSensorStaticDefecTableInfo* info,
                          sCIspStaticDPCData* records, RowMarker marker = kWithMarker) const;

 private:
  // A position is kept as one number that sorts by row and then by column.
  struct Storage : ffwAllocated {
    static constexpr std::size_t kAlignment = 64;

    std::uint32_t pixels[kMaxPixels];
    std::uint32_t inMode[kMaxPixels];
    std::uint32_t table[kMaxPixels + 1 + kAlignment / sizeof(std::uint32_t)];
  };

  void EntryAdd(std::uint32_t entry, PixelPosition size);
  std::span<std::uint32_t> PixelsInMode(const ModeGeometry& geometry) const;
  sCImageSensorStaticDefecTableInfo TableWrite(std::span<const std::uint32_t> pixels, RowMarker marker) const;

  Storage* storage_ = nullptr;  // null until the first pixel is added
  std::size_t count_ = 0, capacity_ = 0;
  PixelPosition origin_;
};

}  // namespace SensorFamily
