// How statistics lie in their buffers: those of the statistics unit, and the thumbnail and histograms of the colour
// block.

#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/AlgoControl/stats/StatUnit.h"

using namespace algoctl;

void CAlgoControl::FillHITHInfo(const Channel& ch, sAlgoControlProcessedFrame& processed) {
  const auto& hith = ch.hith;
  const auto sizeOf = [&](HithFields::Area area) {
    const sBTRegion& window = hith.hithRect[area];
    return Size16{static_cast<std::uint16_t>(window.x1 - window.x0), static_cast<std::uint16_t>(window.y1 - window.y0)};
  };
  processed.thumbnailsOn = 0;
  for (std::size_t n = 0; n < hith.hithEnable.size(); ++n)
    if (hith.hithEnable[n]) processed.thumbnailsOn |= 1 << n;
  processed.localHistOn = hith.hithParamA != 0;
  processed.globalHistOn = hith.hithParamB != 0;
  processed.thumbnailWindow = sizeOf(HithFields::kThumbnail);
  std::ranges::copy(hith.thumbnailDownsample, processed.thumbnailDownsample.begin());
  processed.rgbSize = ch.sizes.rgbSize;
  processed.localHistWindow = sizeOf(HithFields::kLocalHistogram);
  processed.localHistConfig = hith.localHistConfig;
  processed.localHistShift = hith.localHistShift;
}

void CAlgoControl::StatHdrBufferFill(Channel& ch, std::uint8_t instance) {
  constexpr std::uint16_t kLocalHistBins = 64;
  StatInstance& stat = ch.stat[instance];
  if (CISPFEStatsDrv* drv = ch.drv.feStatsDrv[instance]) drv->StatsHdrGet(&stat.statHeader);
  stat.statHeader.localHistBins = kLocalHistBins;
  FEStatsLayOut(stat.statHeader);
  StatHdrTileOffsetUpdate(ch, instance);
  stat.statBufferSize = stat.statHeader.totalSize;
}

void CAlgoControlTq11::StatHdrBufferFill(Channel& ch, std::uint8_t instance) {
  CAlgoControl::StatHdrBufferFill(ch, instance);
  StatInstance& stat = ch.stat[instance];
  stat.statBufferSize = FEStatsLayOutTq11(stat.statHeader, ch.channel);
}

void CAlgoControl::UpdateMiscStatDMASize(Channel& ch, std::uint8_t instance) {
  FEStatsMiscSizesUpdate(ch.stat[instance].statHeader);
}

void CAlgoControl::StatHdrTileOffsetUpdate(Channel& ch, std::uint8_t instance) {
  if (!StatUnit::Exists(ch, instance)) return;
  const StatUnit unit(ch, instance);
  sBTRect tiles;
  unit.drv.RegionGet(CFESTAT_COMPONENT_TILES, &tiles);
  unit.header.tileRegionX = tiles.x;
  unit.header.tileRegionY = tiles.y;
}

void CAlgoControl::GetHITHStatSize(Channel& ch, std::uint32_t* thumbnail, std::uint32_t* localHist,
                                   std::uint32_t* globalHist) {
  using Layout = sHITHStatBuffer;
  *thumbnail = sizeof Layout::thumbnail;
  *localHist = sizeof Layout::localHist;
  *globalHist = sizeof Layout::globalHist;
  ch.hith.hithAreaSize = {*thumbnail, *localHist};
  ch.hith.hithAreaOffset = {offsetof(Layout, thumbnail), offsetof(Layout, localHist), offsetof(Layout, globalHist)};
}
