#include "camfirm/filters/Flow/VideoFlowRecords.h"

#include <algorithm>

#include "camfirm/filters/Flow/FlowDmaBits.h"
#include "camfirm/protocol/CameraChannels.h"

std::uint32_t flow::BesOutputBits(std::span<const sFlowBaseOutStrmConfig> streams) {
  std::uint32_t bits = 0;
  for (const sFlowBaseOutStrmConfig& stream : streams)
    bits |= (Bit(kBesOutput0) | (HasTwoPlanes(stream.dmaFmt) ? Bit(kBesOutput1) : 0)) << 2 * stream.scaler;
  return bits;
}

void flow::Tables::Update(const sFlowBaseTableSet& set) {
  const sFlowBaseTableSet previous = std::exchange(static_cast<sFlowBaseTableSet&>(*this), set);
  CBufferRef* held = held_;
  const auto hold = [&](auto sFlowBaseTableSet::*table) {
    if (!(this->*table).buffer) this->*table = previous.*table;
    *held++ = CBufferRef::Share((this->*table).buffer);
  };
  for (const auto table : {&Tables::bayerTable0, &Tables::clrTable0, &Tables::bayerTable1, &Tables::clrTable1})
    hold(table);
  for (const auto table : {&Tables::rscl0Table, &Tables::rscl1Table, &Tables::besTable}) hold(table);
}

// Depth processing takes the IR camera's raw image, and the other cameras' vision images.
void sIspPipelineInfoTq11::SyncRecordFill(const sIspPipelineInfoTq11& from, CBuffer* image) {
  if (!syncRec) return;
  syncRec->buffers[FlowSyncSlot::kImage] = CBufferRef::Share(image);
  syncRec->buffers[FlowSyncSlot::kMetaData] = input[FlowSlot::kMetaData];
  syncRec->buffers[FlowSyncSlot::kHostMetaData] = input[FlowSlot::kHostMetaData];
  syncRec->buffers[FlowSyncSlot::kVisionImage] =
      channel == kInfraredChannel ? from.sel3Buf : from.intermediate.visionImage;
  syncRec->state = sFlowSyncRecord::kFilling;
}
