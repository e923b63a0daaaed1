#pragma once

#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"

// The sizes and rectangles in a frame's host metadata. Unless noted, the host wants them in the sensor's pixels.
namespace algoctl {

// The Input section must have the scalers' crops already.
void InputCropsReport(const Frame& frame, sCIspMetaDataSharedInput& input);
// For each output, the part that tone mapping and distortion correction have covered.
void ValidRectsReport(const Frame& frame, sCIspMetaDataSharedOutput& output);
void KeyPointsReport(const Frame& frame, sCIspMetaDataSharedKeyPoints& section);
void DepthInputReport(const Frame& frame, sCIspMetaDataSharedDepth& section);

}  // namespace algoctl
