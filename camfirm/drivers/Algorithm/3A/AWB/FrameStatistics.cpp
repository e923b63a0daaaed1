#include "camfirm/drivers/Algorithm/3A/AWB/FrameStatistics.h"

#include <algorithm>

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace awb {

void FilterSumsLog(const _TILE_Stat_Elem& tile) {
  CLogger::Log("         PF1 [R G B N]: %d %d %d %d \n", tile.R[kMainFilter], tile.G[kMainFilter], tile.B[kMainFilter],
               tile.N[kMainFilter]);
  CLogger::Log("         PF2 [R G B N]: %d %d %d %d \n", tile.R[kDarkFilter], tile.G[kDarkFilter], tile.B[kDarkFilter],
               tile.N[kDarkFilter]);
}

FrameStatistics::FrameStatistics(const _FE_3A_Stats_Tq11* block, std::size_t bytes) {
  if (!block || bytes < sizeof *block) return;
  const auto within = [&]<typename T>(const T* section, std::size_t size) {
    const std::size_t offset = reinterpret_cast<std::uintptr_t>(section) - reinterpret_cast<std::uintptr_t>(block);
    return section && offset % alignof(T) == 0 && offset <= bytes && size <= bytes - offset ? section : nullptr;
  };
  const sFEStatsSections sections = FEStatsSections(block);
  bound = true;
  columns = block->tileCols;
  rows = block->tileRows;
  if (const std::size_t count = columns * rows; within(sections.tiles, count * sizeof(_TILE_Stat_Elem)))
    tiles = {sections.tiles, count};
  else
    columns = rows = 0;
  tileRegion = {block->tileRegionX, block->tileRegionY, block->tileRegionWidth, block->tileRegionHeight};
  scaleX = ShiftRight(block->scaleX, block->decimationShiftX);
  scaleY = ShiftRight(block->scaleY, block->decimationShiftY);
  colourHistogram = within(sections.colourHist, kFEStatsColourHistBytes);
  rawHistograms = within(sections.hist1, kFEStatsHist1Bytes);
  windows = within(sections.aeawbWindows, kFEStatsAEAWBWindows * sizeof(_AEAWB_Stat_Elem));
  std::ranges::copy(block->awbWindowOn, windowOn);
  mainWindowSize = block->awbWindowSize[0];
  tapWindowSize = block->awbWindowSize[kTapWindow];
}

}  // namespace awb
