#include "camfirm/drivers/FE/FEStats.h"

#include <algorithm>

#include "camfirm/common/math/Arithmetic.h"

namespace {

constexpr std::uint32_t kAEAWBSlotsBytes = kFEStatsAEAWBWindows * sizeof(_AEAWB_Stat_Elem);
constexpr std::uint32_t kAFSlotsBytes = kFEStatsAFWindows * sizeof(_AF_Stat_Elem_Tq10);
constexpr std::uint32_t kSpareBytes = 448;
constexpr std::uint64_t kChannelsWithAfTiles = 2;

constexpr std::uint32_t Aligned(std::uint32_t bytes) { return RoundUp(bytes, kFEStatsAlignment); }

constexpr std::uint32_t Cells(sFEStatsSize region, std::uint32_t cellWidth, std::uint32_t cellHeight) {
  return Quotient<std::uint32_t>(region.width, cellWidth) * Quotient<std::uint32_t>(region.height, cellHeight);
}

// The room that the separate transfer of row or column sums may take beyond totalSize.
constexpr std::uint32_t SumsReserve(bool on, std::uint32_t bytes) {
  return on ? Aligned(bytes + kFEStatsAlignment - 1) : 0;
}

template <typename T>
void Locate(T*& section, const void* buffer, std::uint32_t offset, bool present = true) {
  section = offset && present ? reinterpret_cast<T*>(reinterpret_cast<std::uintptr_t>(buffer) + offset) : nullptr;
}

}  // namespace

std::uint32_t FEStatsPackedAEAWBSize(const _FE_3A_Stats_Tq11& header, std::uint32_t window) {
  return header.aeawbWideMask >> window & 1 ? sizeof(_AEAWB_Stat_Elem) : offsetof(_AEAWB_Stat_Elem, wide);
}

std::uint32_t FEStatsPackedAFSize(const _FE_3A_Stats_Tq11& header, std::uint32_t window) {
  std::uint32_t bytes = sizeof _AF_Stat_Elem_Tq10::base;
  if (header.afExtAMask >> window & 1) bytes += sizeof _AF_Stat_Elem_Tq10::extA;
  if (header.afExtBMask >> window & 1) bytes += sizeof _AF_Stat_Elem_Tq10::extB;
  if (header.afExtCMask >> window & 1) bytes += _AF_Stat_Elem_Tq10::kPackedExtCBytes;
  return bytes;
}

sFEStatsMiscOffsets FEStatsMiscOffsets(const _FE_3A_Stats_Tq11& header) {
  std::uint32_t next = header.miscOffset;
  const auto place = [&next](bool on, std::uint32_t bytes) {
    if (!on) return 0u;
    next += bytes;
    return next - bytes;
  };
  return {
      .rowSums = place(header.rowSumOn, header.rowSumSize),
      .colSums = place(header.colSumOn, header.colSumSize),
      .colourHist = place(header.colourHistOn, kFEStatsColourHistBytes),
      .hist0 = place(header.hist0On, kFEStatsHist0Bytes),
      .hist0B = place(header.hist0BOn, kFEStatsHist0Bytes),
      .hist1 = place(header.hist1On, kFEStatsHist1Bytes),
      .packedWindows = place(true, kFEStatsPackedWindowBytes),
      .aeawbWindows = place(true, kAEAWBSlotsBytes),
      .afWindows = place(true, kAFSlotsBytes),
  };
}

void FEStatsMiscSizesUpdate(_FE_3A_Stats_Tq11& header) {
  const std::uint32_t optional = FEStatsMiscOffsets(header).packedWindows - header.miscOffset;
  header.miscSize = optional + kAEAWBSlotsBytes + kAFSlotsBytes + kSpareBytes;
  header.miscDmaSize = optional;
  for (std::uint32_t i = 0; i < kFEStatsAEAWBWindows; ++i)
    if (header.aeWindowOn[i] || header.awbWindowOn[i]) header.miscDmaSize += FEStatsPackedAEAWBSize(header, i);
  for (std::uint32_t i = 0; i < kFEStatsAFWindows; ++i)
    if (header.afWindowOn[i]) header.miscDmaSize += FEStatsPackedAFSize(header, i);
}

