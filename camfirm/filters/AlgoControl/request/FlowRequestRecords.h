#pragma once

#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/Flow/FlowRecords.h"

// Builds the records of a job request from the channel's state. Nothing here has an effect.
namespace algoctl {

struct Origin {
  std::uint16_t x = 0;
  std::uint16_t y = 0;
};

// Where a video frame starts in its raw buffer.
Origin VideoOrigin(const sAlgoControlChDescr& ch);

// The raw frame from the first raw input, with or without the windows of the two rescalers.
sFlowBaseInputConfig RawInputConfig(const sAlgoControlChDescr& ch, Origin origin, sRectSize size);
sFlowBaseInputConfig SplitRawInputConfig(const sAlgoControlChDescr& ch, Origin origin, sRectSize size);
sRectSize RawInSize(const sAlgoControlChDescr& ch);
// Turns an input configuration into that of the hue-map step, which reads the decimated second image.
void HueMapInputSet(sFlowBaseInputConfig& input, const sMetaData& meta);
// Turns an input configuration into that of a picture which is replayed into the back end.
void ReplayInputSet(sFlowBaseInputConfig& input, const sAlgoControlChDescr& ch);
// Turns an input configuration into that of a finished picture from the host.
void PictureInputSet(sFlowBaseInputConfig& input, const Frame& frame);
sFlowBaseHueMapDmaDstConfigInfo HueMapOutputOf(const Frame& frame);

// `output` is the video or the auxiliary output.
sFlowBaseOutStrmConfig ScalerStream(const sAlgoControlChDescr& ch, eBackEndOutput output);
sFlowBaseOutStrmConfig StillScalerStream(const sAlgoControlChDescr& ch);
sFlowBaseOutStrmConfig ColourStream(const sAlgoControlChDescr& ch, bool compressed);
// The whole colour-processing output, which the warp reads back.
sFlowBaseOutStrmConfig WarpInputStream(const sAlgoControlChDescr& ch);
sFlowBaseOutStrmConfig PrescaleRawStream(const Frame& frame);
sFlowBaseOutStrmConfig ProcessedRawStream(const sBTRect& rect);

// The flow's destinations for a processingDestMask, without statistics and face detection.
std::uint32_t FlowDestinationsOf(std::uint32_t processingDestMask);
sFlowBaseAlgDataInfo AlgDataOf(const Frame& frame);
sFlowBaseStatsBufferInfo StatsBufferInfoOf(const StatInstance& stat);
sFlowBaseFDProcBufferInfo FaceBufferInfoOf(const sAlgoControlChDescr& ch);
sFlowBaseVisProcDmaDstConfigInfo VisionOutputsOf(const sAlgoControlChDescr& ch, bool rawResize);

}  // namespace algoctl
