#pragma once

// What the back-end scalers' setup exchanges with the host's metadata.

#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"

namespace algoctl {

// The output that the main scaler serves.
inline eBackEndOutput MainOutputOf(const Frame& frame) { return frame.IsStill() ? kOutStill : kOutVideo; }

inline bool CoversFrame(const sMetaData& meta) {
  return meta.activeRect.width == meta.frameWidth && meta.activeRect.height == meta.frameHeight;
}

// The part of the sensor's frame that a still has, in the pixels of the back end's crops: their columns may be halved.
// A still comes with all that was read out, of which a preview may show less.
inline sBTRect CapturedPart(const Frame& frame) {
  const sBTRect& readOut = frame.meta.activeRect;
  const sRect16& stored = frame.meta.zoomCrop;
  const std::uint32_t shift = frame.ch.raw.dualRsclEnable;
  return {(readOut.x + stored.x) >> shift, readOut.y + stored.y, std::uint32_t{stored.width} >> shift, stored.height};
}

// Takes a rectangle that is relative to the captured part. Gives the sensor's pixels behind it.
inline sBTRect FromCapturedPart(const Frame& frame, const sBTRect& rect) {
  const sBTRect captured = CapturedPart(frame);
  const std::uint32_t shift = frame.ch.raw.dualRsclEnable;
  return {(captured.x + rect.x) << shift, captured.y + rect.y, rect.width << shift, rect.height};
}

// Takes the crops, sizes and formats of a frame from the host out of its metadata. Returns false if it has none.
bool ScalerSettingsRestore(const Frame& frame);
// Updates the channel's zoom ratios, and describes the outputs to the host. `mainCrop` is what the main scaler read.
void ScalersReport(const Frame& frame, const sBTRect& mainCrop);

}  // namespace algoctl