void FEStatsLayOut(_FE_3A_Stats_Tq11& header) {
  constexpr std::uint32_t kSampleBytes = sizeof(std::uint16_t);
  header.tileOffset = kFEStatsTileOffset;
  header.tileSize = std::uint32_t{header.tileCols} * header.tileRows * sizeof(_TILE_Stat_Elem);
  header.miscOffset = Aligned(header.tileOffset + header.tileSize);
  FEStatsMiscSizesUpdate(header);

  header.thumbnailOffset = Aligned(header.miscOffset + header.miscSize + kFEStatsPackedWindowBytes);
  const std::uint32_t pixels = Cells(header.thumbnailRegion, header.thumbnailStepX, header.thumbnailStepY);
  header.thumbnailSize = header.thumbnailChannels * pixels * kSampleBytes;

  header.localHistOffset = Aligned(header.thumbnailOffset + header.thumbnailSize);
  const std::uint32_t blocks = Cells(header.localHistRegion, header.localHistBlockWidth, header.localHistBlockHeight);
  header.localHistSize = header.localHistOn ? Aligned(blocks * header.localHistBins * kSampleBytes) : 0;

  header.endOffset = header.localHistOffset + header.localHistSize;
  header.fpnsSize = 0;
  header.totalSize = Aligned(header.endOffset);
}

std::uint32_t FEStatsLayOutTq11(_FE_3A_Stats_Tq11& header, std::uint64_t channel) {
  if (channel < kChannelsWithAfTiles) {
    header.denseAfOffset = Aligned(header.endOffset);
    header.denseAfSize = kFEStatsDenseAfBytes;
    header.totalSize = header.denseAfOffset + header.denseAfSize;
  } else {
    header.afTileWidth = header.afTileHeight = header.afTileCols = header.afTileRows = 0;
  }
  return header.totalSize + SumsReserve(header.rowSumOn, header.rowSumSize) +
         SumsReserve(header.colSumOn, header.colSumSize);
}

std::uint32_t FEStatsGrowth(const _FE_3A_Stats_Tq11& header, sFEStatsSize frame) {
  constexpr std::uint32_t kLocalHistBytes = sizeof sHITHStatBuffer::localHist;
  constexpr int kDefaultGridSide = 16;  // Small regions round to fewer tiles.
  const auto more = [](std::uint32_t most, std::uint32_t now) { return most > now ? most - now : 0; };
  const std::uint32_t sums = more(frame.height, header.rowSumSize) + more(frame.width, header.colSumSize);
  const std::uint32_t columns = std::max<int>(header.tileCols, kDefaultGridSide) + 1;
  const std::uint32_t rows = std::max<int>(header.tileRows, kDefaultGridSide) + 1;
  const std::uint32_t tiles = more(columns * rows * sizeof(_TILE_Stat_Elem), header.tileSize);
  // The sums count twice, since their separate transfer has room of its own.
  return Aligned(tiles) + 2 * Aligned(sums) + more(kLocalHistBytes, header.localHistSize);
}

sFEStatsSections FEStatsSections(const _FE_3A_Stats_Tq11* header) { return FEStatsSections(*header, header); }

sFEStatsSections FEStatsSections(const _FE_3A_Stats_Tq11& header, const void* buffer) {
  const sFEStatsMiscOffsets misc = FEStatsMiscOffsets(header);
  sFEStatsSections sections;
  Locate(sections.tiles, buffer, header.tileOffset, header.tileSize != 0);
  Locate(sections.rowSums, buffer, misc.rowSums);
  Locate(sections.colSums, buffer, misc.colSums);
  Locate(sections.colourHist, buffer, misc.colourHist);
  Locate(sections.hist0, buffer, misc.hist0);
  Locate(sections.hist0B, buffer, misc.hist0B);
  Locate(sections.hist1, buffer, misc.hist1);
  Locate(sections.packedWindows, buffer, misc.packedWindows);
  Locate(sections.aeawbWindows, buffer, misc.aeawbWindows);
  Locate(sections.afWindows, buffer, misc.afWindows);
  Locate(sections.thumbnail, buffer, header.thumbnailOffset, header.thumbnailSize != 0);
  Locate(sections.localHist, buffer, header.localHistOffset, header.localHistSize != 0);
  Locate(sections.denseAf, buffer, header.denseAfOffset, header.denseAfSize != 0);
  return sections;
}
