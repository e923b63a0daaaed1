#pragma once

// What the back-end scalers' setup exchanges with the host's metadata.

#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"

namespace algoctl {

// The output that the main scaler serves.
inline eBackEndOutput MainOutputOf(const Frame& frame) { return frame.IsStill() ? kOutStill : kOutVideo; }

inline bool CoversFrame(const sMetaData& meta) {
  return meta.activeRect.width == meta.frameWidth && meta.activeRect.height == meta.frameHeight;
}

// Takes the crops, sizes and formats of a frame from the host out of its metadata. Returns false if it has none.
bool ScalerSettingsRestore(const Frame& frame);
// Updates the channel's zoom ratios, and describes the outputs to the host. `mainCrop` is what the main scaler read.
void ScalersReport(const Frame& frame, const sBTRect& mainCrop);

}  // namespace algoctl
