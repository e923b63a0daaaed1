#include "camfirm/IspEngine/driver/Tq11/CISPVisionDetKeyDrvTq11.h"

#include <algorithm>

#include "camfirm/IspEngine/driver/Tq11/BlockTables.h"
#include "camfirm/bases/KeypointRecords.h"

namespace {

constexpr std::uint32_t kControl = 0, kSourceSize = 8, kRegionStart = 20, kCellSize = 24, kThresholds = 28,
                        kOutShift = 236, kOutMax = 240, kLineMax = 244, kGridStart = 252, kGridEnd = 256,
                        kGridCell = 260, kDmaControl = 0x1'50DC, kDmaAddress = 0x1'50EC;
constexpr std::uint32_t kCellCounts = 128, kKeyPoints = 228, kClipped = 248;  // results
constexpr std::uint32_t kSectionSourceSize = 0x6'4000;                        // not relative to the base
constexpr std::uint32_t kLutTable = 122, kCells = 5;
constexpr RegisterField kResponseShift = FieldBits(8, 11), kSubSampleX = FieldBits(17, 18),
                        kSubSampleY = FieldBits(19, 20), kKeyOutShift = FieldBits(0, 3);
constexpr BlockRegisters::Pair kSize = {FieldBits(0, 13), FieldBits(16, 28)},
                               kStart = {FieldBits(0, 10), FieldBits(16, 27)},
                               kCell = {FieldBits(0, 8), FieldBits(16, 25)};

// The registers of the cells are in the other order than their numbers.
constexpr std::uint32_t CellOffset(std::uint32_t cell) { return 4 * (cell % kCells * kCells + cell / kCells); }

}  // namespace

int CISPVisionDetKeyDrvTq11::Reset() { return 0; }
void CISPVisionDetKeyDrvTq11::Enable(bool on) { regs_.Set(kControl, FieldBit(0), !on); }
void CISPVisionDetKeyDrvTq11::BypassGlobalLut(bool bypass) { regs_.Set(kControl, FieldBit(14), bypass); }
void CISPVisionDetKeyDrvTq11::ParedGridEnable(bool on) { regs_.Set(kControl, FieldBit(16), on); }
void CISPVisionDetKeyDrvTq11::KeyOutShiftSet(std::uint8_t shift) { regs_.Set(kOutShift, kKeyOutShift, shift); }
void CISPVisionDetKeyDrvTq11::KeyOutMaxSet(std::uint32_t points) { regs_.Set(kOutMax, FieldBits(0, 19), points); }
void CISPVisionDetKeyDrvTq11::KeyLineMaxSet(std::uint32_t points) { regs_.Set(kLineMax, FieldBits(0, 10), points); }
void CISPVisionDetKeyDrvTq11::KeyOutDMAEnable(bool on) { regs_.Set(kDmaControl, FieldBit(0), on); }
void CISPVisionDetKeyDrvTq11::KeyOutDMAConfig(void* address) {
  regs_.Set(kDmaAddress, FieldBits(6, 31), static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(address)) >> 6);
}
int CISPVisionDetKeyDrvTq11::GlobalLutMemAccess(std::uint8_t* data, std::uint8_t, std::uint8_t count, bool write) {
  return TableAccess(regs_, kLutTable, data, count, write);
}
void CISPVisionDetKeyDrvTq11::KeyDetectionConfig(eDetKeyDrvKeyMode mode, eDetKeyDrvKeyNonMaxSuppressMode suppression,
                                                 std::int8_t shift) {
  if (mode <= 3) regs_.Set(kControl, FieldBits(4, 5), mode);
  if (suppression <= 1) regs_.Set(kControl, FieldBit(6), suppression);
  regs_.Set(kControl, kResponseShift, shift);
}

void CISPVisionDetKeyDrvTq11::SetSubSample(eDetKeyDrvDecSubSampFactor factor) {
  if (factor > 3) return regs_.Touch(kControl);
  regs_.PairSet(kControl, factor, factor, {kSubSampleX, kSubSampleY});
}

void CISPVisionDetKeyDrvTq11::SrcFrameSet(std::uint32_t width, std::uint32_t height) {
  regs_.PairSet(kSourceSize, width, height, kSize);
  BlockRegisters(&regs_.Image()).PairSet(kSectionSourceSize, width, height, kSize);
}

void CISPVisionDetKeyDrvTq11::DetectRegionSet(std::uint16_t x, std::uint16_t y, std::uint16_t cellWidth,
                                              std::uint16_t cellHeight) {
  regs_.PairSet(kRegionStart, x, y, kStart);
  regs_.PairSet(kCellSize, cellWidth, cellHeight, kCell);
}

void CISPVisionDetKeyDrvTq11::DetectThresholdSet(const std::uint16_t (*thresholds)[5]) {
  for (std::uint32_t cell = 0; cell < kCells * kCells; ++cell)
    regs_.Set(kThresholds + CellOffset(cell), BlockRegisters::kHalf, thresholds[cell / kCells][cell % kCells]);
}

void CISPVisionDetKeyDrvTq11::ParedGridRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1,
                                                 std::uint16_t cellWidth, std::uint16_t cellHeight) {
  regs_.PairSet(kGridStart, x0, y0, kStart);
  regs_.PairSet(kGridEnd, x1, y1, {FieldBits(0, 11), FieldBits(16, 28)});
  regs_.PairSet(kGridCell, cellWidth, cellHeight, {FieldBits(0, 6), FieldBits(8, 14)});
}

void CISPVisionDetKeyDrvTq11::OutputGet(CIspHWRegConfigTq11& job, sVisionKeypointOutput& output) const {
  const BlockRegisters regs(&job, regs_.Base());
  output.clipCount = regs.Get(kClipped);
  output.keyCount = std::min(regs.Get(kKeyPoints), sVisionKeypointOutput::kKeysMax);
  for (std::uint32_t cell = 0; cell < kCells * kCells; ++cell) {
    output.blockCounts[cell] = std::min(regs.Get(kCellCounts + CellOffset(cell)), BlockRegisters::kHalf.Mask());
    output.thresholds[cell] = regs.Get(kThresholds + CellOffset(cell), BlockRegisters::kHalf);
  }
  output.startX = regs.Get(kRegionStart, kStart.x);
  output.startY = regs.Get(kRegionStart, kStart.y);
  output.blkX = regs.Get(kCellSize, kCell.x);
  output.blkY = regs.Get(kCellSize, kCell.y);
  output.responseShift = regs.Get(kControl, kResponseShift);
  output.keyOutShift = regs.Get(kOutShift, kKeyOutShift);
  output.level = regs.Get(kControl, kSubSampleX);
}
