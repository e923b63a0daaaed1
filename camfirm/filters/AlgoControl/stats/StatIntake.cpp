#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/Flow/FlowOutputs.h"

void CAlgoControlTq11::ChannelStatProcess(Channel&, Buffers, sEntry&, const sFlowAlgDataInfo&) {
  // UNBUILT: the statistics of a video job
}

void CAlgoControlTq11::ChannelStatStillProcess(Channel&, Buffers, sEntry&, const sFlowAlgDataInfo&) {
  // UNBUILT: the statistics of a still job
}

void CAlgoControlTq11::CompressedSizeProcess(Channel&, sEntry&) {
  // UNBUILT: the sizes of compressed outputs
}

void CAlgoControlTq11::StatsBuffFree(Buffers buffers) {
  if (buffers.empty()) return;
  if (auto* bundle = BufferRecord<sFlowAlgDataBundle>(buffers[0])) BuffersRelease(bundle->buffers);
}
