#pragma once

#include <array>

#include "sensfirm/Audio/graph/VorteXWQAudioNode.h"

// A level meter. It keeps the mean square of each channel, smoothed exponentially over a window of frames; a full-scale
// sample counts as 25 dB.
class VorteXWQAudioRMSDevice final : public VorteXWQAudioNode {
 public:
  enum Property : std::uint32_t {
    kConfiguration = 200,  // for the host only
    kEnabled = 201,
    kVectorMode = 202,  // smooths once for each block, not for each frame
    kWindowFrames = 205,
    kMeanSquares = 206,
  };

  VorteXWQAudioRMSDevice(VorteXWQAudioPropertyTable& table, const StreamFormat& format);

  VnxStatus init(VorteXWQAudioController* provider, RunLoop* runLoop) override;

 private:
  static constexpr std::uint32_t kLanes = 4;

  std::uint32_t _getOutputFramesAvailable() override { return INT32_MAX; }
  VnxStatus _writeOutputFrames(const FrameBlock& block) override;
  void smoothBlock(std::span<const std::uint8_t> bytes, std::uint32_t frameBytes);
  void smoothFrames(std::span<const std::uint8_t> bytes, std::uint32_t frameBytes);

  std::uint32_t mConfiguration = 25;
  std::uint32_t mEnabled = 1;
  std::uint32_t mVectorMode = 1;
  std::uint32_t mWindowFrames = 16000;
  std::array<float, kLanes> mMeanSquares = {};
};
