#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"

void CAlgoControl::FillHITHInfo(const Channel&, sAlgoControlProcessedFrame&) {
  // UNBUILT: the geometry of the job's thumbnails and histograms
}

void CAlgoControl::StatHdrBufferFill(Channel&, std::uint8_t) {
  // UNBUILT: the layout of the statistics buffer
}

void CAlgoControlTq11::StatHdrBufferFill(Channel&, std::uint8_t) {
  // UNBUILT: the same, with the AF tiles
}

void CAlgoControl::StatHdrTileOffsetUpdate(Channel&, std::uint8_t) {
  // UNBUILT: the tiles' origin in the header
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
